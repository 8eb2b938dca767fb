import { describe, expect, test } from 'vitest';
import { cutWhole, visibleFileName, visibleName, visibleText } from './visible-text.ts';

describe('texts that a person reads before they agree', () => {
  test.each<[string, string, string]>([
    ['a right-to-left override', 'gpj.\u202Eexe', 'gpj.\\u{202e}exe'],
    ['a zero-width space', 'pay\u200Broll', 'pay\\u{200b}roll'],
    ['an invisible character outside the first plane', 'a\u{E0041}b', 'a\\u{e0041}b'],
    ['a blank filler that is a letter to Unicode', 'a\u3164b', 'a\\u{3164}b'],
    ['a line break in a name', 'a\nb', 'a\\u{a}b'],
    ['letters, accents and emoji', 'Ünïté 日本 😀', 'Ünïté 日本 😀'],
  ])('%s', (_, text, shown) => {
    expect(visibleName(text)).toBe(shown);
  });

  test('a text of several lines keeps tab and line feed alone', () => {
    expect(visibleText('a\tb\nc\rd\u2028')).toBe('a\tb\nc\\u{d}d\\u{2028}');
  });

  test('a backslash in a file name cannot pass for an escape', () => {
    expect(visibleFileName('a\\u{202e}\u202E')).toBe('a\\\\u{202e}\\u{202e}');
  });

  test.each<[string, number, string]>([
    ['abcdef', 6, 'abcdef'],
    ['abcdef', 5, 'abcd…'],
    ['ab\\u{200b}cdef', 10, 'ab…'],
    ['ab\\u{200b}cdef', 11, 'ab\\u{200b}…'],
    ['ab\\u{200b}cdef', 4, 'ab…'],
    ['ab😀😀', 4, 'ab…'],
  ])('%s cut to %i leaves nothing half written', (text, max, cut) => {
    expect(cutWhole(text, max)).toBe(cut);
  });
});
