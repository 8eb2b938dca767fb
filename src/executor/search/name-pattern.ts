import { comparePy } from '../../foundation/text/compare-py.ts';
import { literalSource, starSource } from '../../foundation/text/regex-source.ts';

/** One name of a glob as an anchored expression, with the meaning of Python's fnmatch. */
export function fnmatchRegex(pattern: string): RegExp {
  const characters = [...pattern];
  const pieces = [''];
  for (let at = 0; at < characters.length; at++) {
    const character = characters[at]!;
    if (character === '*') {
      // A run of stars counts as one.
      if (characters[at - 1] !== '*') pieces.push('');
      continue;
    }
    let source = character === '?' ? '.' : literalSource(character);
    const end = character === '[' ? setEnd(characters, at + 1) : -1;
    if (end !== -1) {
      source = setSource(characters.slice(at + 1, end));
      at = end;
    }
    pieces[pieces.length - 1] += source;
  }
  let groups = 0;
  return new RegExp(`^${starSource(pieces, '.', () => ++groups)}$`, 'su');
}

function setEnd(characters: readonly string[], start: number): number {
  let at = start;
  if (characters[at] === '!') at++;
  if (characters[at] === ']') at++;
  return characters.indexOf(']', at);
}

function setSource(members: readonly string[]): string {
  const chunks = rangeChunks(members);
  // A range that runs backwards holds nothing: it goes, with both its ends.
  for (let at = chunks.length - 1; at > 0; at--) {
    const before = chunks[at - 1]!;
    const chunk = chunks[at]!;
    if (comparePy(before.at(-1)!, chunk[0]!) > 0)
      chunks.splice(at - 1, 2, [...before.slice(0, -1), ...chunk.slice(1)]);
  }
  const negated = chunks[0]![0] === '!';
  const source = chunks
    .map((chunk, index) =>
      chunk
        .slice(index === 0 && negated ? 1 : 0)
        .map(literalSource)
        .join(''),
    )
    .join('-');
  if (source === '') return negated ? '.' : '(?!)';
  return `[${negated ? '^' : ''}${source}]`;
}

/** Cut at the hyphens that can make a range: each needs a character of its own on both sides. */
function rangeChunks(members: readonly string[]): string[][] {
  const chunks: string[][] = [];
  let start = 0;
  for (let from = members[0] === '!' ? 2 : 1; ; ) {
    const hyphen = members.indexOf('-', from);
    if (hyphen === -1) break;
    chunks.push(members.slice(start, hyphen));
    start = hyphen + 1;
    from = hyphen + 3;
  }
  if (start < members.length || chunks.length === 0) chunks.push(members.slice(start));
  else chunks.at(-1)!.push('-');
  return chunks;
}
