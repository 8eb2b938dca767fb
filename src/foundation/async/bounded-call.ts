import { ordinaryTimers, type TimerHandle, type Timers } from './timers.ts';

export class BoundedCallTimeoutError extends Error {
  override readonly name = 'BoundedCallTimeoutError';

  constructor(what: string, timeoutMs: number) {
    super(`${what} timed out after ${timeoutMs} ms`);
  }
}

/** Stops waiting after `timeoutMs` for a call that cannot be stopped: it runs on, and its late end is dropped. */
export function boundedCall<T>(
  call: () => T | PromiseLike<T>,
  timeoutMs: number,
  what: string,
  timers: Timers = ordinaryTimers,
): Promise<T> {
  return bounded(issue(call), timeoutMs, what, timers);
}

export interface LateBoundOptions {
  firstMs: number;
  /** Counts from the end of the first bound; 0 or less means no second bound. */
  lateMs: number;
  what: string;
  lateWhat: string;
  /** The first bound has passed: the moment to say that the call is slow. */
  onSlow?: () => void;
}

/** A bounded call that is given a second, longer bound before it is given up. */
export async function boundedCallLate<T>(
  call: () => T | PromiseLike<T>,
  { firstMs, lateMs, what, lateWhat, onSlow }: LateBoundOptions,
  timers: Timers = ordinaryTimers,
): Promise<T> {
  const issued = issue(call);
  try {
    return await bounded(issued, firstMs, what, timers);
  } catch (error) {
    if (!(error instanceof BoundedCallTimeoutError) || lateMs <= 0) throw error;
  }
  onSlow?.();
  return bounded(issued, lateMs, lateWhat, timers);
}

function issue<T>(call: () => T | PromiseLike<T>): Promise<T> {
  const issued = new Promise<T>(resolve => resolve(call()));
  issued.catch(() => {});
  return issued;
}

async function bounded<T>(issued: Promise<T>, ms: number, what: string, timers: Timers): Promise<T> {
  let timer: TimerHandle | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = timers.setTimeout(() => reject(new BoundedCallTimeoutError(what, ms)), ms);
  });
  try {
    return await Promise.race([issued, late]);
  } finally {
    if (timer !== undefined) timers.clearTimeout(timer);
  }
}
