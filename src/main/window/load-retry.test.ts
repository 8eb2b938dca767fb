/*
 * Runs the retry schedule on fake time that starts at zero, so the moments of the recorded loads
 * can be compared exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLoadRetry, type LoadRetry } from './load-retry.ts';

const MINUTE = 60_000;
let loads: number[];
let loadRetry: LoadRetry;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  loads = [];
  loadRetry = createLoadRetry({ retry: () => void loads.push(Date.now()) });
});
afterEach(() => {
  vi.useRealTimers();
});

/** The load under way fails, which is told twice, and what comes of it runs. */
function fail(): boolean {
  const retries = loadRetry.onTransientFailure();
  loadRetry.onLoadSettled();
  // The second report finds the retry pending, or no delay left, and must not use up another
  // attempt.
  expect(loadRetry.onTransientFailure()).toBe(retries);
  vi.runOnlyPendingTimers();
  return retries;
}

test('an outage is tried three times; only after five quiet minutes does another one begin', () => {
  expect([fail(), fail(), fail(), fail()]).toEqual([true, true, true, false]);
  // Waits of 1, 2 and 4 seconds add up: 1,000, then 3,000, then 7,000.
  expect(loads).toEqual([1_000, 3_000, 7_000]);
  vi.advanceTimersByTime(4 * MINUTE);
  expect(fail()).toBe(false);
  // The refused failure also restarted the quiet time, so the full five minutes are needed from
  // there.
  vi.advanceTimersByTime(5 * MINUTE);
  expect(fail()).toBe(true);
});

test('a slow load of a retry belongs to its outage, however long it took', () => {
  for (let times = 0; times < 3; times++) fail();
  vi.advanceTimersByTime(6 * MINUTE);
  expect(loadRetry.onTransientFailure()).toBe(false);
});

test('a retry that the person overtook does not come', () => {
  loadRetry.onTransientFailure();
  loadRetry.cancel();
  vi.runOnlyPendingTimers();
  expect(loads).toEqual([]);
});
