import { codePointSource, foldedCharacter } from './case-folding.ts';
import { notSupported, PatternReader, refusePattern } from './pattern-reader.ts';
import { commonEscape, octalEscape } from './python-regex-escapes.ts';
import { characterSet, WORD_MEMBERS } from './python-regex-set.ts';
import { createRequiredTexts, type RequiredText } from './required-texts.ts';

/**
 * Python's regular expressions, written out for the engine so that each construct matches what it matches in Python.
 * What cannot be written out is refused: a pattern never runs with another meaning.
 */

export interface Translation {
  source: string;
  flags: string;
  /** Every match holds one of these; null when nothing is certain. */
  required: RequiredText[] | null;
}

export interface CompiledPattern {
  regex: RegExp;
  required: RequiredText[] | null;
}

/** Its many Unicode sets can cost the engine a second or more, while the executor waits. */
const MAX_SOURCE_CHARS = 500_000;

export function compilePythonRegex(pattern: string): CompiledPattern | { error: string } {
  try {
    const { source, flags, required } = translatePythonRegex(pattern);
    if (source.length > MAX_SOURCE_CHARS) refusePattern('Regular expression too large');
    return { regex: new RegExp(source, flags), required };
  } catch (failure) {
    return invalidRegex(failure);
  }
}

/** The engine quotes what was written out for it, which says nothing to whoever wrote the pattern. */
export function invalidRegex(failure: unknown): { error: string } {
  const message = failure instanceof Error ? failure.message : String(failure);
  return { error: `invalid regex: ${message.replace(/^Invalid regular expression: \/.*\/[a-z]+: /s, '')}` };
}

export function translatePythonRegex(pattern: string): Translation {
  return new Translator(pattern).translate();
}

interface Flags {
  ignoreCase: boolean;
  dotAll: boolean;
  multiline: boolean;
}

const FLAG_OF: Record<string, keyof Flags> = { i: 'ignoreCase', s: 'dotAll', m: 'multiline' };

interface Capture {
  /** The alternative of the whole pattern that it stands in; null inside another group. */
  alternative: number | null;
  closed: boolean;
  /** A match may leave it out. */
  optional: boolean;
}

interface OpenGroup {
  outerFlags: Flags;
  capture: Capture | null;
  /** False for a group that only looks ahead or back. */
  consumes: boolean;
}

const WORD = `[${WORD_MEMBERS}]`;

const PLACES: Record<string, string> = {
  A: '^',
  Z: '$',
  // Inside a lookahead, so that the engine refuses to repeat them, as Python does.
  b: `(?=(?<=${WORD})(?!${WORD})|(?<!${WORD})(?=${WORD}))`,
  B: `(?=(?<=${WORD})(?=${WORD})|(?<!${WORD})(?!${WORD}))`,
};

const KINDS: Record<string, string> = {
  w: WORD,
  W: `[^${WORD_MEMBERS}]`,
  d: '\\p{Nd}',
  D: '\\P{Nd}',
  s: '\\p{White_Space}',
  S: '\\P{White_Space}',
};

/** What would bound the errors of an approximate match, after the opening brace. */
const FUZZY = /\d*[eids]|\d+<=?[eids]/y;

class Translator {
  private readonly reader: PatternReader;
  private readonly required = createRequiredTexts();
  private readonly groups: OpenGroup[] = [];
  private readonly captures: Capture[] = [];
  private readonly captureNames = new Map<string, number>();
  private flags: Flags = { ignoreCase: false, dotAll: false, multiline: false };
  private alternative = 0;
  private source = '';

  constructor(pattern: string) {
    this.reader = new PatternReader(pattern);
  }

  translate(): Translation {
    const { reader } = this;
    for (let found = reader.take(GLOBAL_FLAGS); found; found = reader.take(GLOBAL_FLAGS)) {
      this.flags = flagsFrom(found[1]!, this.flags);
    }
    while (!reader.done) this.construct(reader.next());
    const { texts, neverEmpty } = this.required.result();
    return { source: neverEmpty ? this.source : betweenCharacters(this.source), flags: 'u', required: texts };
  }

  private construct(character: string): void {
    const { multiline, dotAll, ignoreCase } = this.flags;
    switch (character) {
      case '|':
        return this.startAlternative();
      case '\\':
        return this.escape();
      case '[':
        return this.oneOf(characterSet(this.reader, ignoreCase));
      case '(':
        return this.openGroup();
      case ')':
        return this.closeGroup();
      case '.':
        return this.oneOf(dotAll ? '[^]' : '[^\\n]');
      case '^':
        return this.assertion(multiline ? '(?<![^\\n])' : '^');
      case '$':
        return this.assertion(multiline ? '(?=\\n|$)' : '(?=\\n?$)');
      case '*':
      case '?':
        return this.quantifier(character, true);
      case '+':
        return this.quantifier(character, false);
      case '{':
        return this.brace();
      default:
        this.character(character.codePointAt(0)!);
    }
  }

  private oneOf(source: string): void {
    this.source += source;
    this.required.anyOf();
  }

  private assertion(source: string): void {
    this.source += source;
    this.required.mayBeEmpty();
  }

  private character(codePoint: number): void {
    const plain = codePointSource(codePoint);
    const source = this.flags.ignoreCase ? foldedCharacter(codePoint) : plain;
    // These stand for other bytes in the files that are searched, or for none.
    if (/[\n\r\ufffd]|^\\u/.test(plain)) return this.oneOf(source);
    this.source += source;
    this.required.character(source, source === plain ? String.fromCodePoint(codePoint) : '');
  }

  private startAlternative(): void {
    if (this.groups.length === 0) this.alternative++;
    this.source += '|';
    this.required.alternative();
  }

  // ── Escapes and references ────────────────────────────────────────────────────────────────────────────

