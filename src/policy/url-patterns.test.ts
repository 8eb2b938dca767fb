/*
 * Checks which URL patterns are accepted, which URLs they then match, and how lists of them from
 * several sources become one policy. Tables of pattern, URL and expected answer cover the matcher,
 * while the glob, path and host helpers are called directly for finer cases. The second block
 * feeds settings through a lookup function and expects one shared closed policy as soon as a value
 * cannot be read.
 */
import { describe, expect, test } from 'vitest';
import { CLOSED_HTTP_POLICY, httpHookLimits, mergedHttpPolicy } from './http-hook-policy.ts';
import { comparableHost, globMatches, matchedPath, readableUrlPattern, urlMatches } from './url-patterns.ts';

describe('URL patterns', () => {
  test.each([
    ['https://example.com', true],
    ['*://*.example.com:*/hooks/*?team=*', true],
    ['http://[::1]:8080/', true],
    ['https://example.com.', true],
    ['https://example.com:65535', true],
    ['ftp://example.com', false],
    ['https://example.com/#top', false],
    ['https://a..example.com', false],
    ['https://.example.com', false],
    ['https://example.com/a/../b', false],
    ['https://example.com/a/%2e%2E/b', false],
    ['https://example.com/a?next=/../b', true],
    ['https://example.com:0', false],
    ['https://example.com:080', false],
    ['https://example.com:65536', false],
    ['https://[::1::2]/', false],
    ['https://example.com?x=1', false],
    ['https://user@example.com/', false],
    ['https://example.com/a b', false],
    [`https://example.com/${'a'.repeat(2028)}`, true],
    [`https://example.com/${'a'.repeat(2029)}`, false],
  ])('%s is readable: %s', (pattern, readable) => {
    expect(readableUrlPattern(pattern)).toBe(readable);
  });

  // A pattern without a path takes any path. Without a port it takes the default of the URL's own
  // scheme, so "*://example.com" wants 80 for http and turns 443 down, while a "*" in the host
  // opens the port too. An escape that stays, such as %2F, matches nothing, not even "*".
  test.each([
    ['https://example.com', 'https://example.com/any/path?q=1', true],
    ['https://example.com', 'https://example.com:443/', true],
    ['https://example.com', 'https://example.com:8443/', false],
    ['https://example.com', 'http://example.com/', false],
    ['https://example.com', 'https://example.com.evil.net/', false],
    ['https://example.com', 'https://example.com@evil.net/', false],
    ['HTTPS://EXAMPLE.COM.', 'https://example.com/', true],
    ['*://example.com', 'http://example.com/', true],
    ['*://example.com', 'http://example.com:443/', false],
    ['https://*.example.com', 'https://a.example.com:8443/', true],
    ['https://[::ffff:127.0.0.1]', 'https://127.0.0.1/', true],
    ['https://127.0.0.1', 'https://[::ffff:7f00:1]/', true],
    ['https://example.com/hooks', 'https://example.com/hooks', true],
    ['https://example.com/hooks', 'https://example.com/hooks?x=1', false],
    ['https://example.com/hooks', 'https://example.com/hooks/more', false],
    ['https://example.com/hooks/*', 'https://example.com/hooks/../admin', false],
    ['https://example.com/~user', 'https://example.com/%7Euser', true],
    ['https://example.com/caf%C3%A9', 'https://example.com/café', true],
    ['https://example.com/*', 'https://example.com/a%2Fb', false],
    ['https://example.com/*', 'https://example.com/%ff', false],
    ['https://*', 'https://example.com/${TOKEN}', false],
    ['https://*', 'not a URL', false],
  ])('%s matches %s: %s', (pattern, url, matches) => {
    expect(urlMatches(pattern, url)).toBe(matches);
  });

  // A free "*" runs across dots, so "api-*" reaches "api-eu.x"; bound to labels it must end at the
  // first dot. A "*" that is a whole label takes one or more labels either way.
  test.each([
    ['*.example.com', 'a.example.com', true, true],
    ['*.example.com', 'a.b.example.com', true, true],
    ['*.example.com', 'example.com', false, false],
    ['api-*.example.com', 'api-eu.example.com', true, true],
    ['api-*.example.com', 'api-eu.x.example.com', true, false],
    ['a.*.c.*.e', 'a.b.c.c.d.d.e', true, true],
    ['*', 'example.com', true, true],
  ])('the host %s matches %s: %s, bound to labels: %s', (host, name, free, labelBound) => {
    expect(urlMatches(`https://${host}`, `https://${name}/`)).toBe(free);
    expect(urlMatches(`https://${host}`, `https://${name}/`, { labelBound: true })).toBe(labelBound);
  });

  test('a glob with many stars takes no time that grows with their number', () => {
    // Each piece is searched from where the one before it ended, without going back: a thousand
    // short steps, then one scan for the "b".
    expect(globMatches(`${'*a'.repeat(1000)}*b*`, 'a'.repeat(100_000))).toBe(false);
    // Start and end may not share a character: "ab" and "ba" need four, and "aba" has three.
    expect(globMatches('ab*ba', 'aba')).toBe(false);
    expect(globMatches('a*b*c', 'a-b-b-c')).toBe(true);
  });

  test('escapes that are decoded never form a new one', () => {
    // %25 stays escaped while %34%31 becomes "41", which leaves "%2541". In the next case the bare
    // "%" and the decoded "41" would join to "%41", so both give null.
    expect(matchedPath(new URL('https://example.com/%25%34%31'))).toBeNull();
    expect(matchedPath(new URL('https://example.com/%%34%31'))).toBeNull();
  });

  test('hosts are compared in one form', () => {
    // In hexadecimal groups, a00 is 10 and 0, and 1 is 0 and 1.
    expect(['[::FFFF:10.0.0.1]', '::ffff:a00:1', '10.0.0.1.'].map(comparableHost)).toEqual(
      Array(3).fill('10.0.0.1'),
    );
  });
});

