import { redactPath } from '../foundation/redaction/redact-diagnostic.ts';

/** A web address may have blanks before it, and any number of slashes, of either kind, before its user name. */
const SCHEME = /^[\0-\x20]*(?:https?:[\\/]*|[a-z][a-z0-9+.-]*:\/\/)/i;

/**
 * A URL as it may be shown: without user name and password, without what looks like a key in its path, and with
 * the names of its query alone. One that has none of these comes back as it is.
 */
export function withoutUserinfo(url: string): string {
  const [address = ''] = url.split('#', 1);
  const scheme = SCHEME.exec(address)?.[0] ?? '';
  const queryStart = address.indexOf('?');
  const beforeQuery = queryStart < 0 ? address : address.slice(0, queryStart);
  const afterScheme = beforeQuery.slice(scheme.length);
  const pathStart = afterScheme.indexOf('/');
  const authority = pathStart < 0 ? afterScheme : afterScheme.slice(0, pathStart);
  const path = pathStart < 0 ? '' : redactPath(afterScheme.slice(pathStart));
  const host = authority.slice(authority.lastIndexOf('@') + 1);
  const credentials = host === authority ? '' : '<credentials>@';
  const query =
    queryStart < 0
      ? ''
      : `?${address
          .slice(queryStart + 1)
          .split('&')
          .map(shownEntry)
          .join('&')}`;
  return scheme + credentials + host + path + query;
}

function shownEntry(entry: string): string {
  const equals = entry.indexOf('=');
  if (equals >= 0) return `${entry.slice(0, equals)}=<value>`;
  return entry === '' ? '' : '<value>';
}
