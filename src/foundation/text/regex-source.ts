/** Pieces of source for regular expressions in code-point mode. */

/** One character that stands for itself, inside a set too. */
export function literalSource(character: string): string {
  if (character === '-') return '\\x2d';
  return /[\\^$.*+?()[\]{}|/]/.test(character) ? `\\${character}` : character;
}

/** Matches as the source does the first time, and never tries another way. `group` is the number of a new capture. */
export function committed(source: string, group: number): string {
  return `(?=(${source}))(?:\\${group})`;
}

/**
 * Fixed pieces with stars between them; `any` is one character of what a star may cover. A star keeps the shortest
 * text that lets its piece match, because the next star makes up for it; so hostile names cost little time. The last
 * one does so only when something equally wide follows.
 */
export function starSource(
  pieces: readonly string[],
  any: string,
  nextGroup: () => number,
  wideEnd = false,
): string {
  const last = pieces.length - 1;
  return pieces
    .map((piece, index) => {
      if (index === 0) return piece;
      return index === last && !wideEnd ? `${any}*${piece}` : committed(`${any}*?${piece}`, nextGroup());
    })
    .join('');
}
