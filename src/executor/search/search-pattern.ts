import { finditerSpans } from './finditer-spans.ts';
import type { CompiledPattern } from './python-regex.ts';
import type { RequiredText } from './required-texts.ts';
import type { StepClock } from './search-clock.ts';

/** A pattern whose every step tells the clock, and what spares steps. */
export interface SearchPattern {
  /** Milliseconds since the search began. */
  now(): number;
  /** Tells the clock of other work that may take without end, such as a glob's. */
  timed<T>(work: () => T): T;
  /** Whether it matches anywhere in one line, which is given with its line feed. */
  matches(line: string, now: number): boolean;
  /** Its successive matches in a whole text. */
  spans(text: string): Iterator<[start: number, end: number], void>;
  /** False when the file cannot hold a match. Looks at the bytes alone. */
  mayMatch(bytes: Buffer): boolean;
  /** A place in the next line that may match, or -1; null when every line must be tried. */
  nextPossible: ((text: string, from: number) => number) | null;
}

export function createSearchPattern({ regex, required }: CompiledPattern, clock: StepClock): SearchPattern {
  function timed<T>(work: () => T): T {
    clock.begin(clock.now());
    const result = work();
    clock.end();
    return result;
  }

  return {
    now: clock.now,
    timed,
    matches(line, now) {
      clock.begin(now);
      const matches = regex.test(line);
      clock.end();
      return matches;
    },
    *spans(text) {
      const spans = finditerSpans(regex, text);
      for (;;) {
        const next = timed(() => spans.next());
        if (next.done) return;
        yield next.value;
      }
    },
    mayMatch: bytesTest(required),
    nextPossible: required && possiblePlaces(required),
  };
}

function bytesTest(required: RequiredText[] | null): (bytes: Buffer) => boolean {
  if (!required) return () => true;
  const tests: ((bytes: Buffer) => boolean)[] = [];
  for (const { exact } of required) {
    if (exact === '') return () => true;
    tests.push(needleTest(exact));
  }
  return bytes => tests.some(test => test(bytes));
}

/** The bytes of ordinary text and code, the most frequent first. */
const FREQUENT = Buffer.from(' etaonirslcdupmhfgb.,yv()_=;"-\'/k:wx>T{}IS');

/** Looks for the needle's rarest byte first: one byte is found many times faster than a word. */
function needleTest(text: string): (bytes: Buffer) => boolean {
  const needle = Buffer.from(text);
  const rarest =
    needle.find(byte => !FREQUENT.includes(byte)) ?? FREQUENT.findLast(byte => needle.includes(byte))!;
  const offset = needle.indexOf(rarest);
  return bytes => {
    const at = bytes.indexOf(rarest);
    return at !== -1 && bytes.includes(needle, Math.max(0, at - offset));
  };
}

/** A required text never holds a line feed, so the place of its last character is in the line of the whole. */
function possiblePlaces(required: RequiredText[]): (text: string, from: number) => number {
  const regex = new RegExp(required.map(({ source }) => source).join('|'), 'gu');
  return (text, from) => {
    regex.lastIndex = from;
    return regex.test(text) ? regex.lastIndex - 1 : -1;
  };
}
