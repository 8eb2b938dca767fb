import { parsedUrl } from '../http/parsed-url.ts';
import { cappedText } from '../text/text.ts';
import { replaceUrls } from './find-urls.ts';
import { redactHomePaths } from './home-paths.ts';
import { REDACTED } from './redacted.ts';

export const DIAGNOSTIC_MAX_LENGTH = 300;

const OPAQUE_SEGMENT_MIN_LENGTH = 16;
const MIXED_RUN_MIN_LENGTH = 4;
const MIXED_RUN_MIN_COUNT = 2;

const MAX_DECODE_PASSES = 3;
const MAX_ENCODED_RUN_LENGTH = 2048;
const MAX_ENCODED_RUNS = 32;

/** Opaque at any length: a JSON Web Token, a UUID, a long hexadecimal number. */
const CREDENTIAL_SEGMENT_PATTERNS = [
  /^eyJ[\w.-]{8,}$/,
  /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i,
  /^[\da-f]{24,}$/i,
];

/**
 * "bearer" or "basic" and a token: a prefixed one, a long word, or anything with a digit or sign in it. Each
 * shape takes the token to its end: one that merely begins with twenty letters must not show the rest.
 */
const SCHEME_AND_TOKEN = new RegExp(
  [
    String.raw`\b(?:bearer|basic)\s+(?:`,
    String.raw`[a-z][a-z\d]{0,9}[-_][\w.~+/=%-]{16,}`,
    String.raw`|[a-z]{20}[\w.~+/=%-]*`,
    String.raw`|[\w.~+/=%-]*[\d=+/_][\w.~+/=%-]*)`,
  ].join(''),
  'gi',
);

/**
 * A credential's name, perhaps the end of a longer one ("AWS_SESSION_TOKEN") or a quoted key of (escaped) JSON, and its
 * value. A quoted value may hold escaped quotes and may be cut off; a list or record goes to its first closing
 * bracket; a scheme word before the value belongs to it.
 */
const CREDENTIAL_NAMED_VALUE = new RegExp(
  [
    String.raw`(?<![a-z\d])(?:code|state|token|secret|password|api[_-]?key|authorization|session|sid)`,
    String.raw`\b(?:\\?["'])?\s*[=:]\s*`,
    String.raw`(?:\\"(?:[^"\\]+|\\{3}"|\\[^"])*(?:\\?")?`,
    String.raw`|"[^"\\]*(?:\\[^][^"\\]*)*(?:"|\\?$)`,
    String.raw`|'[^'\\]*(?:\\[^][^'\\]*)*(?:'|\\?$)`,
    String.raw`|[{[][^}\]]*[}\]]?[^\s&;,)"']*`,
    String.raw`|(?:(?:bearer|basic)\s+(?!\[redacted\]))?[^\s&;,)"']+)`,
  ].join(''),
  'gi',
);

const BARE_JSON_WEB_TOKEN = /\beyJ[\w.-]{16,}/g;

/** Prefixes that only credentials carry, as their issuers publish them. */
const ISSUER_PREFIXES = [
  ...['sk', 'pk', 'rk'],
  ...['ghp', 'gho', 'ghu', 'ghs', 'ghr', 'github_pat'],
  'glpat',
  ...['xoxb', 'xoxp', 'xoxa', 'xoxr', 'xapp'],
  ...['shpat', 'shpss'],
  'dop_v1',
];
const ISSUED_KEY = new RegExp(String.raw`\b(?:${ISSUER_PREFIXES.join('|')})[-_][\w-]{12,}`, 'g');
const AWS_ACCESS_KEY_ID = /\b(?:AKIA|ASIA)[A-Z\d]{12,}/g;

/** In this order: the token after a scheme word must be gone before the scheme word is taken for a value. */
const SENSITIVE_PATTERNS = [
  SCHEME_AND_TOKEN,
  CREDENTIAL_NAMED_VALUE,
  BARE_JSON_WEB_TOKEN,
  ISSUED_KEY,
  AWS_ACCESS_KEY_ID,
];

/**
 * Makes a free text fit for a log line, a dialog or the error page: URLs keep origin and path, account names,
 * credentials and opaque path segments go, the rest is cut to `max`.
 *
 * The text is scrubbed before it is decoded as well as after: as long as a value is encoded, it is plain where
 * it ends, while a decoded blank or "&" would end it early and show the rest.
 */
export function redactDiagnostic(text: string, max = DIAGNOSTIC_MAX_LENGTH): string {
  return truncateDiagnostic(scrubDiagnostic(text), max);
}

/** `redactDiagnostic` before the cut, for those who have more to take out first. */
export function scrubDiagnostic(text: string): string {
  return scrubText(scrubEncodedRuns(scrubText(text)));
}

export function truncateDiagnostic(text: string, max = DIAGNOSTIC_MAX_LENGTH): string {
  return cappedText(text.trim(), max);
}

