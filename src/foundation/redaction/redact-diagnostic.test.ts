import { describe, expect, test } from 'vitest';
import { isOpaqueSegment, redactDiagnostic, redactUrl, scrubEncodedRuns } from './redact-diagnostic.ts';

describe('redactDiagnostic', () => {
  test.each([
    // URLs
    ['Could not load https://a.example/docs?q=tax.', 'Could not load https://a.example/docs [redacted].'],
    ['(see https://a.example/docs#part)', '(see https://a.example/docs [redacted])'],
    ['at https://bob:hunter2@a.example:8443/x', 'at https://a.example:8443/x'],
    ["proxy 'http://bob:it's@localhost:3128'", "proxy 'http://localhost:3128/'"],
    ['larkpin://open/thing went wrong', 'null/thing went wrong'],
    ['<a href="https://a.example/?q=1">', '<a href="https://a.example/ [redacted]">'],
    ['https://a.example/s?q=my%20own%20words, and more', 'https://a.example/s [redacted], and more'],
    ['https://a.example/s?q=a%20b!c%20d', 'https://a.example/s [redacted]'],
    [`https://a.example/v2/${'0a'.repeat(12)}/view`, 'https://a.example/v2/[redacted]/view'],
    // Home folders
    ["ENOENT: open '/home/Alice Smith/notes.txt'", "ENOENT: open '/home/[redacted]/notes.txt'"],
    // Scheme words and tokens
    ['Authorization: Bearer abc1', 'Authorization:[redacted] [redacted]'],
    ['Authorization: Basic dXNlcjpw', 'Authorization:[redacted]'],
    ['sent Bearer abcdefghijklmnopqrstuvwxyz-7secret', 'sent Bearer [redacted]'],
    ['sent basic YWJj=', 'sent basic [redacted]'],
    ['sent basic YWJj%2Bdef%3D', 'sent basic [redacted]'],
    ['a bearer of good news', 'a bearer of good news'],
    // Credential-named values
    ['connect_session=s3cr3t; path', 'connect_session=[redacted]; path'],
    ['AWS_SESSION_TOKEN=FwoG/x and more', 'AWS_SESSION_TOKEN=[redacted] and more'],
    ['the statecode: 5', 'the statecode: 5'],
    ['the state of things', 'the state of things'],
    ['password = "two words" x', 'password [redacted] x'],
    [String.raw`password="a\"b" x`, 'password=[redacted] x'],
    ['{"access_token":"abc","user":7}', '{"access_token":[redacted],"user":7}'],
    [String.raw`{\"token\":\"a\\\"b\",\"n\":1}`, String.raw`{\"token\":[redacted],\"n\":1}`],
    ['{"session":{"id":"a b"},"user":7}', '{"session":[redacted],"user":7}'],
    ['password=[a]b c', 'password=[redacted] c'],
    ['{"token":"cut off in the mid', '{"token":[redacted]'],
    // Keys that stand alone
    [`got eyJ${'x'.repeat(20)}.y.z back`, 'got [redacted] back'],
    [`git said ghp_${'a'.repeat(36)}`, 'git said [redacted]'],
    [`key AKIA${'Q'.repeat(16)}`, 'key [redacted]'],
    // Encoded text
    ['/login?password=my%20secret%26more', '/login?password=[redacted]'],
    ['/login?next=%2Fa%3Ftoken%3Dabc', '/login?next=/a?token=[redacted]'],
    ['to=https%3A%2F%2Fa.example%2Fs%3Fq%3Da%20b', 'to=https://a.example/s [redacted]'],
    ["to=https%3A%2F%2Fbob%3Ait's%40a.example", 'to=https://a.example/'],
    ["sid%3D'a%20b'", "sid=[redacted]'"],
    ['Bearer%20abc123', 'Bearer [redacted]'],
    ['name=J%C3%BCrgen%20M', 'name=J%C3%BCrgen%20M'],
    ['half=%41%', '[redacted]'],
  ])('%s', (text, expected) => {
    expect(redactDiagnostic(text)).toBe(expected);
    expect(redactDiagnostic(expected)).toBe(expected);
  });

  test('a URL of any length is read', () => {
    expect(redactDiagnostic(`at https://a.example/?${'x'.repeat(20_000_000)}`)).toBe(
      'at https://a.example/ [redacted]',
    );
  });

  test('trims, then cuts to the cap', () => {
    expect(redactDiagnostic(`  ${'x '.repeat(149)}xx `)).toHaveLength(300);
    expect(redactDiagnostic('x '.repeat(151))).toBe(`${'x '.repeat(150).slice(0, 299)}…`);
    expect(redactDiagnostic('text', 0)).toBe('');
  });
});

test.each([
  ['https://alice:hunter2@proxy.example:99999/', 'https://[redacted]@proxy.example:99999/'],
  ['https://alice:hunt?er2@proxy.example:99999/', 'https://[redacted] [redacted]'],
  ['https://proxy.example:99999/a@b', 'https://proxy.example:99999/a@b'],
  ['https://proxy.example:99999/a?b=c', 'https://proxy.example:99999/a [redacted]'],
  ['https://a.example/x?', 'https://a.example/x'],
  ['no url', 'no url'],
  [' ', ''],
])('redactUrl keeps no password of %s', (url, expected) => {
  expect(redactUrl(url)).toBe(expected);
});

test.each([
  ['', false],
  ['v2', false],
  ['123e4567-e89b-12d3-a456-426614174000', true],
  ['eyJhbGciOiJ', true],
  ['a-long-name-with-2024-in-it', false],
  ['abcdef1-abcdefg2', true],
  ['abcdefgh12345678', true],
  ['abcdefgh1234567', false],
  ['abcdefgh12345678(1)', false],
])('isOpaqueSegment %s: %s', (segment, opaque) => {
  expect(isOpaqueSegment(segment)).toBe(opaque);
});

test('scrubEncodedRuns decodes a bounded number of bounded runs and hides the rest', () => {
  expect(scrubEncodedRuns('%41 '.repeat(34))).toBe(`${'%41 '.repeat(32)}[redacted] [redacted] `);
  expect(scrubEncodedRuns(`${'a'.repeat(2046)}%41 %41`)).toBe('[redacted] %41');
});
