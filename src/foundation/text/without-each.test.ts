/*
 * Checks the removal of many values at once, first on chosen overlaps and then against a simple
 * search on random words. Both look at the final text, where hidden stretches that overlap or
 * touch share one mark.
 */
import { expect, test } from 'vitest';
import { withoutEach } from './without-each.ts';

// In "abcdefgh" the two values cover 0 to 4 and 4 to 8; they touch, so one mark replaces both.
test.each([
  [['token'], 'mytokens and token', 'my…s and …'],
  [['abcd', 'cdef'], 'xabcdefx', 'x…x'],
  [['abcd', 'efgh'], 'abcdefgh abcd efgh', '… … …'],
  [['aaaa'], 'aaaaaaa', '…'],
  [['bcde', 'abcdef', 'cd'], 'bcde abcdef abcdex cd', '… … a…x …'],
  // A longer value that ends later reaches back over two that were found before it.
  [['1234', '6789', '0123456789!'], '0123456789! 0123456789', '… 0…5…'],
  [['', 'key'], 'no such thing', 'no such thing'],
  [[], 'text', 'text'],
])('without %j, %j reads %j', (values, text, left) => {
  expect(withoutEach(values)(text)).toBe(left);
});

test('finds the same as a look for every value at every place', () => {
  // A fixed seed gives the same rounds on every run, so a failure can be repeated.
  let seed = 7;
  const random = (below: number) => {
    seed = (seed * 48271) % 0x7fffffff;
    return seed % below;
  };
  // Three letters and short words make overlaps and repeats frequent.
  const word = (length: number) => Array.from({ length }, () => 'abc'[random(3)]).join('');
  for (let round = 0; round < 300; round++) {
    const values = Array.from({ length: 1 + random(5) }, () => word(2 + random(5)));
    const text = word(40);
    const hidden = new Set<number>();
    for (const value of values) {
      // Moving on by one place, not by the value's length, also finds occurrences that overlap
      // themselves.
      for (let at = text.indexOf(value); at >= 0; at = text.indexOf(value, at + 1)) {
        for (let inside = 0; inside < value.length; inside++) hidden.add(at + inside);
      }
    }
    const marked = [...text].map((unit, at) => (hidden.has(at) ? '…' : unit)).join('');
    expect(withoutEach(values)(text)).toBe(marked.replace(/…+/g, '…'));
  }
});
