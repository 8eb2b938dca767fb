/**
 * Texts of which every match of a pattern holds at least one, so that a file or a line without any of them need not be
 * tried. Told construct by construct, in the pattern's order.
 */

/** Neighbouring characters that a match holds. */
export interface RequiredText {
  source: string;
  /** The longest stretch of them that stands in the match as it is, whatever the letters' case; may be empty. */
  exact: string;
}

interface Run extends RequiredText {
  length: number;
  /** The stretch at the end, which may still grow. */
  lastExact: string;
}

/** One open group, or the whole pattern. */
interface Level {
  /** The best so far of the alternative being read; null while nothing is certain. */
  best: Run[] | null;
  /** Of the alternatives before it. */
  closed: (Run[] | null)[];
}

/** More would cost more than they save. */
const MAX_TEXTS = 32;

export function createRequiredTexts() {
  const levels: Level[] = [{ best: null, closed: [] }];
  let run = EMPTY_RUN;
  /** The last character or group: a quantifier may still make it optional. */
  let last: Run[] | null = null;
  let lastIsCharacter = false;

  function settleLast(): void {
    if (last && lastIsCharacter) run = joined(run, last[0]!);
    else if (last) consider(last);
    last = null;
  }

  function endRun(): void {
    settleLast();
    if (run.length > 0) consider([run]);
    run = EMPTY_RUN;
  }

  function consider(texts: Run[]): void {
    const level = levels.at(-1)!;
    if (texts.length <= MAX_TEXTS && worth(texts) > worth(level.best)) level.best = texts;
  }

  function endAlternative(): void {
    endRun();
    const level = levels.at(-1)!;
    level.closed.push(level.best);
    level.best = null;
  }

  function close(): Run[] | null {
    endAlternative();
    const { closed } = levels.pop()!;
    return closed.every(texts => texts !== null) ? closed.flat() : null;
  }

  return {
    /** A character that matches itself; `exact` is empty when its case may differ. */
    character(source: string, exact: string): void {
      settleLast();
      last = [{ source, exact, lastExact: exact, length: 1 }];
      lastIsCharacter = true;
    },
    /** One character of several: something is there, but no text that is known. */
    anyOf(): void {
      endRun();
      last = [EMPTY_RUN];
      lastIsCharacter = false;
    },
    /** What may match no character at all. */
    mayBeEmpty: endRun,
    /** The construct just told may repeat, or be left out. */
    quantified(optional: boolean): void {
      if (optional) last = null;
      endRun();
    },
    open(): void {
      endRun();
      levels.push({ best: null, closed: [] });
    },
    alternative: endAlternative,
    /** `consumes` is false for a group that only looks. */
    close(consumes: boolean): void {
      const texts = close();
      last = consumes ? texts : null;
      lastIsCharacter = false;
    },
    /** `texts` is null when none is certain; `neverEmpty` tells that every match holds a character at least. */
    result(): { texts: RequiredText[] | null; neverEmpty: boolean } {
      const texts = close();
      return {
        texts: texts && texts.length <= MAX_TEXTS && worth(texts) > 0 ? texts : null,
        neverEmpty: texts !== null,
      };
    },
  };
}

const EMPTY_RUN: Run = { source: '', exact: '', lastExact: '', length: 0 };

function joined(run: Run, { source, exact }: Run): Run {
  const lastExact = exact && run.lastExact + exact;
  return {
    source: run.source + source,
    exact: lastExact.length > run.exact.length ? lastExact : run.exact,
    lastExact,
    length: run.length + 1,
  };
}

/** A set of texts rules out as much as its shortest one does. */
function worth(texts: Run[] | null): number {
  return texts ? texts.reduce((least, { length }) => Math.min(least, length), Number.POSITIVE_INFINITY) : -1;
}
