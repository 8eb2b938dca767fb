/** How the organization's command rules read the command line of a program that may be a shell. */

const PROGRAM_ENDING = /\.(exe|cmd|bat|com|ps1)$/i;
/** Programs whose own words may hold any script, since the script's words are read as well. */
const SHELLS = new Set(['bash', 'sh', 'dash']);
const LITERAL_WORD = /^[A-Za-z0-9_./@:\\-]+(?:=[A-Za-z0-9_./@:\\-]+)?$/;

/** The program that a word names: its last path part without the ending of a program file, in lower case. */
export const programNamed = (word: string) =>
  word
    .slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1)
    .replace(PROGRAM_ENDING, '')
    .toLowerCase();

/**
 * Every sequence of words that a command line may come to run, or null when it holds more than plain words,
 * so that nobody can tell.
 */
export function commandWordRuns(argv: readonly string[]): string[][] | null {
  const shellRead: string[][] = [];
  for (const word of argv) {
    const words = shellWords(word);
    if (words === null) return null;
    shellRead.push(words);
  }
  const written = argv.flatMap(splitAtBlanks);
  const read = shellRead.flat();
  const inShell = SHELLS.has(programNamed(argv[0] ?? ''));
  const mustBeLiteral = [...read.flatMap(splitAtBlanks), ...(inShell ? [] : written)];
  if (!mustBeLiteral.every(word => LITERAL_WORD.test(word))) return null;

  return [
    [...argv],
    written,
    read,
    ...argv.flatMap((word, i) => [
      shellRead[i]!,
      splitAtBlanks(word),
      ...shellRead[i]!.filter(part => /[ \t]/.test(part)).map(splitAtBlanks),
      ...(word.includes('\\') ? [splitAtBlanks(unescaped(word))] : []),
    ]),
  ];
}

const splitAtBlanks = (text: string) => text.split(/[ \t]+/).filter(word => word !== '');

/** A reader of escapes takes these for blanks, and any other escaped character for itself. */
const unescaped = (word: string) =>
  word.replace(/\\(.)/gs, (_, character: string) => ('_tnvfr'.includes(character) ? ' ' : character));

/** The words of a script that is nothing but plain words, quoted or not; null for any other script. */
export function shellWords(script: string): string[] | null {
  const words: string[] = [];
  let word: string | null = null;
  let at = 0;
  while (at < script.length) {
    const character = script[at]!;
    if (character === ' ' || character === '\t') {
      if (word !== null) words.push(word);
      word = null;
      at += 1;
      continue;
    }
    if (word === null && (character === '#' || character === '~')) return null;
    const piece = pieceAt(script, at);
    if (piece === null) return null;
    word = (word ?? '') + piece.text;
    at = piece.end;
  }
  if (word !== null) words.push(word);
  return words;
}

/** What joins the word at a place that is no blank, and where the script goes on. */
function pieceAt(script: string, at: number): { text: string; end: number } | null {
  const character = script[at]!;
  switch (character) {
    case "'": {
      const close = script.indexOf("'", at + 1);
      return close < 0 ? null : { text: script.slice(at + 1, close), end: close + 1 };
    }
    case '"':
      return doubleQuotedAt(script, at + 1);
    case '\\': {
      const next = script[at + 1];
      return next === undefined || isLineEnd(next) ? null : { text: next, end: at + 2 };
    }
    default:
      return isLineEnd(character) || ';&|<>()$`*?[]{}!'.includes(character)
        ? null
        : { text: character, end: at + 1 };
  }
}

function doubleQuotedAt(script: string, start: number): { text: string; end: number } | null {
  let text = '';
  for (let at = start; at < script.length; at += 1) {
    const character = script[at]!;
    if (character === '"') return { text, end: at + 1 };
    if (character === '$' || character === '`') return null;
    const next = script[at + 1] ?? '';
    if (character === '\\' && isLineEnd(next)) return null;
    if (character === '\\' && next !== '' && '"\\$`'.includes(next)) {
      text += next;
      at += 1;
    } else {
      text += character;
    }
  }
  return null;
}

const isLineEnd = (character: string) => character === '\n' || character === '\r';
