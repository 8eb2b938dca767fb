import { REDACTED } from './redacted.ts';

const LOCAL_PART_CHARACTER = /[\p{L}\p{N}._%+'-]/u;
const DOMAIN = /[\p{L}\p{N}.-]+\.\p{L}{2,}/uy;

/**
 * Where the e-mail addresses of a text begin and end. Walks outwards from each "@", and no walk passes another
 * "@", so the work grows with the text alone.
 */
export function addressRanges(text: string): [start: number, end: number][] {
  const ranges: [number, number][] = [];
  let previousEnd = 0;
  for (let at = text.indexOf('@'); at !== -1; at = text.indexOf('@', at + 1)) {
    const start = localPartStart(text, previousEnd, at);
    if (start === at) continue;
    DOMAIN.lastIndex = at + 1;
    if (!DOMAIN.test(text)) continue;
    previousEnd = DOMAIN.lastIndex;
    ranges.push([start, previousEnd]);
  }
  return ranges;
}

export function redactAddresses(text: string): string {
  let redacted = '';
  let copied = 0;
  for (const [start, end] of addressRanges(text)) {
    redacted += text.slice(copied, start) + REDACTED;
    copied = end;
  }
  return copied === 0 ? text : redacted + text.slice(copied);
}

function localPartStart(text: string, floor: number, at: number): number {
  let start = at;
  while (start > floor) {
    const previous = start - (isPairBefore(text, start, floor) ? 2 : 1);
    if (!LOCAL_PART_CHARACTER.test(text.slice(previous, start))) break;
    start = previous;
  }
  while (text[start] === "'") start++;
  return start;
}

function isPairBefore(text: string, index: number, floor: number): boolean {
  return index - 2 >= floor && (text.codePointAt(index - 2) ?? 0) > 0xffff;
}
