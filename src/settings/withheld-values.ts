import { isOpaqueSegment } from '../foundation/redaction/redact-diagnostic.ts';
import { type TextFilter, withoutEach } from '../foundation/text/without-each.ts';
import type { ExpandedServer } from './expanded-server.ts';
import { isHttpServer, type LocalMcpServer } from './server-records.ts';

/** Shorter values stand in too many ordinary words. */
export const MIN_WITHHELD_CHARS = 4;

const CREDENTIAL_NAME = /auth|cookie|token|secret|passw|key|session|credential/i;

/** What a running server says, without what it was given of the person's environment and without its credentials. */
export function answerWithheld(value: string, server: ExpandedServer): string;
export function answerWithheld(value: unknown, server: ExpandedServer): unknown;
export function answerWithheld(value: unknown, server: ExpandedServer): unknown {
  return withheldDeep(value, answerFilter(server));
}

/** The same for the texts of a server that says many. */
export function answerFilter(server: ExpandedServer): TextFilter {
  const values = [...server.substituted, ...credentialValues(server)];
  return withoutEach(values.filter(value => value.length >= MIN_WITHHELD_CHARS));
}

/** A JSON value with all its texts filtered: its names too, and its numbers, which may be a secret's digits. */
export function withheldDeep(value: unknown, filter: TextFilter): unknown {
  if (typeof value === 'string') return filter(value);
  if (typeof value === 'number' || typeof value === 'boolean') {
    const written = String(value);
    const filtered = filter(written);
    return filtered === written ? value : filtered;
  }
  if (Array.isArray(value)) return value.map(entry => withheldDeep(entry, filter));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, entry]) => [filter(name), withheldDeep(entry, filter)]),
  );
}

/** The values that a declaration itself gives under the name of a credential, as written and decoded. */
export function credentialValues(server: LocalMcpServer): string[] {
  const named = Object.entries(isHttpServer(server) ? server.headers : server.env)
    .filter(([name]) => CREDENTIAL_NAME.test(name))
    .map(([, value]) => value);
  const values = isHttpServer(server) ? [...named, ...urlCredentials(server.url)] : named;
  return values.flatMap(value => [value, decoded(value)]);
}

/** The values of a URL's query, and the parts of its path that look like keys. */
export function urlCredentials(url: string): string[] {
  const [address = ''] = url.split('#', 1);
  const [beforeQuery = ''] = address.split('?', 1);
  const inQuery = address
    .slice(beforeQuery.length + 1)
    .split('&')
    .map(entry => entry.slice(entry.indexOf('=') + 1));
  const path = beforeQuery.replace(/^[a-z][a-z\d+.-]*:\/\/[^/]*/i, '');
  return [...inQuery.filter(Boolean), ...path.split('/').filter(isOpaqueSegment)];
}

function decoded(value: string): string {
  try {
    return decodeURIComponent(value.replaceAll('+', ' '));
  } catch {
    return value;
  }
}
