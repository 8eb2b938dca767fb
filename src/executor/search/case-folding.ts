import { literalSource } from '../../foundation/text/regex-source.ts';

/**
 * Ignoring case, written out as sets. The engine can ignore case for a whole expression only, while Python switches it
 * for single groups, and pairs the dotted and the dotless I with the plain ones.
 */

export type CodePointRange = readonly [from: number, to: number];

const I_UPPER = 0x49;
const I_LOWER = 0x69;
const I_DOTTED = 0x130;
const I_DOTLESS = 0x131;

const SINGLE_I: Record<number, string> = {
  [I_UPPER]: '[Iiı]',
  [I_LOWER]: '[iIİ]',
  [I_DOTTED]: '[İi]',
  [I_DOTLESS]: '[ıI]',
};

/** Matches the character in either case. */
export function foldedCharacter(codePoint: number): string {
  let source = SINGLE_I[codePoint] ?? known.get(codePoint);
  if (source === undefined) {
    const variants = caseVariants([[codePoint, codePoint]]);
    source = variants.length > 1 ? `[${variants.join('')}]` : codePointSource(codePoint);
    known.set(codePoint, source);
  }
  return source;
}

const known = new Map<number, string>();

/**
 * What a set must hold besides these ranges to ignore case, as source; null when Python's meaning cannot be kept.
 * `everyLetter` tells that another member of the set stands for all letters.
 */
export function foldedExtras(ranges: readonly CodePointRange[], everyLetter: boolean): string | null {
  const holds = (codePoint: number) =>
    everyLetter || ranges.some(([from, to]) => from <= codePoint && codePoint <= to);
  const upper = holds(I_UPPER);
  const lower = holds(I_LOWER);
  const dotted = holds(I_DOTTED);
  const dotless = holds(I_DOTLESS);
  if (dotted !== dotless && !upper && !lower) return null;

  const variants = caseVariants(ranges);
  if (upper && !dotless) variants.push('ı');
  if (lower && !dotted) variants.push('İ');
  if (dotted && dotless && !upper && !lower) variants.push('I', 'i');
  return variants.join('');
}

/** A code point as source, also half of a surrogate pair, which must not join its neighbour. */
export function codePointSource(codePoint: number): string {
  const isHalf = codePoint >= 0xd800 && codePoint <= 0xdfff;
  return isHalf ? `\\u{${codePoint.toString(16)}}` : literalSource(String.fromCodePoint(codePoint));
}

/** Every character that equals one of the ranges when case is ignored, by the engine's own tables. */
function caseVariants(ranges: readonly CodePointRange[]): string[] {
  const members = ranges.map(([from, to]) => `${codePointSource(from)}-${codePointSource(to)}`).join('');
  if (members === '') return [];
  const isAscii = ranges.every(([, to]) => to < 0x80);
  return (isAscii ? ASCII_CASED : allCased()).match(new RegExp(`[${members}]`, 'giu')) ?? [];
}

/** The letters that an ASCII character can equal: the long s and the Kelvin sign are among them. */
const ASCII_CASED = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz\u017f\u212a';

let cased: string | undefined;

function allCased(): string {
  return (cased ??= findCased());
}

function findCased(): string {
  const found: string[] = [];
  for (let codePoint = 0; codePoint < LETTERS_END; codePoint++) {
    const character = String.fromCodePoint(codePoint);
    if (/[\p{Changes_When_Casemapped}\p{Changes_When_Casefolded}]/u.test(character)) found.push(character);
  }
  return found.join('');
}

/** No script beyond the second plane knows upper and lower case. */
const LETTERS_END = 0x20000;
