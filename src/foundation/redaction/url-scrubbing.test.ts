/*
 * Pins how URLs, queries and mail addresses are scrubbed, and which URLs count as sensitive. The
 * tables pair an input with its exact result, so they also fix what must survive: routes, harmless
 * parameters and the original encoding of keys. Scrubbing and judging are tested apart because
 * they differ on purpose: a personal value is hidden but does not make a URL sensitive.
 */
import { describe, expect, test } from 'vitest';
import { addressRanges, redactAddresses } from './email-addresses.ts';
import { decodeLeniently } from './lenient-decoding.ts';
import { scrubCredentialQueryValues } from './query-scrubbing.ts';
import { queryCarrierIsSensitive, scrubQueryString, scrubUrlBearingData } from './url-bearing-data.ts';
import { scrubSensitiveUrl, scrubSingleUseCodes, urlIsSensitive } from './url-scrubbing.ts';

/**
 * "12." and 43 characters, cut from 45. The length matters: with one more "x" behind it the text
 * is no token, and a row below expects it to stay.
 */
const PAGE_TOKEN = `12.${'a-B_5'.repeat(9).slice(0, 43)}`;
/**
 * Wraps a text in layers of encoding: "/user" gives "%2Fuser" after one pass and "%252Fuser" after
 * two.
 */
const encodedTimes = (text: string, times: number) => {
  let encoded = text;
  for (let time = 0; time < times; time++) encoded = encodeURIComponent(encoded);
  return encoded;
};

describe('scrubSensitiveUrl', () => {
  test.each([
    // A query's own values
    [
      'https://a.example/cb?code=abc&state=x%3Dy&page=2',
      'https://a.example/cb?code=[redacted]&state=[redacted]&page=2',
    ],
    ['/list?q=jane+doe&page=2', '/list?q=[redacted]&page=2'],
    ['/list?work%45mail=x&to=jane%2540a.example&n=1', '/list?work%45mail=[redacted]&to=[redacted]&n=1'],
    ['/cb?%73tate=abc', '/cb?%73tate=[redacted]'],
    ['/cb?code=&token&n=1', '/cb?code=&token&n=1'],
    ['/jane@a.example/x', '/jane@a.example/x'],
    // Codes in paths
    ['/auth/verify/AbC?next=1', '/auth/verify/[redacted]?next=1'],
    ['https://a.example/#/verify/AbC', 'https://a.example/#/verify/[redacted]'],
    ['/book/change/AbC/now', '/book/change/[redacted]/now'],
    ['/book/AbC', '/book/[redacted]'],
    [`/~${PAGE_TOKEN}/x`, '/~[redacted]/x'],
    [`"/~${PAGE_TOKEN}", /go?to=/~${PAGE_TOKEN}&n=1`, '"/~[redacted]", /go?to=/~[redacted]&n=1'],
    [`/~${PAGE_TOKEN}x`, `/~${PAGE_TOKEN}x`],
    // A URL inside a parameter
    [`/go?to=${encodedTimes('https://b.example/cb?code=abc', 1)}&n=1`, '/go?to=[redacted]&n=1'],
    ['/go?n=1&state=/a?b=c&to=jane@a.example?b=c', '/go?n=1&state=[redacted]&to=[redacted]'],
    [`/go?n=1&to=${encodedTimes('/auth/verify/abc', 2)}`, '/go?n=1&to=[redacted]'],
    [`/go?n=1&to=${encodedTimes(`/~${PAGE_TOKEN}`, 2)}`, '/go?n=1&to=[redacted]'],
    [`/go${encodedTimes('?token=abc', 2)}`, '[redacted]'],
    // List views
    ['/list?lv_people&n=1', '/list?[redacted]&n=1'],
    ['/list?lv_people?lv_a=x', '/list?[redacted]?lv_a=[redacted]'],
    ['/list?n=1&LV_a=x%26b%3Dy#part', '/list?n=1&LV_a=[redacted]#part'],
    // Nothing to hide, and too much to unfold
    ['/docs/a+b%20c?page=2', '/docs/a+b%20c?page=2'],
    [`/x%${'25'.repeat(30)}41`, '[redacted]'],
    ['', ''],
  ])('%s', (url, expected) => {
    expect(scrubSensitiveUrl(url)).toBe(expected);
    // Scrubbing its own result must change nothing, so a text may pass through more than once.
    expect(scrubSensitiveUrl(expected)).toBe(expected);
  });
});

