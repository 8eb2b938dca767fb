import { BoundedCallTimeoutError, boundedCallLate } from '../../foundation/async/bounded-call.ts';
import { ordinaryTimers, type TimerHandle, type Timers } from '../../foundation/async/timers.ts';
import type { Cookie } from '../../platform/contract.ts';

export type FlushFailure = 'settle-timeout' | 'retry-exhausted';

export interface CookieChangeFlusherOptions {
  /** Writes the cookie store to the disk. It may be slow, fail or hang. */
  flushStore(): Promise<unknown>;
  /** The wait after a flush that hung, before the changes since then are flushed. */
  debounceMs: number;
  isAuthHost(cookie: Cookie): boolean;
  onFailure(error: unknown, reason: FlushFailure): void;
  retryDelayMs?: number;
  timeoutMs?: number;
  settleTimeoutMs?: number;
  timers?: Timers;
}

/** More passes at quit, for changes that arrive while the store is being written. */
const MAX_QUIT_DRAINS = 2;

/**
 * Writes the cookie store soon after each change of a sign-in cookie, so that a crash does not sign the person
 * out. The store is never asked twice at once: everyone joins the flush in progress, and any number of changes
 * during it bring one more.
 */
export function createCookieChangeFlusher({
  flushStore,
  debounceMs,
  isAuthHost,
  onFailure,
  retryDelayMs = 500,
  timeoutMs = 1_500,
  settleTimeoutMs = 10_000,
  timers = ordinaryTimers,
}: CookieChangeFlusherOptions) {
  let flush: Promise<unknown> | null = null;
  let cycle: Promise<void> | null = null;
  let changesWait = false;
  let timer: TimerHandle | null = null;

  function onChange(cookie: Cookie): void {
    if (!isAuthHost(cookie)) return;
    if (cycle || flush) changesWait = true;
    else startCycle();
  }

  function startCycle(): void {
    cancelTimer();
    changesWait = false;
    cycle = attempt().then(gaveUp => {
      cycle = null;
      if (!changesWait || flush) return;
      if (gaveUp) armTimer();
      else startCycle();
    });
  }

  /** Whether the store was left to itself, still flushing. */
  async function attempt(): Promise<boolean> {
    for (let isRetry = false; ; isRetry = true) {
      try {
        await boundedCallLate(
          joinedFlush,
          {
            firstMs: timeoutMs,
            lateMs: settleTimeoutMs,
            what: 'cookie store flush',
            lateWhat: 'late cookie store flush',
          },
          timers,
        );
        return false;
      } catch (error) {
        const hangs = error instanceof BoundedCallTimeoutError;
        if (hangs || isRetry) {
          report(error, hangs ? 'settle-timeout' : 'retry-exhausted');
          return hangs;
        }
      }
      await pause();
    }
  }

  function joinedFlush(): Promise<unknown> {
    flush ??= new Promise(resolve => resolve(flushStore())).finally(() => {
      flush = null;
      if (!cycle && changesWait) armTimer();
    });
    return flush;
  }

  /** Writes what is unwritten now. Never fails; the caller bounds it. */
  async function flushNow(): Promise<void> {
    for (let pass = 0; ; pass++) {
      if (!(await isFlushed())) {
        // A cycle that saw the same failure makes the retry itself.
        if (cycle) await cycle;
        else {
          await pause();
          if (!(await isFlushed())) {
            changesWait = true;
            if (!cycle && !flush) armTimer();
            return;
          }
        }
      }
      if ((!changesWait && !flush) || pass === MAX_QUIT_DRAINS) return;
      changesWait = false;
    }
  }

  const isFlushed = () =>
    joinedFlush().then(
      () => true,
      () => false,
    );

  function armTimer(): void {
    timer ??= timers.setTimeout(() => {
      timer = null;
      if (changesWait && !cycle && !flush) startCycle();
    }, debounceMs);
  }

  function cancelTimer(): void {
    if (timer !== null) timers.clearTimeout(timer);
    timer = null;
  }

  const pause = () => new Promise<void>(resolve => void timers.setTimeout(resolve, retryDelayMs));

  function report(error: unknown, reason: FlushFailure): void {
    try {
      onFailure(error, reason);
    } catch {
      // The cookies matter more than the word about them.
    }
  }

  return Object.assign(onChange, { flushNow });
}
