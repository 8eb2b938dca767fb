/*
 * Translates a Python character set into the source of a set for a JavaScript expression with
 * Unicode properties. The text is first read into members, up to the closing bracket; these are
 * then joined into ranges, and under ignore-case the missing case variants are added inside the
 * same brackets, so that a negated set shuts them out too. Constructs whose meaning cannot be kept
 * are refused by throwing.
 */
import { type CodePointRange, codePointSource, foldedExtras } from './case-folding.ts';
import { notSupported, type PatternReader, refusePattern } from './pattern-reader.ts';
import { commonEscape, octalEscape } from './python-regex-escapes.ts';

/** What one place in a set stands for. */
interface SetMember {
  source: string;
  /**
   * Absent for classes and property tests, which therefore add nothing to the ranges that are
   * case-folded.
   */
  codePoint?: number;
  everyLetter?: boolean;
}

export const WORD_MEMBERS = '\\p{Alphabetic}\\p{M}\\p{Nd}\\p{Pc}\\p{Join_Control}';

const CLASSES: Record<string, SetMember> = {
  w: { source: WORD_MEMBERS, everyLetter: true },
  d: { source: '\\p{Nd}' },
  s: { source: '\\p{White_Space}' },
  D: { source: '\\P{Nd}', everyLetter: true },
  S: { source: '\\P{White_Space}', everyLetter: true },
};

/** Translates a set whose opening bracket has just been read. */
export function characterSet(reader: PatternReader, ignoreCase: boolean): string {
  const negated = reader.take(/\^/y) !== null;
  const members = membersOf(reader, ignoreCase);
  const ranges: CodePointRange[] = [];
  let source = '';

  // Compared by identity: only a bare hyphen is HYPHEN, while an escaped one is a new member and
  // never makes a range. In "a-c-e" the first three members become a range, and the second hyphen
  // stands for itself.
  for (let at = 0; at < members.length; at++) {
    const from = members[at]!;
    const to = members[at + 1] === HYPHEN ? members[at + 2] : undefined;
    source += to ? `${from.source}-${to.source}` : from.source;
    if (to) at += 2;
    if (from.codePoint !== undefined) ranges.push([from.codePoint, to?.codePoint ?? from.codePoint]);
  }

  // For "[a-c]" the range 97 to 99 brings "ABCabc", which gives "[a-cABCabc]".
  if (ignoreCase) source += extrasFor(ranges, members);
  return `[${negated ? '^' : ''}${source}]`;
}

/** A hyphen as written: it makes a range when something stands on both sides. */
const HYPHEN: SetMember = { source: codePointSource(0x2d), codePoint: 0x2d };

/** Their names are short. Looking further for an end, at every bracket of a long set, would take minutes. */
const POSIX_CLASS = /\[:[^\]]{0,40}:\]/y;

function membersOf(reader: PatternReader, ignoreCase: boolean): SetMember[] {
  const members: SetMember[] = [];
  // A closing bracket in first place is a member, so "[]a]" holds "]" and "a", and "[]" is
  // unterminated.
  while (members.length === 0 || !reader.comes(']')) {
    if (reader.done) refusePattern('unterminated character set');
    if (reader.see(POSIX_CLASS)) notSupported('POSIX classes like [:alpha:]');
    const character = reader.next();
    if (character === '\\') members.push(setEscape(reader, ignoreCase));
    else members.push(character === '-' ? HYPHEN : memberOf(character.codePointAt(0)!));
  }
  reader.next();
  return members;
}

function setEscape(reader: PatternReader, ignoreCase: boolean): SetMember {
  if (reader.comes('W')) refusePattern('\\W inside a character set is not supported on this computer');
  const class_ = reader.take(/[wdsDS]/y);
  if (class_) return CLASSES[class_[0]]!;
  if (reader.take(/b/y)) return memberOf(8);
  // Octal goes first, because commonEscape refuses digits: "\101" gives 65, while "\8" is refused.
  // Likewise the classes and "\b" must be taken before this line.
  const atom = octalEscape(reader) ?? commonEscape(reader, ignoreCase);
  return typeof atom === 'number' ? memberOf(atom) : { source: atom };
}

function memberOf(codePoint: number): SetMember {
  return { source: codePointSource(codePoint), codePoint };
}

function extrasFor(ranges: readonly CodePointRange[], members: readonly SetMember[]): string {
  const extras = foldedExtras(
    ranges,
    members.some(member => member.everyLetter),
  );
  // An empty text means that nothing needs adding; only null, as for a set of just the dotless
  // "ı", is refused.
  return (
    extras ??
    refusePattern(
      'an ignore-case set with a dotted or dotless I but no ASCII i is not supported on this computer',
    )
  );
}