// Word ends decide the near misses: "/upload-new" matches because "-" ends the word,
// "/uploader-config" and "/users/7" do not. An encoded "/user" counts in the path but not as a
// parameter's value, since a decoded layer is cut at "?" before its route is tested.
test.each([
  ['/cb?code=abc', true],
  ['/v1/messages/7', true],
  ['/files/upload-new', true],
  ['/uploader-config', false],
  ['/user?tab=1', true],
  ['/users/7', false],
  ['/access/abc', true],
  [`/go?to=${encodedTimes('/user', 1)}`, false],
  [`/go${encodedTimes('/user', 2)}`, true],
  ['/list?q=jane&mail=jane@a.example', false],
  [`/x%${'25'.repeat(30)}41`, true],
  ['', false],
  [undefined, false],
])('urlIsSensitive %s: %s', (url, sensitive) => {
  expect(urlIsSensitive(url)).toBe(sensitive);
});

// `urlIsSensitive` relies on this switch: with false, "q" stays readable while the credential
// "sig" is still hidden.
test('personal values can be left alone', () => {
  expect(scrubCredentialQueryValues('/a?q=jane&sig=abc', false)).toBe('/a?q=jane&sig=[redacted]');
});

// `urlIsSensitive` compares the text before and after, so a code that is already hidden must not
// count as a change.
test('a scrubbed code stays as it is', () => {
  expect(scrubSingleUseCodes('/entry/[redacted]/x')).toBe('/entry/[redacted]/x');
});

test('queries are scrubbed and judged in each of their shapes', () => {
  expect(scrubQueryString('token=abc&n=1')).toBe('token=[redacted]&n=1');
  expect(scrubQueryString('?token=abc')).toBe('?token=[redacted]');
  const nested = encodeURIComponent('/cb#access_token=abc&to=/a?b=c');
  expect(scrubQueryString(`n=1&next=${nested}`)).toBe('n=1&next=[redacted]');
  // The nested "/a?code=b" goes whole instead of keeping its path, and the plain "c" beside it
  // stays. The number 5 is neither text nor pair and passes through.
  expect(scrubQueryString(['q=a', ['code', 7, 'more'], ['to', ['/a?code=b', 'c']], 5])).toEqual([
    'q=[redacted]',
    ['code', '[redacted]', 'more'],
    ['to', ['[redacted]', 'c']],
    5,
  ]);
  // "Name" hides its whole record by key, "to" its address by value.
  expect(scrubQueryString({ Name: { first: 'Jane' }, to: 'jane%40a.example', n: 1 })).toEqual({
    Name: '[redacted]',
    to: '[redacted]',
    n: 1,
  });
  // The last query has a harmless key; it counts because its listed value is judged as a URL, and
  // "/user" is a sensitive route.
  for (const query of ['code=abc', ['code=abc'], [['code', 'abc']], { code: 'abc' }, { to: ['/user'] }]) {
    expect(queryCarrierIsSensitive(query)).toBe(true);
  }
  for (const query of ['q=jane', [['n', 1]], { n: 'x' }, 7])
    expect(queryCarrierIsSensitive(query)).toBe(false);
});

test('URL attributes are scrubbed in a copy', () => {
  const data = {
    url: '/a?token=b',
    'http.request.header.referer': ['/a?sig=b', 1],
    Query: 'q=x',
    other: '?token=b',
  };
  // Taken before the call, so that a change made in place, even inside the referer list, shows in
  // the last assertion.
  const before = structuredClone(data);
  expect(scrubUrlBearingData(data)).toEqual({
    url: '/a?token=[redacted]',
    'http.request.header.referer': ['/a?sig=[redacted]', 1],
    Query: 'q=[redacted]',
    other: '?token=b',
  });
  expect(data).toEqual(before);
});

test.each([
  ["mail 'jürgen.o'neill+x@müller-büro.example', please.", "mail '[redacted]', please."],
  ['a@b.example@c.example', '[redacted]@c.example'],
  ['a@b.example.x1 @b.example a@b a@b.c 𝒜x@b.example', '[redacted].x1 @b.example a@b a@b.c [redacted]'],
])('redactAddresses %s', (text, expected) => {
  expect(redactAddresses(text)).toBe(expected);
});

test('an address ends with the last letter of its domain', () => {
  expect(addressRanges('to a@b.example-1, c')).toEqual([[3, 14]]);
});

// "%2541" becomes "%41" and not "A", which would be a second layer. The bytes of "é" and the
// malformed "%zz" and "%4" stay, where `decodeURIComponent` would throw on the malformed ones.
test('decodeLeniently takes one layer off and leaves other bytes as written', () => {
  expect(decodeLeniently('a+%2B%2541%C3%A9%zz%4')).toBe('a +%41%C3%A9%zz%4');
});
