import { anyDecodedLayer } from './lenient-decoding.ts';
import {
  carriesNestedCredential,
  carriesNestedPathCode,
  carriesSensitiveBelowSurface,
  LINK_ROUTES,
  PAGE_TOKEN,
  withEncodedSlashes,
} from './nested-secrets.ts';
import { scrubCredentialQueryValues, scrubListViewQueryValues } from './query-scrubbing.ts';
import { REDACTED } from './redacted.ts';

/**
 * Routes that carry conversations, uploaded files, sign-in and account administration. One list for every
 * caller: matching too much only costs a body in a crash report.
 */
const SENSITIVE_ROUTE = new RegExp(
  [
    '/v1/messages\\b',
    '/v1/jobs\\b',
    '/file/',
    '/uploads?\\b',
    '/v1/code/sessions\\b',
    '/oauth2/',
    '/connect/',
    '/\\.well-known/',
    '/auth/',
    '#/verify/',
    '/consent\\b',
    '/tenant\\b',
    '/customer\\b',
    '/user\\b',
  ].join('|'),
  'i',
);

const SINGLE_USE_CODES = [
  '/auth/verify/',
  '(?:#|%23)/verify/',
  '/verify/',
  '/access/',
  '/entry/',
  `/(?:${LINK_ROUTES.join('|')})/`,
].map(route => new RegExp(`(${withEncodedSlashes(route)})[^/?#\\s]+`, 'gi'));

const PAGE_ACCESS_TOKEN = new RegExp(`(${withEncodedSlashes('/~')})${PAGE_TOKEN}`, 'gi');

/** Keeps the route and hides the code or link token behind it. */
export function scrubSingleUseCodes(text: string): string {
  let scrubbed = text;
  for (const pattern of [...SINGLE_USE_CODES, PAGE_ACCESS_TOKEN]) {
    scrubbed = scrubbed.replace(pattern, `$1${REDACTED}`);
  }
  return scrubbed;
}

/**
 * Hides the sensitive values of a URL or free text and keeps the rest. What is only found below an encoding
 * cannot be cut out: then the whole text goes. That look comes last, when what is already hidden no longer counts.
 */
export function scrubSensitiveUrl(text: string): string {
  const scrubbed = scrubQueryText(text);
  return carriesSensitiveBelowSurface(scrubbed) ? REDACTED : scrubbed;
}

export function scrubQueryText(text: string): string {
  return scrubCredentialQueryValues(scrubListViewQueryValues(scrubSingleUseCodes(text)));
}

/** Whether the bodies of a request to this URL must not be reported. Personal values alone don't make it so. */
export function urlIsSensitive(url: string | null | undefined): boolean {
  if (!url) return false;
  return (
    SENSITIVE_ROUTE.test(url) ||
    scrubSingleUseCodes(url) !== url ||
    scrubCredentialQueryValues(url, false) !== url ||
    anyDecodedLayer(url, layerIsSensitive, 1)
  );
}

function layerIsSensitive(layer: string): boolean {
  return (
    carriesNestedCredential(layer) ||
    carriesNestedPathCode(layer) ||
    SENSITIVE_ROUTE.test(ownRequestPath(layer))
  );
}

function ownRequestPath(url: string): string {
  const end = url.search(/[?#]/);
  return end === -1 ? url : url.slice(0, end);
}

export function textCarriesSensitiveRoute(text: string): boolean {
  return anyDecodedLayer(text, layer => SENSITIVE_ROUTE.test(layer));
}
