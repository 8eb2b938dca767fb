import { retryBackoffMs } from '../../foundation/async/retry-with-backoff.ts';
import { ordinaryTimers, type TimerHandle, type Timers } from '../../foundation/async/timers.ts';

export const LOAD_RETRY_DELAYS_MS = [0, 1, 2].map(attempt =>
  retryBackoffMs(attempt, { baseMs: 1_000, ceilingMs: 4_000 }),
);
/** Quiet time after which a failure begins a new outage, with retries of its own. */
export const LOAD_RETRY_INCIDENT_MS = 5 * 60_000;

export interface LoadRetryOptions {
  retry(): void;
  onRetryScheduled?(number: number, delayMs: number): void;
  delaysMs?: readonly number[];
  incidentMs?: number;
  now?(): number;
  timers?: Timers;
}

/** Loads the page again after the network dropped, a few times per outage. */
export function createLoadRetry({
  retry,
  onRetryScheduled,
  delaysMs = LOAD_RETRY_DELAYS_MS,
  incidentMs = LOAD_RETRY_INCIDENT_MS,
  now = Date.now,
  timers = ordinaryTimers,
}: LoadRetryOptions) {
  let pending: TimerHandle | null = null;
  let scheduled = 0;
  let lastFailure: number | null = null;
  /** The load under way was started by a retry: its failure belongs to the same outage. */
  let retrying = false;

  /** True when a retry is on its way. */
  function onTransientFailure(): boolean {
    if (pending !== null) return true;
    const at = now();
    if (!retrying && (lastFailure === null || at - lastFailure >= incidentMs)) scheduled = 0;
    lastFailure = at;
    const delay = delaysMs[scheduled];
    if (delay === undefined) return false;
    scheduled += 1;
    pending = timers.setTimeout(() => {
      pending = null;
      retrying = true;
      retry();
    }, delay);
    onRetryScheduled?.(scheduled, delay);
    return true;
  }

  function onLoadSettled(): void {
    retrying = false;
  }

  function cancel(): void {
    if (pending !== null) timers.clearTimeout(pending);
    pending = null;
  }

  return { onTransientFailure, onLoadSettled, cancel };
}

export type LoadRetry = ReturnType<typeof createLoadRetry>;
