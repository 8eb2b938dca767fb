/*
 * Checks the texts made for people, the reading of dates from the service and the JSON text used
 * to compare values. Expectations that depend on the system's locale or time zone are kept loose
 * or built with local dates, so the tests hold on different machines.
 */
import { describe, expect, test } from 'vitest';
import { canonicalJson, toPythonAscii } from './canonical-json.ts';
import { countLabel, formatDateTime, formatList } from './format.ts';
import { parseServerDate } from './server-date.ts';

test('lists and counts read as English', () => {
  const letters = ['a', 'b', 'c', 'd'];
  expect([0, 1, 2, 3].map(count => formatList(letters.slice(0, count)))).toEqual([
    '',
    'a',
    'a and b',
    'a, b, and c',
  ]);
  expect(formatList(letters, { limit: 2 })).toBe('a, b, and 2 more');
  expect(countLabel(1, 'file')).toBe('1 file');
  expect(countLabel(0, 'file')).toBe('0 files');
  expect(countLabel(3, 'entry', 'entries')).toBe('3 entries');
  // Only the unit is checked, since the locale decides how one fraction digit is written. The
  // count is singular because it reads the same as a formatted 1.
  expect(countLabel(1, 'hour', undefined, { fractionDigits: 1 })).toMatch(/ hour$/);
  expect(countLabel(1.2, 'hour', undefined, { maximumFractionDigits: 0 })).toBe('1 hour');
});

describe('dates from the service', () => {
  // Digits past the third are cut, not rounded: .123999 gives 123 ms. A zone of +02:00 then moves
  // 12:30 back to 10:30 UTC.
  test.each([
    ['2024-05-01 12:30', '2024-05-01T12:30:00.000Z'],
    [' 2024-05-01t12:30:00z ', '2024-05-01T12:30:00.000Z'],
    ['2024-05-01T12:30:00.123999+02:00', '2024-05-01T10:30:00.123Z'],
    ['2024-05-01T12:30:00.5-0130', '2024-05-01T14:00:00.500Z'],
    [0, '1970-01-01T00:00:00.000Z'],
    ['2024-13-01T00:00Z', undefined],
    ['soon', undefined],
    [Number.NaN, undefined],
    [null, undefined],
    [{}, undefined],
  ])('%j', (value, expected) => {
    expect(parseServerDate(value)?.toISOString()).toBe(expected);
  });

  test('a calendar day is midnight here, and only when it exists', () => {
    expect(parseServerDate('2024-02-29')).toEqual(new Date(2024, 1, 29));
    for (const none of ['2023-02-29', '2024-13-01', '2024-00-10']) expect(parseServerDate(none)).toBeNull();
    expect(formatDateTime('2023-02-29')).toBe('');
  });
});

test('canonicalJson gives equal texts for equal values', () => {
  // Parsing makes "__proto__" an ordinary own key, where an object literal would set the
  // prototype. JavaScript lists integer-like keys in numeric order, so 9 comes before 10 although
  // the text order is the reverse.
  const record = JSON.parse('{"b":[{"z":1,"a":2}],"a":{"10":1,"9":2},"10":0,"9":0,"__proto__":{"x":1}}');
  expect(canonicalJson(record)).toBe(
    '{"9":0,"10":0,"__proto__":{"x":1},"a":{"9":2,"10":1},"b":[{"a":2,"z":1}]}',
  );
  expect(canonicalJson(new Date(0))).toBe('"1970-01-01T00:00:00.000Z"');
  expect(canonicalJson(undefined)).toBe('');
  expect(toPythonAscii('"~\x7fé😀"')).toBe('"~\\u007f\\u00e9\\ud83d\\ude00"');
});
