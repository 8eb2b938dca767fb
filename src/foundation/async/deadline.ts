import { ordinaryTimers, type TimerHandle } from './timers.ts';

/**
 * Gives a call that can stop `ms` to finish. When the time is up its signal aborts with the error of `expired`,
 * and the caller gets the same error at once.
 */
export async function withDeadline<T>(
  send: (signal: AbortSignal) => T | PromiseLike<T>,
  ms: number,
  expired: () => Error,
): Promise<T> {
  if (ms <= 0) throw expired();
  const controller = new AbortController();
  const sent = send(controller.signal);
  let timer: TimerHandle | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = ordinaryTimers.setTimeout(() => {
      const error = expired();
      // Before the abort: a call that fails inside its abort listener must not win the race.
      reject(error);
      controller.abort(error);
    }, ms);
  });
  try {
    return await Promise.race([sent, late]);
  } finally {
    clearTimeout(timer);
  }
}
