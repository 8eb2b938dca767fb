/** Takes texts out of others. */
export type TextFilter = (text: string) => string;

/**
 * Puts "…" in the place of every occurrence of any of the values, one for those that overlap or touch. Reads a text
 * once however many values there are and however they repeat themselves (Aho-Corasick).
 */
export function withoutEach(values: Iterable<string>): TextFilter {
  const wanted = [...new Set(values)].filter(Boolean);
  if (wanted.length === 0) return text => text;
  const { next, longestEnd } = automatonOf(wanted);

  return text => {
    const covered: Run[] = [];
    let state = 0;
    for (let at = 0; at < text.length; at++) {
      state = next(state, text.charCodeAt(at));
      const length = longestEnd[state]!;
      if (length > 0) cover(covered, at + 1 - length, at + 1);
    }
    return covered.length > 0 ? withoutRuns(text, covered) : text;
  };
}

interface Run {
  start: number;
  end: number;
}

/** Adds a run that ends after all others, and takes in those that it reaches. */
function cover(covered: Run[], start: number, end: number): void {
  let from = start;
  for (let last = covered.at(-1); last && last.end >= start; last = covered.at(-1)) {
    from = Math.min(from, last.start);
    covered.pop();
  }
  covered.push({ start: from, end });
}

function withoutRuns(text: string, covered: readonly Run[]): string {
  const kept = covered.map(({ start }, index) => text.slice(covered[index - 1]?.end ?? 0, start));
  return [...kept, text.slice(covered.at(-1)!.end)].join('…');
}

/** A state stands for the longest beginning of a value that the text read so far ends with. */
function automatonOf(values: readonly string[]) {
  const mostStates = values.reduce((sum, value) => sum + value.length, 1);
  const steps = new Map<number, number>();
  const stepKey = (state: number, unit: number) => state * 0x10000 + unit;
  /** The next shorter beginning that the text ends with as well. */
  const shorter = new Uint32Array(mostStates);
  /** The length of the longest value that ends there. */
  const longestEnd = new Uint32Array(mostStates);
  let lastState = 0;

  function next(from: number, unit: number): number {
    for (let state = from; ; state = shorter[state]!) {
      const step = steps.get(stepKey(state, unit));
      if (step !== undefined) return step;
      if (state === 0) return 0;
    }
  }

  function add(from: number, unit: number): number {
    const state = ++lastState;
    shorter[state] = from === 0 ? 0 : next(shorter[from]!, unit);
    longestEnd[state] = longestEnd[shorter[state]!]!;
    steps.set(stepKey(from, unit), state);
    return state;
  }

  // All values grow together, because a beginning builds on the shorter ones of every value.
  let growing = values.map(value => ({ value, state: 0 }));
  for (let length = 1; growing.length > 0; length++) {
    for (const branch of growing) {
      const unit = branch.value.charCodeAt(length - 1);
      branch.state = steps.get(stepKey(branch.state, unit)) ?? add(branch.state, unit);
      if (branch.value.length === length) longestEnd[branch.state] = length;
    }
    growing = growing.filter(({ value }) => value.length > length);
  }
  return { next, longestEnd };
}
