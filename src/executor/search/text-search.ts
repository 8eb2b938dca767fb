/*
 * Searches one file at a time for a pattern and turns each hit into an answer entry with its
 * context lines. The raw bytes are tested first; then the decoded text goes line by line, or as a
 * whole when the pattern may span lines. Both ways count lines from 0, drop what was passed over,
 * and stop when the room is used up or the deadline on the pattern's clock is reached. A stop says
 * how many lines are done with, and that number given as `passedOver` resumes there.
 */
import { firstCodePoints } from '../../foundation/text/text.ts';
import { linesOf, pyText, type TextLines } from './py-text.ts';
import type { SearchPattern } from './search-pattern.ts';
import type { GrepLimits, GrepMatch, GrepOptions } from './search-request.ts';

export interface TextSearch {
  pattern: SearchPattern;
  limits: GrepLimits;
  options: GrepOptions;
  /** On the pattern's clock. */
  deadline: number;
}

/** What one file gave, and where in it the search stopped, if it did. */
export interface FileResult {
  matches: GrepMatch[];
  stop: { why: 'results' | 'time'; afterLine: number } | null;
}

/**
 * One object shared by all files without a hit, so nothing may be pushed into its `matches`.
 */
const NOTHING: FileResult = { matches: [], stop: null };

export function createTextSearch({ pattern, limits, options, deadline }: TextSearch) {
  const { before = 0, after = 0 } = options;
  /** A budget that has run out still lets every call go one line further. */
  let progressed = false;

  /** Searches one file beyond the lines passed over; `room` is how many matches the answer still takes. */
  function search(file: string, bytes: Buffer, passedOver: number, room: number): FileResult {
    if (!pattern.mayMatch(bytes)) return NOTHING;
    const text = pyText(bytes);
    const byText = options.multiline ? acrossLines : lineByLine;
    return byText(file, text, passedOver, room);
  }

  function lineByLine(file: string, text: string, passedOver: number, room: number): FileResult {
    const matches: GrepMatch[] = [];
    // Out of time, each call goes on by a single line, whatever the line may hold.
    const nextPossible = pattern.now() < deadline ? pattern.nextPossible : null;
    // -1 means that nothing further on can match, which spares splitting the text into lines.
    if (nextPossible?.(text, 0) === -1) return NOTHING;
    const lines = linesOf(text);

    for (let line = passedOver; line < lines.count; line++) {
      if (nextPossible) {
        const possible = nextPossible(text, lines.start(line));
        if (possible === -1) break;
        line = lines.at(possible);
      }
      const now = pattern.now();
      if (progressed && now >= deadline) return { matches, stop: { why: 'time', afterLine: line } };
      progressed = true;
      if (!pattern.matches(lines.from(line, line), now)) continue;
      matches.push(matchOf(file, lines, line, line));
      // This line is done, hence the + 1: a hit at index 4 reports 5.
      if (matches.length >= room) return { matches, stop: { why: 'results', afterLine: line + 1 } };
    }
    return { matches, stop: null };
  }

  function acrossLines(file: string, text: string, passedOver: number, room: number): FileResult {
    const matches: GrepMatch[] = [];
    const lines = linesOf(text);
    const noLineAtEnd = text === '' || text.endsWith('\n');
    let shown = passedOver;
    const spans = pattern.spans(text);
    for (;;) {
      // Time counts only with a match in hand. `shown` moves with matches alone, so an earlier
      // stop would send the next call back to the same line.
      if (matches.length > 0 && pattern.now() >= deadline) {
        return { matches, stop: { why: 'time', afterLine: shown } };
      }
      const next = spans.next();
      if (next.done) return { matches, stop: null };
      const [start, end] = next.value;
      // An empty match behind the final newline lies on no line: in "a\n" that is offset 2.
      if (start === text.length && noLineAtEnd) continue;
      const last = lines.at(Math.max(start, end - 1));
      // Two matches on one line give one entry. A match that begins on a shown line but ends on a
      // later one is still given, from its first line.
      if (last < shown) continue;
      matches.push(matchOf(file, lines, lines.at(start), last));
      shown = last + 1;
      if (matches.length >= room) return { matches, stop: { why: 'results', afterLine: shown } };
    }
  }

  function matchOf(file: string, lines: TextLines, first: number, last: number): GrepMatch {
    const line = shown(lines, first, last);
    const above = range(Math.max(0, first - before), first).map(at => shown(lines, at, at));
    // Clipped to the file: with 10 lines, `last` 8 and `after` 2, only index 9 is left.
    const below = range(last + 1, Math.min(lines.count, last + 1 + after)).map(at => shown(lines, at, at));
    return {
      file,
      line_number: first + 1,
      line: line.text,
      ...(line.cut && { line_truncated: true }),
      ...(last > first && { end_line_number: last + 1 }),
      ...(above.length > 0 && { context_before: above.map(({ text }) => text) }),
      ...(below.length > 0 && { context_after: below.map(({ text }) => text) }),
      ...([...above, ...below].some(({ cut }) => cut) && { context_truncated: true }),
    };
  }

  function shown(lines: TextLines, first: number, last: number): { text: string; cut: boolean } {
    // The newline goes first, so that a line which just fits is not marked as cut.
    const whole = lines.from(first, last).replace(/\n$/, '');
    const text = firstCodePoints(whole, limits.line_chars);
    return { text, cut: text.length < whole.length };
  }

  return { search };
}

function range(start: number, end: number): number[] {
  return Array.from({ length: Math.max(0, end - start) }, (_, index) => start + index);
}
