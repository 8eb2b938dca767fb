import { describe, expect, test } from 'vitest';
import {
  escapedQuotedValueEnd,
  messageMatchesSensitiveKey,
  scrubBodyText,
  scrubSensitiveKeyedText,
} from './keyed-text.ts';
import { keyedTextRe } from './keyed-text-patterns.ts';

const HIDDEN = '[redacted]';

describe('scrubSensitiveKeyedText', () => {
  test.each([
    ['password: open sesame now, next', `password:${HIDDEN}, next`],
    ['Authorization: Bearer a, b; c\nnext', `Authorization:${HIDDEN}\nnext`],
    ['{"token": "a,\\"b", "n": 1}', `{"token":"${HIDDEN}", "n": 1}`],
    [String.raw`{\"token\":\"a\\\"b\",\"n\":1}`, String.raw`{\"token\":\"[redacted]\",\"n\":1}`],
    [String.raw`{\"token\":[\"a}\",\"b\"],\"n\":1}`, String.raw`{\"token\":\"[redacted]\",\"n\":1}`],
    ['{"size": 12, "n": 1}', `{"size":${HIDDEN}, "n": 1}`],
    ['{"secret":{"a":["b"]},"n":1}', `{"secret":"${HIDDEN}","n":1}`],
    ['http.request.header.cookie=a', `http.request.header.cookie=${HIDDEN}`],
    ['{\n "cookie": [\n  "a=b"\n ],\n "n": 1\n}', `{\n "cookie":"${HIDDEN}",\n "n": 1\n}`],
    // Entries
    ['[["authorization","a b"],["accept","c"]]', `[["authorization","${HIDDEN}"],["accept","c"]]`],
    ['{"name":"x-api-key","value":"a"}', `{"name":"x-api-key","value":"${HIDDEN}"}`],
    ['{"value":"a,b","key":"cookie"}', `{"value":"${HIDDEN}","key":"cookie"}`],
    ['{"value":"a","n":1,"name":"cookie"}', '{"value":"a","n":1,"name":"cookie"}'],
    ['"value":x "value":"a,b","name":"token"', `"value":x "value":"${HIDDEN}","name":"token"`],
    // Other keys
    ['tokens: 5, my_token=a, a-size=3, body=b', 'tokens: 5, my_token=a, a-size=3, body=b'],
    ['token:', 'token:'],
  ])('%s', (text, expected) => {
    expect(scrubSensitiveKeyedText(text)).toBe(expected);
  });

  test('what a spent scan could not see goes whole', () => {
    const values = `{"token":{"a":"${'x'.repeat(150_000)}"},"token":{"a":"${'x'.repeat(150_000)}"},"n":1}`;
    expect(scrubSensitiveKeyedText(values)).toBe(`{"token":"${HIDDEN}","token":"${HIDDEN}"`);
  });
});

test('bodies are hidden for those who ask', () => {
  expect(scrubBodyText('sent {"body":{"text":"hello"},"n":1}')).toBe(`sent {"body":"${HIDDEN}","n":1}`);
});

test.each([
  ['got token: %s', false, true],
  ['the token was %s', false, false],
  ['data=%s', false, false],
  ['data=%s', true, true],
  ['/v1/messages data=%s', false, true],
])('messageMatchesSensitiveKey %s (%s): %s', (text, routeIsSensitive, matches) => {
  expect(messageMatchesSensitiveKey(text, routeIsSensitive)).toBe(matches);
});

test('an escaped value ends at its own quote', () => {
  const text = String.raw`\"a\\\"b\\\\c\" \"`;
  expect(text.slice(0, escapedQuotedValueEnd(text, 0) ?? 0)).toBe(String.raw`\"a\\\"b\\\\c\"`);
  const path = String.raw`\"C:\\\\dir\\\\\",\"b\"`;
  expect(path.slice(0, escapedQuotedValueEnd(path, 0) ?? 0)).toBe(String.raw`\"C:\\\\dir\\\\\"`);
  expect(escapedQuotedValueEnd('\\"a\n\\"', 0)).toBeNull();
});

test('keys that would change the pattern are refused', () => {
  expect(() => keyedTextRe(['a.b'])).toThrow('scrubbers: sensitive key "a.b" is not a literal identifier');
});
