export const SENSITIVE_HEADER_NAMES = [
  'authorization',
  'cookie',
  'set-cookie',
  'x-api-key',
  'proxy-authorization',
];

/** What a file is called and how large it is. */
export const SENSITIVE_DATA_KEYS = [
  'filename',
  'fileName',
  'file_name',
  'originalName',
  'size',
  'fileSize',
  'file_size',
];

const SENSITIVE_LOG_CREDENTIAL_KEYS = [
  'password',
  'secret',
  'client_secret',
  'api_key',
  'apikey',
  'token',
  'access_token',
  'refresh_token',
  'id_token',
  'delegate_code',
  'entry_code',
  'ticket',
  'nonce',
  'request_body',
  'response_body',
];

/** Sensitive only where the text or record belongs to a sensitive route. */
export const LOG_BODY_KEYS = ['body', 'data'];

export const SENSITIVE_LOG_ATTRIBUTE_KEYS: ReadonlySet<string> = new Set(
  [...SENSITIVE_HEADER_NAMES, ...SENSITIVE_DATA_KEYS, ...SENSITIVE_LOG_CREDENTIAL_KEYS].map(key =>
    key.toLowerCase(),
  ),
);
export const SENSITIVE_LOG_ATTRIBUTE_KEYS_NORMALISED: ReadonlySet<string> = new Set(
  [...SENSITIVE_LOG_ATTRIBUTE_KEYS].map(normaliseKey),
);

export function normaliseKey(key: string): string {
  return key.toLowerCase().replace(/[-_]/g, '');
}

/** The last part of a dotted attribute name, normalised. */
export function terminalKeySegment(key: string): string {
  return normaliseKey(key.slice(key.lastIndexOf('.') + 1));
}

// A lead is the text in front of a value. Each pattern names the quote its key stands in (`quote`: plain, or
// escaped as in JSON printed inside a JSON string) and the blanks before the value (`gap`).

const QUOTE = String.raw`(?<quote>\\?")`;
const SAME_QUOTE = String.raw`\k<quote>`;
const GAP = String.raw`(?<gap>\s*)`;

/** A key as a whole name, perhaps quoted or the last part of a dotted one, then ":" or "=". */
export function keyedTextRe(keys: Iterable<string>): RegExp {
  const name = String.raw`(?:[\w-]+\.)*(?:${spellingsOf(keys)})`;
  return new RegExp(String.raw`(?<![\w.-])${QUOTE}?${name}${SAME_QUOTE}\s*[:=]${GAP}`, 'gi');
}

/** The start of a printed pair: ["authorization", … */
function entryTupleTextRe(keys: Iterable<string>): RegExp {
  return new RegExp(String.raw`\[\s*${QUOTE}(?:${spellingsOf(keys)})${SAME_QUOTE}\s*,${GAP}`, 'gi');
}

/** The start of a printed entry: "name": "authorization", "value": … */
function entryPairTextRe(keys: Iterable<string>): RegExp {
  const field = String.raw`${QUOTE}(?:name|key)${SAME_QUOTE}\s*:\s*`;
  const key = `${SAME_QUOTE}(?:${spellingsOf(keys)})${SAME_QUOTE}`;
  return new RegExp(String.raw`${field}${key}\s*,\s*${SAME_QUOTE}value${SAME_QUOTE}\s*:${GAP}`, 'gi');
}

/** What follows the value of an entry printed value first. */
function entryPairNameTrailerRe(keys: Iterable<string>): RegExp {
  return new RegExp(String.raw`\s*,\s*\\?"(?:name|key)\\?"\s*:\s*\\?"(?:${spellingsOf(keys)})\\?"`, 'iy');
}

export const SENSITIVE_KEYED_TEXT_RE = keyedTextRe(SENSITIVE_LOG_ATTRIBUTE_KEYS);
export const HEADER_KEYED_TEXT_RE = keyedTextRe(SENSITIVE_HEADER_NAMES);
export const BODY_KEYED_TEXT_RE = keyedTextRe(LOG_BODY_KEYS);
export const ENTRY_TUPLE_TEXT_RE = entryTupleTextRe(SENSITIVE_LOG_ATTRIBUTE_KEYS);
export const ENTRY_PAIR_TEXT_RE = entryPairTextRe(SENSITIVE_LOG_ATTRIBUTE_KEYS);
export const ENTRY_PAIR_VALUE_FIRST_LEAD = new RegExp(String.raw`${QUOTE}value${SAME_QUOTE}\s*:${GAP}`, 'gi');
export const ENTRY_PAIR_NAME_TRAILER_RE = entryPairNameTrailerRe(SENSITIVE_LOG_ATTRIBUTE_KEYS);

/** Each key as listed and without its "-" and "_", as alternatives of a pattern. */
function spellingsOf(keys: Iterable<string>): string {
  const spellings = new Set([...keys].flatMap(key => [key, key.replace(/[-_]/g, '')]));
  assertLiteralIdentifiers(spellings);
  return [...spellings].join('|');
}

/** The keys go into patterns unescaped. */
function assertLiteralIdentifiers(keys: Iterable<string>): void {
  for (const key of keys) {
    if (!/^[a-z][\w-]*$/i.test(key)) {
      throw new Error(`scrubbers: sensitive key ${JSON.stringify(key)} is not a literal identifier`);
    }
  }
}
