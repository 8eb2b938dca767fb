import { codePointIndex, codePointLength, utf8Length } from '../../foundation/text/text.ts';

export function truncationMarker(droppedCharacters?: number): string {
  return droppedCharacters === undefined ? '\n...[truncated]' : `\n...[truncated ${droppedCharacters} chars]`;
}

/**
 * The text in at most so many UTF-8 bytes, the marker of a cut included, and no character split. `alreadyCut`
 * says that an earlier step dropped part of it, so that the marker stands and names no number.
 */
export function boundedText(
  text: string,
  budgetBytes: number,
  alreadyCut = false,
): { text: string; truncated: boolean } {
  if (!alreadyCut && utf8Length(text) <= budgetBytes) return { text, truncated: false };
  const total = codePointLength(text);
  const markerFor = (kept: number) => truncationMarker(alreadyCut ? undefined : total - kept);
  // What fits depends on the marker's digits, and those on what fits: it settles in two or three rounds.
  let kept = total;
  for (let round = 0; round < 8; round++) {
    const fitting = codePointsWithin(text, budgetBytes - utf8Length(markerFor(kept)));
    if (fitting === kept) break;
    kept = fitting;
  }
  return { text: text.slice(0, codePointIndex(text, kept)) + markerFor(kept), truncated: true };
}

function codePointsWithin(text: string, bytes: number): number {
  let count = 0;
  let left = bytes;
  for (const character of text) {
    left -= utf8Length(character);
    if (left < 0) break;
    count++;
  }
  return count;
}
