import { isRequestBudgetSpent, retryAfterSecondsOf } from '../http/http-error.ts';
import { MAX_TIMER_MS, type TimerHandle } from './timers.ts';

/** What a caller adds per aborted request when it sums up the bound of a whole exchange. */
export const ABORT_GRACE_MS = 1_000;

export interface BackoffOptions {
  baseMs: number;
  ceilingMs: number;
  floorMs?: number;
  /** Adds up to the same wait again, so that many computers do not come back at the same moment. */
  jitter?: boolean;
}

/** The wait after the failure with this number, counted from 0: doubling from the base up to the ceiling. */
export function retryBackoffMs(failure: number, options: BackoffOptions): number {
  const { baseMs, ceilingMs, floorMs = 0, jitter = false } = options;
  const wait = Math.max(floorMs, Math.min(ceilingMs, baseMs * 2 ** failure));
  return jitter ? wait + Math.random() * wait : wait;
}

export interface RetryOptions {
  signal?: AbortSignal | undefined;
  shouldRetry?: (error: unknown) => boolean;
  attempts?: number;
  baseMs?: number;
  ceilingMs?: number;
  /** The least wait after this error. */
  floorMs?: (error: unknown) => number;
  jitter?: boolean;
}

/**
 * Runs the operation until it succeeds; throws its own last error, or the abort error. A spent request budget of
 * the service is waited out once, for as long as the service asked.
 */
export async function retryOrThrow<T>(operation: () => T | PromiseLike<T>, options: RetryOptions = {}) {
  const { signal, shouldRetry = () => true, attempts = 5, floorMs = () => 0 } = options;
  const { baseMs = 1_000, ceilingMs = 16_000, jitter = false } = options;
  let waitedOutBudget = false;

  for (let attempt = 0; ; attempt++) {
    throwIfAborted(signal);
    try {
      return await operation();
    } catch (error) {
      if (signal?.aborted || isAbortError(error) || attempt + 1 >= attempts || !shouldRetry(error))
        throw error;
      let floor = floorMs(error);
      if (isRequestBudgetSpent(error)) {
        if (waitedOutBudget) throw error;
        waitedOutBudget = true;
        floor = Math.max(floor, (retryAfterSecondsOf(error) ?? 0) * 1_000);
      }
      await abortableDelay(retryBackoffMs(attempt, { baseMs, ceilingMs, floorMs: floor, jitter }), signal);
    }
  }
}

/** Waits, or rejects with the abort error as soon as the signal aborts. */
export function abortableDelay(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(abortReason(signal));
    let timer: TimerHandle | undefined;
    const abort = () => {
      clearTimeout(timer);
      reject(abortReason(signal));
    };
    const waitFor = (left: number) => {
      if (left > 0) {
        // A server may ask for a wait beyond what one timer can hold.
        const step = Math.min(left, MAX_TIMER_MS);
        timer = setTimeout(() => waitFor(left - step), step);
        return;
      }
      signal?.removeEventListener('abort', abort);
      resolve();
    };
    signal?.addEventListener('abort', abort, { once: true });
    waitFor(ms);
  });
}

export function throwIfAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw abortReason(signal);
}

/** The signal's reason when that is an error, else an ordinary abort error. */
export function abortReason(signal?: AbortSignal): Error {
  const reason: unknown = signal?.reason;
  return reason instanceof Error ? reason : Object.assign(new Error('Aborted'), { name: 'AbortError' });
}

function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}
