/*
 * Tests when a failed operation is tried again: the length of each wait, what ends the attempts,
 * and which errors are worth another try. The fake clock also drives `Date.now`, so a whole
 * schedule can be compared as a list of start times in ms. Jitter is off by default, which keeps
 * these numbers exact.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { isRetryable } from '../http/http-error.ts';
import { abortableDelay, retryBackoffMs, retryOrThrow } from './retry-with-backoff.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const budgetSpent = {
  status: 429,
  retryAfterSeconds: 30,
  payload: { detail: { error: { details: { reason: 'per_user_hourly_window' } } } },
};

/** Runs an operation that fails with these errors in turn; answers when each attempt started. */
async function attemptsOf(errors: unknown[], options?: Parameters<typeof retryOrThrow>[1]) {
  const begin = Date.now();
  const starts: number[] = [];
  const run = retryOrThrow(() => {
    starts.push(Date.now() - begin);
    // Attempt n takes error n; past the end of the list there is none, and the operation succeeds.
    const error = errors[starts.length - 1];
    if (error) throw error;
    return 'done';
  }, options).catch(error => error);
  // `run` already has its `catch`, so a failure while the timers run becomes the outcome and not
  // an unhandled rejection.
  await vi.runAllTimersAsync();
  return { starts, outcome: await run };
}

test('waits double from the base to the ceiling', () => {
  const options = { baseMs: 10, ceilingMs: 100 };
  // 10 * 2 ** 3 is 80; failure 4 would give 160 and is held at the ceiling of 100.
  expect([0, 1, 3, 4, 10].map(failure => retryBackoffMs(failure, options))).toEqual([10, 20, 80, 100, 100]);
  // The floor is applied after the ceiling, so 30,000 wins over 16,000.
  expect(retryBackoffMs(0, { baseMs: 1_000, ceilingMs: 16_000, floorMs: 30_000 })).toBe(30_000);
  const jittered = retryBackoffMs(0, { ...options, jitter: true });
  expect(jittered).toBeGreaterThanOrEqual(10);
  // Jitter adds a random share of the wait, from 0 up to but not including the whole: 10 becomes
  // at least 10 and less than 20.
  expect(jittered).toBeLessThan(20);
});

describe('retryOrThrow', () => {
  const failure = new Error('refused');

  test('gives up with the last error after its attempts, or at once when a retry is pointless', async () => {
    // Five attempts by default, with waits of 1, 2, 4 and 8 seconds between them; the other four
    // errors are never reached.
    expect(await attemptsOf(Array(9).fill(failure))).toEqual({
      starts: [0, 1_000, 3_000, 7_000, 15_000],
      outcome: failure,
    });
    expect(await attemptsOf([failure], { attempts: 1 })).toEqual({ starts: [0], outcome: failure });
    expect((await attemptsOf([failure], { shouldRetry: () => false })).starts).toEqual([0]);
  });

  test('waits out a spent request budget once', async () => {
    expect(await attemptsOf([budgetSpent])).toEqual({ starts: [0, 30_000], outcome: 'done' });
    // The second spent budget ends the run although three attempts are left.
    expect(await attemptsOf([budgetSpent, budgetSpent])).toEqual({
      starts: [0, 30_000],
      outcome: budgetSpent,
    });
    // Same status and `retryAfterSeconds`, but a payload that does not count as a spent budget:
    // the 30 seconds are ignored and the usual waits of 1 and 2 seconds apply.
    const ordinary = { ...budgetSpent, payload: { error: { details: { reason: 'per_user_hourly' } } } };
    expect((await attemptsOf([ordinary, ordinary])).starts).toEqual([0, 1_000, 3_000]);
  });

  test('an abort ends the wait with its reason', async () => {
    const controller = new AbortController();
    const operation = vi.fn(() => Promise.reject(failure));
    const run = expect(retryOrThrow(operation, { signal: controller.signal })).rejects.toThrow('signed out');
    // Half of the first wait of 1,000 ms, so the abort has to interrupt a running timer.
    await vi.advanceTimersByTimeAsync(500);
    controller.abort(new Error('signed out'));
    await run;
    // Already aborted, so it throws before the operation is tried; the count below stays at one.
    await expect(retryOrThrow(operation, { signal: controller.signal })).rejects.toThrow('signed out');
    expect(operation).toHaveBeenCalledOnce();
    expect(vi.getTimerCount()).toBe(0);
  });
});

test('a wait beyond what one timer holds is waited out whole', async () => {
  // 2,592,000,000 ms, more than the 2,147,483,647 a Node timer holds, so the wait has to be
  // chained from several timers.
  const days30 = 30 * 24 * 3_600_000;
  const done = vi.fn();
  void abortableDelay(days30).then(done);
  await vi.advanceTimersByTimeAsync(days30 - 1);
  expect(done).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(done).toHaveBeenCalled();
});

// Errors without a status are expected to be retried, except when the message says "not found",
// here in capitals. The odd statuses 404.5 and 600 count as retryable, unlike a plain 404.
test.each([
  [{ status: 302 }, true],
  [{ status: 400 }, false],
  [{ status: 404 }, false],
  [{ status: 408 }, true],
  [{ status: 503 }, true],
  [new Error('socket hang up'), true],
  [new Error('Host NOT FOUND'), false],
  [{ status: 404.5, message: 'x' }, true],
  [{ status: 600 }, true],
  [null, true],
])('isRetryable(%o) is %j', (error, expected) => {
  expect(isRetryable(error)).toBe(expected);
});
