import { decodeLeniently } from './lenient-decoding.ts';

/** Always hidden, wherever they stand. */
export const CREDENTIAL_QUERY_KEYS: ReadonlySet<string> = new Set([
  'code',
  'delegate_code',
  'entry_code',
  'id_token',
  'access_token',
  'refresh_token',
  'state',
  'nonce',
  'ticket',
  'token',
  'sig',
]);

const PERSONAL_QUERY_KEYS: ReadonlySet<string> = new Set(['person', 'search', 'q', 'name', 'company']);

export function decodeQueryKey(rawKey: string): string {
  return decodeLeniently(rawKey).toLowerCase();
}

export function queryKeyIsPersonal(key: string): boolean {
  return PERSONAL_QUERY_KEYS.has(key) || keyNamesAnAddress(key);
}

export function keyNamesAnAddress(key: string): boolean {
  return key.includes('email');
}

/** Keys beginning "lv_" carry the state of a list view: which records somebody looked at, and how. */
export function rawQueryKeyIsListView(rawKey: string): boolean {
  const start = /^(?:%[\da-f]{2}|[\s\S]){3}/i.exec(rawKey);
  return start !== null && decodeQueryKey(start[0]) === 'lv_';
}
