import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRetryable } from '../http/http-error.ts';
import { abortableDelay, retryBackoffMs } from './retry-with-backoff.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('waits double from the base to the ceiling', () => {
  const options = { baseMs: 10, ceilingMs: 100 };
  expect([0, 1, 3, 4, 10].map(failure => retryBackoffMs(failure, options))).toEqual([10, 20, 80, 100, 100]);
  expect(retryBackoffMs(0, { baseMs: 1_000, ceilingMs: 16_000, floorMs: 30_000 })).toBe(30_000);
  const jittered = retryBackoffMs(0, { ...options, jitter: true });
  expect(jittered).toBeGreaterThanOrEqual(10);
  expect(jittered).toBeLessThan(20);
});

test('an abort ends the wait with its reason', async () => {
  const controller = new AbortController();
  const wait = expect(abortableDelay(1_000, controller.signal)).rejects.toThrow('signed out');
  await vi.advanceTimersByTimeAsync(500);
  controller.abort(new Error('signed out'));
  await wait;
  await expect(abortableDelay(1_000, controller.signal)).rejects.toThrow('signed out');
  expect(vi.getTimerCount()).toBe(0);
});

test('a wait beyond what one timer holds is waited out whole', async () => {
  const days30 = 30 * 24 * 3_600_000;
  const done = vi.fn();
  void abortableDelay(days30).then(done);
  await vi.advanceTimersByTimeAsync(days30 - 1);
  expect(done).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(done).toHaveBeenCalled();
});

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
