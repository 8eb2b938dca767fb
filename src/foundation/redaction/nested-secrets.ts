import { anyDecodedLayer } from './lenient-decoding.ts';
import { CREDENTIAL_QUERY_KEYS } from './query-keys.ts';

/** Routes behind which a link token stands, as patterns. */
export const LINK_ROUTES = [
  'start-trial',
  'register-deal',
  'book/change',
  'book(?!/change/)',
  'sessions',
  'scheduling/requests',
  'scheduling/changes',
];

/** The token of a shared page, which stands behind "/~". */
export const PAGE_TOKEN = String.raw`\d{1,12}\.[\w-]{43}(?![\w-])`;

/** A parameter whose name ends in a credential's, so that a value not yet hidden follows. */
const NESTED_CREDENTIAL = new RegExp(
  String.raw`(?:^|[?&#])[^?&#=]*?(?:${[...CREDENTIAL_QUERY_KEYS].join('|')})\s*(?:=|%3d)(?!\[redacted\])`,
  'i',
);

const NESTED_PATH_CODE = new RegExp(
  withEncodedSlashes(`/(?:auth/verify|verify|entry|access|${LINK_ROUTES.join('|')})/`) +
    String.raw`(?!\[redacted\])[^/?#\s]|` +
    withEncodedSlashes('/~') +
    PAGE_TOKEN,
  'i',
);

/** In a pattern's source, lets every "/" also stand for its escape. */
export function withEncodedSlashes(source: string): string {
  return source.replaceAll('/', '(?:/|%2f)');
}

export function carriesNestedCredential(layer: string): boolean {
  return NESTED_CREDENTIAL.test(layer);
}

export function carriesNestedPathCode(layer: string): boolean {
  return NESTED_PATH_CODE.test(layer);
}

/** Whether a parameter's value hides a credential, a single-use code or a list view of its own. */
export function carriesNestedSensitive(value: string): boolean {
  return anyDecodedLayer(value, (layer, depth) =>
    depth === 0 ? carriesNestedCredential(layer) : layerIsSensitive(layer),
  );
}

/** Whether anything sensitive shows only once the text is decoded. */
export function carriesSensitiveBelowSurface(text: string): boolean {
  return anyDecodedLayer(text, layerIsSensitive, 1);
}

function layerIsSensitive(layer: string): boolean {
  return carriesNestedCredential(layer) || carriesNestedPathCode(layer) || carriesNestedListView(layer);
}

/**
 * A list-view key with a value not yet hidden, or without any. Each run of key characters is read once: a later
 * "?lv_" inside the run could find nothing that the first one did not.
 */
function carriesNestedListView(layer: string): boolean {
  for (const { 1: run = '', index, 0: match } of layer.matchAll(/(?:^|[?&#])lv_([^=&#\s]*)/gi)) {
    const end = index + match.length;
    const next = layer.charAt(end);
    if (next === '' || next === '&' || next === '#') return true;
    if (next === '=' && !layer.startsWith('[redacted]', end + 1)) return true;
    if (/%3d(?!\[redacted\])/i.test(run)) return true;
  }
  return false;
}
