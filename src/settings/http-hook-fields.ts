import { parsedUrl } from '../foundation/http/parsed-url.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { MCP_ENV_NAME } from '../policy/env-names.ts';
import { stringList } from '../policy/url-patterns.ts';

export const MAX_HTTP_HOOK_URL_CHARS = 4_000;
const MAX_HTTP_HOOK_HEADERS = 32;
const MAX_HTTP_HOOK_HEADER_CHARS = 4_000;

/** Where an HTTP hook posts, and the variables that its headers may use. */
export interface HttpHook {
  url: string;
  headers: Record<string, string>;
  allowedEnvVars: string[];
}

export function httpHookFields(entry: Readonly<Record<string, unknown>>): HttpHook | null {
  const { url, headers = {}, allowedEnvVars = [] } = entry;
  const names = stringList(allowedEnvVars, name => MCP_ENV_NAME.test(name));
  if (typeof url !== 'string' || url.length > MAX_HTTP_HOOK_URL_CHARS || !isHttpUrl(url)) return null;
  if (!isHeaderRecord(headers) || names === null) return null;
  return { url, headers: { ...headers }, allowedEnvVars: names };
}

const isHeaderRecord = (value: unknown): value is Record<string, string> =>
  isRecord(value) &&
  Object.keys(value).length <= MAX_HTTP_HOOK_HEADERS &&
  Object.entries(value).every(
    ([name, text]) =>
      isHttpFieldName(name, MAX_HTTP_HOOK_HEADER_CHARS) && isHttpFieldValue(text, MAX_HTTP_HOOK_HEADER_CHARS),
  );

export const isHttpFieldName = (value: unknown, maxChars: number): value is string =>
  typeof value === 'string' && value.length <= maxChars && /^[\w!#$%&'*+.^`|~-]+$/.test(value);

export const isHttpFieldValue = (value: unknown, maxChars: number): value is string =>
  typeof value === 'string' && value.length <= maxChars && /^[\t\x20-\x7e\x80-\xff]*$/.test(value);

/** An http or https URL that carries no user name or password. */
export const isHttpUrl = (text: string) =>
  /^https?:$/.test(parsedUrl(text)?.protocol ?? '') && !hasUrlUserinfo(text);

/** Reads the text as the URL parser does, but also finds an "@" that leaves user name and password empty. */
export function hasUrlUserinfo(text: string): boolean {
  const plain = text
    .replace(/^[\0-\x20]+/, '')
    .replace(/[\t\r\n]/g, '')
    .replaceAll('\\', '/');
  const [authority = ''] = plain.replace(/^[a-z][a-z0-9+.-]*:\/*/i, '').split(/[/?#]/, 1);
  if (authority.includes('@')) return true;
  const url = parsedUrl(text);
  return url !== null && (url.username !== '' || url.password !== '');
}
