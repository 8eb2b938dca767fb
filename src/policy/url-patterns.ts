import { parsedUrl } from '../foundation/http/parsed-url.ts';
import { isStringArray } from '../foundation/text/value-guards.ts';

/** Scheme, host, port and path of a URL pattern. "*" may stand for the scheme, the port and within the rest. */
const URL_PATTERN = /^(\*|https?):\/\/(\[[0-9a-f:.]+\]|[a-z0-9*.-]+)(?::(\*|\d{1,5}))?(\/\S*)?$/i;
export const MAX_URL_PATTERN_CHARS = 2048;

const DEFAULT_PORT: Readonly<Record<string, string>> = { 'http:': '80', 'https:': '443' };
const PERCENT_ESCAPE = /%[0-9a-f]{2}/i;

export const readableUrlPattern = (text: string) =>
  text.length <= MAX_URL_PATTERN_CHARS && urlPatternReadable(text);

export function urlPatternReadable(text: string): boolean {
  const [fits, , host = '', port, path = ''] = URL_PATTERN.exec(text) ?? [];
  if (fits === undefined || text.includes('#')) return false;
  if (withoutFinalDot(host).split('.').includes('')) return false;
  const segments = unreservedDecoded(path.split('?', 1)[0]!).split('/');
  if (segments.includes('.') || segments.includes('..')) return false;
  if (host.startsWith('[') && !parsedUrl(`http://${host}/`)) return false;
  return port === undefined || port === '*' || (!port.startsWith('0') && Number(port) <= 65_535);
}

/**
 * Whether a readable pattern matches a URL. Bound to labels, a "*" inside a host's label stays within it, and
 * one that is a label of its own takes at least one.
 */
export function urlMatches(pattern: string, urlText: string, { labelBound = false } = {}): boolean {
  const [fits, scheme = '', host = '', port, path] = URL_PATTERN.exec(pattern) ?? [];
  const url = fits === undefined || urlText.includes('${') ? null : parsedUrl(urlText);
  if (url === null) return false;
  if (scheme !== '*' && `${scheme.toLowerCase()}:` !== url.protocol) return false;

  const openHost = host.includes('*');
  const wanted = openHost ? withoutFinalDot(host.toLowerCase()) : comparableHost(canonicalHost(host));
  const hostMatches = labelBound ? labelGlobMatches : globMatches;
  if (!hostMatches(wanted, comparableHost(url.hostname))) return false;

  const wantedPort = port ?? (openHost ? '*' : DEFAULT_PORT[url.protocol]);
  if (wantedPort !== '*' && wantedPort !== portOf(url)) return false;

  const found = matchedPath(url);
  return found !== null && (path === undefined || globMatches(unreservedDecoded(path), found));
}

/** "*" stands for any run of characters, everything else for itself. */
export function globMatches(glob: string, text: string): boolean {
  const [first = '', ...middle] = glob.split('*');
  const last = middle.pop();
  if (last === undefined) return glob === text;
  const end = text.length - last.length;
  if (first.length > end || !text.startsWith(first) || !text.endsWith(last)) return false;
  let at = first.length;
  for (const piece of middle) {
    const found = text.indexOf(piece, at);
    if (found < 0 || found + piece.length > end) return false;
    at = found + piece.length;
  }
  return true;
}

/** A label "*" takes one or more whole labels of the host; any other label of the glob matches just one. */
export function labelGlobMatches(glob: string, host: string): boolean {
  const labels = host.split('.');
  // matched[i]: the glob's labels looked at so far, from the last one backwards, cover labels[i…].
  let matched = [...labels.map(() => false), true];
  for (const wanted of glob.split('.').reverse()) {
    const next = matched.map(() => false);
    for (let i = labels.length - 1; i >= 0; i -= 1) {
      next[i] =
        wanted === '*' ? matched[i + 1]! || next[i + 1]! : matched[i + 1]! && globMatches(wanted, labels[i]!);
    }
    matched = next;
  }
  return matched[0]!;
}

/** A host as the URL parser writes it; one with a "*" stays as it is. */
export function canonicalHost(host: string): string {
  return host.includes('*') ? host : (parsedUrl(`http://${host}/`)?.hostname ?? host);
}

/** The one form in which hosts are compared: lower case, no brackets, no final dot, IPv4 where it is mapped. */
export const comparableHost = (host: string) =>
  unmapped(withoutFinalDot(host.toLowerCase().replace(/^\[/, '').replace(/\]$/, '')));

/** The IPv4 address that an IPv4-mapped IPv6 address stands for. */
export function unmapped(host: string): string {
  const dotted = /^::ffff:(\d{1,3}(?:\.\d{1,3}){3})$/.exec(host);
  if (dotted) return dotted[1]!;
  const groups = /^::ffff:([0-9a-f]{1,4}):([0-9a-f]{1,4})$/.exec(host);
  if (!groups) return host;
  return groups
    .slice(1)
    .map(group => Number.parseInt(group, 16))
    .flatMap(value => [value >> 8, value & 0xff])
    .join('.');
}

export const portOf = (url: URL) => url.port || (DEFAULT_PORT[url.protocol] ?? '');

/** The path and query that patterns are compared with, or null while an escape in it stays ambiguous. */
export function matchedPath(url: URL): string | null {
  const path = unreservedDecoded(url.pathname + url.search);
  return PERCENT_ESCAPE.test(path) ? null : path;
}

/** Decodes the escapes that change nothing: unreserved characters, and whole characters beyond ASCII. */
export const unreservedDecoded = (text: string) => text.replace(/(?:%[0-9a-f]{2})+/gi, decodedRun);

function decodedRun(run: string): string {
  let decoded = '';
  let held = '';
  for (const encoded of run.match(/%../g)!) {
    const byte = Number.parseInt(encoded.slice(1), 16);
    if (byte >= 0x80) {
      held += encoded;
      continue;
    }
    const character = String.fromCharCode(byte);
    decoded += decodedBytes(held) + (/[A-Za-z0-9._~-]/.test(character) ? character : encoded);
    held = '';
  }
  return decoded + decodedBytes(held);
}

function decodedBytes(escapes: string): string {
  try {
    return decodeURIComponent(escapes);
  } catch {
    return escapes;
  }
}

/** The value itself when it is a list of texts that all pass the test. */
export const stringList = (value: unknown, accepts: (text: string) => boolean) =>
  isStringArray(value) && value.every(accepts) ? value : null;

const withoutFinalDot = (host: string) => host.replace(/\.$/, '');
