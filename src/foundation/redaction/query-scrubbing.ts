import { addressRanges } from './email-addresses.ts';
import { anyDecodedLayer } from './lenient-decoding.ts';
import { carriesNestedSensitive } from './nested-secrets.ts';
import {
  CREDENTIAL_QUERY_KEYS,
  decodeQueryKey,
  queryKeyIsPersonal,
  rawQueryKeyIsListView,
} from './query-keys.ts';
import { REDACTED } from './redacted.ts';

export function valueNamesAnAddress(value: string): boolean {
  return anyDecodedLayer(value, layer => addressRanges(layer).length > 0);
}

/**
 * Hides the values of credential keys, values that carry something sensitive of their own and, unless turned
 * off, personal values. Only a literal "&" or "#" ends a value: in free text it may take the rest along.
 */
export function scrubCredentialQueryValues(text: string, personal = true): string {
  return text.replace(/[^&#]+/g, token => {
    // A parameter's value may hold a "?" and pairs of its own, which must not draw attention from its key.
    const own = splitQueryPair(token);
    if (own && !/\?|%3f/i.test(own.rawKey) && pairIsSensitive(own, personal)) return hideValue(own);

    const { prefix, pairText } = splitQueryOpener(token);
    const pair = splitQueryPair(pairText);
    return pair && pairIsSensitive(pair, personal) ? prefix + hideValue(pair) : token;
  });
}

function pairIsSensitive({ rawKey, value }: QueryPair, personal: boolean): boolean {
  const key = decodeQueryKey(rawKey);
  if (CREDENTIAL_QUERY_KEYS.has(key) || carriesNestedSensitive(value)) return true;
  return personal && (queryKeyIsPersonal(key) || valueNamesAnAddress(value));
}

function hideValue({ rawKey, operator }: QueryPair): string {
  return rawKey + operator + REDACTED;
}

interface QueryPair {
  rawKey: string;
  operator: string;
  value: string;
}

/** The query begins behind the last opener before the first assignment that follows any opener. */
function splitQueryOpener(token: string): { prefix: string; pairText: string } {
  let end = 0;
  for (const { 0: mark, index } of token.matchAll(/\?|%3f|=|%3d/gi)) {
    if (mark === '?' || /^%3f$/i.test(mark)) end = index + mark.length;
    else if (end > 0) return { prefix: token.slice(0, end), pairText: token.slice(end) };
  }
  return { prefix: '', pairText: token };
}

function splitQueryPair(pairText: string): QueryPair | null {
  const [, rawKey = '', operator = '', value = ''] = /^(.*?)(=|%3d)([\s\S]+)$/i.exec(pairText) ?? [];
  return operator === '' ? null : { rawKey, operator, value };
}

/** Hides what the "lv_" parameters of a query carry, encoded pairs behind them included. */
export function scrubListViewQueryValues(text: string): string {
  return text.replace(/[^#]+/g, segment => {
    const opener = /\?|%3f/i.exec(segment);
    if (!opener) return segment;
    const queryStart = opener.index + opener[0].length;
    return segment.slice(0, queryStart) + segment.slice(queryStart).replace(/[^&]+/g, scrubListViewToken);
  });
}

function scrubListViewToken(token: string): string {
  let scrubbed = '';
  for (const piece of token.split(/(%26|%23|%3f|\?)/i)) {
    const [, rawKey = piece, operator = ''] = /^(.*?)(=|%3d)/i.exec(piece) ?? [];
    if (!rawQueryKeyIsListView(rawKey)) scrubbed += piece;
    else if (operator) return scrubbed + rawKey + operator + REDACTED;
    else scrubbed += REDACTED;
  }
  return scrubbed;
}
