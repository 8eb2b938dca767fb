/**
 * Tells the executor since when the search's present step has been running, so that it can end a pattern that never
 * comes back. The only memory the two threads share.
 */
export interface SharedClock {
  /** One 32-bit number: 0 while no step runs, else the millisecond of the search in which it began, plus 1. */
  cell: SharedArrayBuffer;
  /** On the monotonic clock that all threads read, in nanoseconds. */
  startedAt: bigint;
}

/** The executor's side. */
export function createSearchClock() {
  const shared: SharedClock = { cell: new SharedArrayBuffer(4), startedAt: process.hrtime.bigint() };
  const cell = new Int32Array(shared.cell);
  return {
    shared,
    /** How long the present step has been running; 0 when there is none. */
    stepMs(): number {
      const began = Atomics.load(cell, 0);
      return began === 0 ? 0 : Math.floor(millisecondsSince(shared.startedAt)) + 1 - began;
    },
  };
}

/** The search's side. Its steps may last a fraction of a microsecond, so the time is read once for each. */
export interface StepClock {
  /** Milliseconds since the search began. */
  now(): number;
  begin(now: number): void;
  end(): void;
}

export function createStepClock({ cell, startedAt }: SharedClock): StepClock {
  const step = new Int32Array(cell);
  const offset = millisecondsSince(startedAt) - performance.now();
  return {
    now: () => performance.now() + offset,
    begin: now => void Atomics.store(step, 0, Math.floor(now) + 1),
    end: () => void Atomics.store(step, 0, 0),
  };
}

function millisecondsSince(moment: bigint): number {
  return Number(process.hrtime.bigint() - moment) / 1e6;
}