export function scrubText(text: string): string {
  let scrubbed = redactHomePaths(replaceUrls(text, redactUrl));
  for (const pattern of SENSITIVE_PATTERNS) scrubbed = scrubbed.replace(pattern, keepNameOnly);
  return scrubbed;
}

function keepNameOnly(match: string): string {
  return match.slice(0, match.search(/[=:\s]/) + 1) + REDACTED;
}

// ── URLs ────────────────────────────────────────────────────────────────────────────────────────────────

export function redactUrl(text: string): string {
  const trimmed = text.trim();
  const url = parsedUrl(trimmed);
  if (!url) return redactUnparsedUrl(trimmed);
  const { origin, pathname, search, hash } = url;
  return origin + redactPath(pathname) + (search || hash ? ` ${REDACTED}` : '');
}

function redactUnparsedUrl(text: string): string {
  const detailsStart = text.search(/[?#]/);
  const address = detailsStart === -1 ? text : text.slice(0, detailsStart);
  return redactUserInfo(text, address) + (detailsStart === -1 ? '' : ` ${REDACTED}`);
}

/** A password may hold the "?" or "#" that seems to end the address; then nothing after "://" is safe to show. */
function redactUserInfo(text: string, address: string): string {
  const start = text.indexOf('://') + 3;
  if (start === 2) return address;
  const pathStart = text.indexOf('/', start);
  const end = text.slice(start, pathStart === -1 ? undefined : pathStart).lastIndexOf('@') + start;
  if (end < start) return address;
  return address.slice(0, start) + REDACTED + address.slice(end);
}

export function redactPath(path: string): string {
  return path
    .split('/')
    .map(segment => (isOpaqueSegment(segment) ? REDACTED : segment))
    .join('/');
}

/** Whether a path segment looks like an identifier or a key rather than like a name somebody chose. */
export function isOpaqueSegment(segment: string): boolean {
  if (CREDENTIAL_SEGMENT_PATTERNS.some(pattern => pattern.test(segment))) return true;
  if (segment.length < OPAQUE_SEGMENT_MIN_LENGTH || !/^[\w.~+=%-]+$/.test(segment)) return false;
  const mixedRuns = segment.split(/[-_.]/).filter(run => /[a-z]/i.test(run) && /\d/.test(run));
  return (
    mixedRuns.some(run => run.length >= OPAQUE_SEGMENT_MIN_LENGTH) ||
    mixedRuns.filter(run => run.length >= MIXED_RUN_MIN_LENGTH).length >= MIXED_RUN_MIN_COUNT
  );
}

// ── Percent-encoded text ────────────────────────────────────────────────────────────────────────────────

/** The marks in the middle are those that encoding leaves as they are: what is encoded goes on behind them. */
const URL_RUN = /[\w%.~+/=:&?#@-]+(?:[!'()*]+[\w%.~+/=:&?#@-]+)*/g;

/** Decodes what is percent-encoded to see what it hides; harmless runs stay as they are, encoded. */
export function scrubEncodedRuns(text: string): string {
  let decodedRuns = 0;
  return text.replace(URL_RUN, run => {
    if (!holdsEscape(run)) return run;
    if (decodedRuns === MAX_ENCODED_RUNS || run.length > MAX_ENCODED_RUN_LENGTH) return REDACTED;
    decodedRuns++;
    const { decoded, settled } = decodeRun(run);
    const scrubbed = scrubDecodedRun(decoded);
    if (scrubbed !== decoded) return scrubbed;
    return !settled && holdsEscape(decoded) ? REDACTED : run;
  });
}

function holdsEscape(text: string): boolean {
  return /%[\da-f]{2}/i.test(text);
}

function decodeRun(run: string): { decoded: string; settled: boolean } {
  let decoded = run;
  for (let pass = 0; pass < MAX_DECODE_PASSES; pass++) {
    let next: string;
    try {
      next = decodeURIComponent(decoded);
    } catch {
      return { decoded, settled: false };
    }
    if (next === decoded) return { decoded, settled: true };
    decoded = next;
  }
  return { decoded, settled: false };
}

/**
 * Blanks and quotes in a decoded run were encoded, so a URL or value goes on behind them: the first look is at
 * the run with them still encoded, the second at the plain text.
 */
function scrubDecodedRun(decoded: string): string {
  const joined = decoded.replace(/[\t-\r "'<>]/g, encodeDelimiter);
  const scrubbed = scrubText(joined);
  return scrubText(scrubbed === joined ? decoded : scrubbed.replace(ENCODED_DELIMITER, decodeURIComponent));
}

const ENCODED_DELIMITER = /%(?:09|0[a-d]|2[027]|3[ce])/gi;

function encodeDelimiter(character: string): string {
  return `%${character.charCodeAt(0).toString(16).padStart(2, '0').toUpperCase()}`;
}
