import { unrefSchedule } from './timers.ts';

/**
 * Aborts with a "TimeoutError" after `ms`, or when the given signal does. `AbortSignal.any` alone would not do:
 * Node 20 collects an `AbortSignal.timeout` that nothing else refers to, and then it never fires.
 */
export function timeLimit(ms: number, signal?: AbortSignal | null): AbortSignal {
  const limit = new AbortController();
  unrefSchedule.setTimeout(() => limit.abort(new DOMException('The time is up.', 'TimeoutError')), ms);
  return signal ? AbortSignal.any([signal, limit.signal]) : limit.signal;
}
