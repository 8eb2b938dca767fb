/*
 * Compares the text helpers with slower but plain answers, from Buffer and from spreading a string
 * into characters, over random input. Fixed rows cover the cuts and the orders that random text
 * would seldom reach.
 */
import fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import { bytesToBase64 } from './base64.ts';
import { comparePy } from './compare-py.ts';
import { shellQuote } from './shell-quote.ts';
import { cappedText, codePointIndex, codePointLength, firstCodePoints, utf8Length } from './text.ts';

/** Any UTF-16 text, surrogates without their other half included. */
const anyText = fc.string({ unit: fc.integer({ min: 0, max: 0xffff }).map(u => String.fromCharCode(u)) });
/**
 * Holds characters of one to four UTF-8 bytes and both halves of a pair. The halves may stand
 * alone or meet by chance and form one character.
 */
const emojiText = fc.string({ unit: fc.constantFrom('a', 'é', '€', '😀', '\ud83d', '\ude00') });
const text = fc.oneof(anyText, emojiText);

test('counts of bytes and characters agree with what encoding the text would give', () => {
  fc.assert(
    fc.property(text, fc.nat(12), (value, n) => {
      // Spreading splits by code point and leaves a lone surrogate as one character, which is how
      // the counting functions treat it. Buffer counts such a half as 3 bytes.
      const characters = [...value];
      expect(utf8Length(value)).toBe(Buffer.byteLength(value));
      expect(codePointLength(value)).toBe(characters.length);
      expect(firstCodePoints(value, n)).toBe(characters.slice(0, n).join(''));
      expect(codePointIndex(value, n)).toBe(characters.slice(0, n).join('').length);
    }),
  );
});

// In the row with the emoji, a limit of 5 leaves 4 units beside the ellipsis. The fourth is the
// emoji's first half, so the cut moves back to 3.
test.each([
  ['0123456789', 10, '0123456789'],
  ['0123456789', 5, '0123…'],
  ['012😀56789', 5, '012…'],
  ['0123456789', 1, '…'],
  ['0123456789', 0, ''],
])('cappedText(%j, %i) is %j', (value, max, expected) => {
  expect(cappedText(value, max)).toBe(expected);
});

test('comparePy sorts by code point, where plain comparison does not', () => {
  // Plain comparison goes by UTF-16 unit and would put the emoji, which begins with 0xd83d, before
  // 0xfffd.
  const names = ['a', 'Z', 'Za', '\uffff', '😀', '\ufffd', ''];
  expect(names.sort(comparePy)).toEqual(['', 'Z', 'Za', 'a', '\ufffd', '\uffff', '😀']);
  // UTF-8 bytes keep the order of code points.
  const wellFormed = fc.string({ unit: 'binary' });
  // Lone surrogates are kept out because they all encode to the same replacement bytes, so
  // distinct texts would compare as equal.
  fc.assert(
    fc.property(wellFormed, wellFormed, (a, b) => {
      expect(Math.sign(comparePy(a, b))).toBe(Buffer.compare(Buffer.from(a), Buffer.from(b)));
    }),
  );
});

describe('texts for other programs', () => {
  test('a quoted value stays one word', () => {
    expect(shellQuote(`it's $HOME; rm`)).toBe(`'it'\\''s $HOME; rm'`);
  });

  test('base64 of more bytes than one call takes arguments', () => {
    const bytes = Uint8Array.from({ length: 200_001 }, (_, index) => index % 251);
    expect(bytesToBase64(bytes)).toBe(Buffer.from(bytes).toString('base64'));
  });
});