describe('limits of HTTP hooks', () => {
  const limitsOf = (values: Record<string, unknown>) => httpHookLimits(name => values[name]);

  test('a list that is set limits, an absent one does not', () => {
    expect(limitsOf({})).toEqual({});
    // An empty list must survive as a list: it allows no variable, whereas an absent one sets no
    // limit.
    expect(limitsOf({ allowedHttpHookUrls: ['*', 'https://a.example'], httpHookAllowedEnvVars: [] })).toEqual(
      { urls: ['*', 'https://a.example'], envVars: [] },
    );
  });

  test.each([
    { allowedHttpHookUrls: 'https://a.example' },
    { allowedHttpHookUrls: null },
    { allowedHttpHookUrls: ['https://a.example', 'a.example'] },
    { allowedHttpHookUrls: ['*'], httpHookAllowedEnvVars: ['1TOKEN'] },
  ])('one unreadable value closes both lists: %j', values => {
    // In the last row the URL list is good, yet the bad variable name closes it too.
    expect(limitsOf(values)).toBe(CLOSED_HTTP_POLICY);
  });

  test('sources widen each other, and one unreadable source closes all', () => {
    const person = { urls: ['https://a.example', '*'] };
    const organization = { urls: ['*', 'https://b.example'], envVars: ['TOKEN'] };
    // Entries keep the order of their first appearance, and the shared "*" stays once.
    expect(mergedHttpPolicy([person, undefined, organization])).toEqual({
      urls: ['https://a.example', '*', 'https://b.example'],
      envVars: ['TOKEN'],
    });
    expect(mergedHttpPolicy([undefined, {}])).toEqual({});
    expect(mergedHttpPolicy([person, CLOSED_HTTP_POLICY, organization])).toBe(CLOSED_HTTP_POLICY);
  });
});