  private escape(): void {
    const { reader } = this;
    const place = reader.take(/[AZbB]/y);
    if (place) return this.assertion(PLACES[place[0]]!);
    const kind = reader.take(/[wWdDsS]/y);
    if (kind) return this.oneOf(KINDS[kind[0]]!);
    if (reader.see(/0|[0-7]{3}/y)) return this.character(octalEscape(reader)!);
    const reference = reader.take(/[1-9]\d?/y);
    if (reference) return this.backreference(Number(reference[0]), `(?:\\${reference[0]})`);
    const atom = commonEscape(reader, this.flags.ignoreCase);
    if (typeof atom === 'number') this.character(atom);
    else this.oneOf(atom);
  }

  /** The engine lets a group without a match equal the empty text, where Python fails. */
  private backreference(number: number | undefined, source: string): void {
    if (this.flags.ignoreCase) notSupported('backreferences under ignore-case');
    const capture = number === undefined ? undefined : this.captures[number - 1];
    if (!capture?.closed || capture.optional || capture.alternative !== this.alternative) {
      notSupported('backreferences to a group that may not take part in the match');
    }
    this.source += source;
    this.required.mayBeEmpty();
  }

  // ── Groups ────────────────────────────────────────────────────────────────────────────────────────────

  private openGroup(): void {
    const { reader } = this;
    if (!reader.take(/\?/y)) return this.open('(', { captures: true });
    const inline = reader.take(/([A-Za-z-]+)([:)])/y);
    if (inline) return this.inlineFlags(inline[1]!, inline[2] === ':');
    const plain = reader.take(/:|<?[=!]/y);
    if (plain) return this.open(`(?${plain[0]}`, { consumes: plain[0] === ':' });

    if (reader.take(/P?</y)) {
      const name = reader.upTo('>') ?? refusePattern('unterminated group name');
      // The engine would read these as a look back, not as a name.
      if (/^[=!]/.test(name)) refusePattern('Invalid capture group name');
      this.captureNames.set(name, this.captures.length + 1);
      this.open(`(?<${name}>`, { captures: true });
    } else if (reader.take(/P=/y)) {
      const name = reader.upTo(')') ?? refusePattern('unterminated group reference');
      this.backreference(this.captureNames.get(name), `\\k<${name}>`);
    } else if (reader.take(/#/y)) {
      if (reader.upTo(')') === null) refusePattern('unterminated comment');
    } else {
      notSupported(groupKind(reader.see(/.{0,3}/suy)![0]));
    }
  }

  private inlineFlags(letters: string, scoped: boolean): void {
    const flags = flagsFrom(letters, this.flags);
    if (!scoped) refusePattern('inline flags must be at the start of the pattern');
    this.open('(?:', {});
    this.flags = flags;
  }

  private open(source: string, { captures = false, consumes = true }): void {
    const capture: Capture | null = captures
      ? { alternative: this.groups.length === 0 ? this.alternative : null, closed: false, optional: false }
      : null;
    if (capture) this.captures.push(capture);
    this.groups.push({ outerFlags: this.flags, capture, consumes });
    this.source += source;
    this.required.open();
  }

  private closeGroup(): void {
    // A later "(" may make up for it, and the engine would not notice.
    const group = this.groups.pop() ?? refusePattern("Unmatched ')'");
    this.source += ')';
    this.flags = group.outerFlags;
    this.required.close(group.consumes);
    if (!group.capture) return;
    group.capture.closed = true;
    group.capture.optional = this.reader.see(/[?*]|\{[0,]/y) !== null;
  }

  // ── Quantifiers ───────────────────────────────────────────────────────────────────────────────────────

  private quantifier(source: string, optional: boolean): void {
    this.source += source;
    this.required.quantified(optional);
    if (this.reader.take(/\?/y)) this.source += '?';
    else if (this.reader.comes('+')) notSupported('possessive quantifiers');
  }

  private brace(): void {
    const counted = this.reader.take(/(\d+)\}|(\d*),(\d*)\}/y);
    if (counted) {
      const [, exactly, least, most] = counted;
      const count = exactly ?? `${least || 0},${most}`;
      return this.quantifier(`{${count}}`, Number.parseInt(count, 10) === 0);
    }
    if (this.reader.see(FUZZY)) notSupported('fuzzy matching constraints');
    this.character(0x7b);
  }
}

/** The engine would also find an empty match between the two halves of a character. */
function betweenCharacters(source: string): string {
  return `(?:^|(?<=[^]))(?:${source})`;
}

const GLOBAL_FLAGS = /\(\?([A-Za-z-]+)\)/y;

function flagsFrom(letters: string, enclosing: Flags): Flags {
  const [on = '', off, ...more] = letters.split('-');
  if (more.length > 0) refusePattern("bad inline flags: a second '-'");
  if (off === '') refusePattern("bad inline flags: no flags after '-'");
  if ([...on].some(letter => off?.includes(letter))) {
    refusePattern('bad inline flags: flag turned on and off');
  }
  const flags = { ...enclosing };
  for (const letter of on + (off ?? '')) {
    const flag = FLAG_OF[letter];
    if (flag) flags[flag] = on.includes(letter);
    else if (letter !== 'u') refusePattern(`the inline flag "${letter}" is not supported on this computer`);
  }
  return flags;
}

/** What Python, or its extensions, call the group that begins like this. */
function groupKind(beginning: string): string {
  if (beginning.startsWith('>')) return 'atomic groups';
  if (beginning.startsWith('(')) return 'conditional groups';
  if (beginning.startsWith('|')) return 'branch reset groups';
  if (/^(?:P>|[R\d&+-])/.test(beginning)) return 'recursive patterns';
  return `the group "(?${beginning}"`;
}
