import { parsedUrl } from './parsed-url.ts';

const LOOPBACK_HOSTS = new Set(['localhost', '127.0.0.1', '[::1]']);

/** Tokens go only to a server that is reached over TLS or on this computer. */
export function isSecureApiBase(origin: string): boolean {
  const url = parsedUrl(origin);
  if (!url) return false;
  const { protocol, hostname } = url;
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.has(hostname));
}
