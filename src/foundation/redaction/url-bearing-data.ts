/*
 * Scrubs records whose fields hold URLs or queries, and judges whether a request is too sensitive
 * for its bodies to be reported. `scrubUrlAttributes` picks the scrubber by key: URL attributes go
 * to `scrubSensitiveUrl`, query attributes to `scrubQueryString`, which sorts out the shape first.
 * The judging half walks the same query shapes but returns a boolean. Both halves share
 * `isQueryPair` and the credential keys, so a new query shape has to be taught to both.
 */
import { isRecord } from '../text/value-guards.ts';
import { carriesNestedSensitive } from './nested-secrets.ts';
import {
  CREDENTIAL_QUERY_KEYS,
  decodeQueryKey,
  queryKeyIsPersonal,
  rawQueryKeyIsListView,
} from './query-keys.ts';
import { valueNamesAnAddress } from './query-scrubbing.ts';
import { REDACTED } from './redacted.ts';
import { scrubQueryText, scrubSensitiveUrl, urlIsSensitive } from './url-scrubbing.ts';

/** Attributes that hold the URL of the request itself. */
export const OWN_URL_ATTRIBUTE_KEYS: ReadonlySet<string> = new Set([
  'url',
  'url.full',
  'http.url',
  'http.target',
]);
/**
 * The referer is scrubbed too, but it is not the request's own URL and so stays out of the
 * exported set.
 */
const URL_ATTRIBUTE_KEYS = new Set([...OWN_URL_ATTRIBUTE_KEYS, 'http.request.header.referer']);

const QUERY_ATTRIBUTE_KEYS = new Set([
  'url.query',
  'http.query',
  'query',
  'querystring',
  'query_string',
  'search',
  'searchstr',
]);

export function isQueryAttributeKey(key: string): boolean {
  // The key is lowered before the lookup, so entries of the set must be lower case: "Query" finds
  // "query".
  return QUERY_ATTRIBUTE_KEYS.has(key.toLowerCase());
}

/** A copy of the record with its URL and query attributes scrubbed; anything else unchanged. */
export function scrubUrlBearingData(value: unknown): unknown {
  return isRecord(value) ? scrubUrlAttributes(value) : value;
}

export function scrubUrlAttributes(record: Record<string, unknown>): Record<string, unknown> {
  return mapFields(record, (value, key) => {
    if (URL_ATTRIBUTE_KEYS.has(key)) return scrubStringValues(value, scrubSensitiveUrl);
    return isQueryAttributeKey(key) ? scrubQueryString(value) : value;
  });
}

/** Scrubs a text, or the texts of a list. */
export function scrubStringValues(value: unknown, scrub: (text: string) => string): unknown {
  if (typeof value === 'string') return scrub(value);
  if (!Array.isArray(value)) return value;
  return value.map((element: unknown) => (typeof element === 'string' ? scrub(element) : element));
}

/** Scrubs a query in any of its shapes: a text, a list of texts and [key, value] pairs, a record. */
export function scrubQueryString(value: unknown): unknown {
  if (typeof value === 'string') return scrubQueryAttribute(value);
  // A flat ["code", "abc"] counts as two query texts; it takes [["code", "abc"]] to make a pair.
  if (Array.isArray(value)) return value.map(scrubQueryElement);
  return isRecord(value) ? mapFields(value, (entry, key) => scrubQueryEntryValue(key, entry)) : value;
}

function scrubQueryElement(element: unknown): unknown {
  if (typeof element === 'string') return scrubQueryAttribute(element);
  if (!isQueryPair(element)) return element;
  // What follows the value is kept: ["code", 7, "more"] becomes ["code", "[redacted]", "more"].
  const [key, value, ...others] = element;
  return [key, scrubQueryEntryValue(key, value), ...others];
}

function isQueryPair(element: unknown): element is [key: string, value: unknown, ...others: unknown[]] {
  return Array.isArray(element) && element.length >= 2 && typeof element[0] === 'string';
}

function scrubQueryAttribute(query: string): string {
  // The added "?" makes "token=abc" read as a query and is sliced off again. `scrubSensitiveUrl`
  // would not do here: it may return the bare marker, and the slice would cut off its bracket.
  return query.startsWith('?') ? scrubQueryText(query) : scrubQueryText(`?${query}`).slice(1);
}

function scrubQueryEntryValue(rawKey: string, value: unknown): unknown {
  const key = decodeQueryKey(rawKey);
  // A hit on the key hides the value whatever its type, even a record. The list-view check needs
  // the key as written, the other two the decoded one.
  const hidden = CREDENTIAL_QUERY_KEYS.has(key) || queryKeyIsPersonal(key) || rawQueryKeyIsListView(rawKey);
  return hidden ? REDACTED : scrubNestedQueryValue(value);
}

function scrubNestedQueryValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(scrubNestedQueryValue);
  if (typeof value !== 'string') return value;
  // A value with something sensitive inside goes as a whole: "jane%40a.example" becomes the
  // marker.
  return carriesNestedSensitive(value) || valueNamesAnAddress(value) ? REDACTED : scrubSensitiveUrl(value);
}

// ── Whether a request's bodies may be reported ──────────────────────────────────────────────────────────

export function requestIsSensitive(request: Record<string, unknown>): boolean {
  const { url, query_string: query } = request;
  return (typeof url === 'string' && urlIsSensitive(url)) || queryCarrierIsSensitive(query);
}

export function urlCarrierIsSensitive(value: unknown): boolean {
  const texts = Array.isArray(value) ? value : [value];
  return texts.some(text => typeof text === 'string' && urlIsSensitive(text));
}

/** Judges a query in each shape that `scrubQueryString` takes. */
export function queryCarrierIsSensitive(value: unknown): boolean {
  if (typeof value === 'string') return urlIsSensitive(value.startsWith('?') ? value : `?${value}`);
  if (Array.isArray(value)) {
    return value.some(element =>
      isQueryPair(element)
        ? queryEntryIsSensitive(element)
        : typeof element === 'string' && queryCarrierIsSensitive(element),
    );
  }
  return isRecord(value) && Object.entries(value).some(queryEntryIsSensitive);
}

/**
 * Takes checked pairs and `Object.entries` tuples alike. Personal and list-view keys are not asked
 * about: they hide a value in `scrubQueryEntryValue` but do not by themselves make a request
 * sensitive.
 */
function queryEntryIsSensitive([key, value]: readonly [string, unknown, ...unknown[]]): boolean {
  return CREDENTIAL_QUERY_KEYS.has(decodeQueryKey(key)) || queryValueIsSensitive(value);
}

function queryValueIsSensitive(value: unknown): boolean {
  if (Array.isArray(value)) return value.some(queryValueIsSensitive);
  return typeof value === 'string' && urlIsSensitive(value);
}

function mapFields(
  record: Record<string, unknown>,
  map: (value: unknown, key: string) => unknown,
): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value, key)]));
}
