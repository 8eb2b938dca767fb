import { notSupported, type PatternReader, refusePattern } from './pattern-reader.ts';

/** The Unicode properties that hold a character's other case whenever they hold the character. */
const CASE_FREE_PROPERTIES = new Set([
  'Nd',
  'N',
  'Nl',
  'P',
  'Pc',
  'Pd',
  'Pe',
  'Po',
  'Ps',
  'So',
  'Zs',
  'Cc',
  'White_Space',
]);

const CONTROLS: Record<string, number> = { n: 10, t: 9, r: 13, f: 12, v: 11, a: 7 };
const HEX_DIGITS: Record<string, number> = { x: 2, u: 4, U: 8 };

/**
 * Reads what follows a backslash, for the escapes that mean the same inside and outside a set: a code point, or the
 * source of a property test.
 */
export function commonEscape(reader: PatternReader, ignoreCase: boolean): number | string {
  const letter = reader.next();
  if (letter === '') refusePattern('the pattern ends with a backslash');
  const control = CONTROLS[letter];
  if (control !== undefined) return control;
  const digits = HEX_DIGITS[letter];
  if (digits !== undefined) return hexValue(reader, letter, digits);
  if (letter === 'p' || letter === 'P') return propertyTest(reader, letter, ignoreCase);
  if (letter === 'N') notSupported('named characters (\\N{...})');
  if (/[A-Za-z0-9]/.test(letter)) refusePattern(`bad escape \\${letter}`);
  return letter.codePointAt(0)!;
}

/** The value of up to three octal digits that come next. */
export function octalEscape(reader: PatternReader): number | null {
  const digits = reader.take(/[0-7]{1,3}/y);
  return digits && Number.parseInt(digits[0], 8);
}

function hexValue(reader: PatternReader, letter: string, count: number): number {
  const [written] = reader.take(new RegExp(`.{0,${count}}`, 'suy'))!;
  if (!/^[0-9a-f]+$/i.test(written) || written.length < count) {
    refusePattern(`incomplete escape \\${letter}${written}`);
  }
  return Number.parseInt(written, 16);
}

function propertyTest(reader: PatternReader, letter: string, ignoreCase: boolean): string {
  const name = reader.take(/\{/y) && reader.upTo('}');
  if (name === null) refusePattern(`incomplete escape \\${letter}`);
  if (ignoreCase && !CASE_FREE_PROPERTIES.has(name))
    notSupported('Unicode property escapes under ignore-case');
  return `\\${letter}{${name}}`;
}
