/*
 * Drives the cookie change flusher under fake timers, over a store whose flushes stay open until a
 * test calls end or fail on them. Each call to the store adds an entry to flushes, so the tests
 * steer by index and check how many were asked for. The state is rebuilt before every test, and
 * after every test the highest number of flushes open together must not exceed one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Cookie } from '../../platform/contract.ts';
import { isCookieForHost } from './auth-cookies.ts';
import { createCookieChangeFlusher } from './cookie-flush.ts';

interface Flush {
  end(): void;
  fail(): void;
}

/** The flushes that the store was asked for; each ends when the test says so. */
let flushes: Flush[];
let running: number;
let mostAtOnce: number;
let failures: string[];
let flusher: ReturnType<typeof createCookieChangeFlusher>;

const cookieOf = (domain: string) => ({ name: 'connect_session', domain }) as Cookie;
const change = () => flusher(cookieOf('.corvanta.example'));
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => {
  vi.useFakeTimers();
  flushes = [];
  failures = [];
  running = 0;
  mostAtOnce = 0;
  flusher = createCookieChangeFlusher({
    flushStore: () =>
      new Promise<void>((resolve, reject) => {
        // The executor of a promise runs at once, so a flush is counted and listed as soon as the
        // store is asked, before any await.
        mostAtOnce = Math.max(mostAtOnce, ++running);
        const settle = (how: () => void) => () => {
          running--;
          how();
        };
        flushes.push({ end: settle(resolve), fail: settle(() => reject(new Error('disk full'))) });
      }),
    debounceMs: 2_000,
    isAuthHost: cookie => isCookieForHost(cookie, 'auth.corvanta.example'),
    onFailure: (_, reason) => {
      failures.push(reason);
      // The flusher has to swallow this. If it escaped, the cycle would reject without being
      // cleared, and later changes would only wait.
      throw new Error('a reporter that fails');
    },
  });
});
afterEach(() => {
  expect(mostAtOnce).toBeLessThanOrEqual(1);
  vi.useRealTimers();
});

test.each([
  ['corvanta.example', 1],
  ['AUTH.corvanta.example', 1],
  ['other.example', 0],
  ['login.corvanta.example', 0],
  ['vanta.example', 0],
  ['', 0],
])('a cookie of "%s" is written %i times', (domain, times) => {
  // There is no await before the count, because the first flush has to start within the call
  // itself.
  flusher(cookieOf(domain));
  expect(flushes).toHaveLength(times);
});

test('changes during a flush bring one more, right after it', async () => {
  // The first change starts a flush and the other five only mark that something waits, so six
  // changes make two flushes.
  for (let changes = 0; changes < 6; changes++) change();
  expect(flushes).toHaveLength(1);
  flushes[0]!.end();
  await pass();
  expect(flushes).toHaveLength(2);
  flushes[1]!.end();
  await pass(60_000);
  expect([flushes.length, failures]).toEqual([2, []]);
});

test('a failed flush is tried once more, and only then reported', async () => {
  change();
  flushes[0]!.fail();
  // 500 ms is the default retry delay, as the flusher is created without one.
  await pass(500);
  flushes[1]!.end();
  await pass();
  expect(failures).toEqual([]);

  change();
  flushes[2]!.fail();
  await pass(500);
  flushes[3]!.fail();
  await pass(60_000);
  expect([flushes.length, failures]).toEqual([4, ['retry-exhausted']]);
});

test('a flush that hangs is reported, left alone, and followed by what changed since', async () => {
  change();
  // The default limits add up, 1,500 ms and then 10,000 ms for the late answer, so the report is
  // due at 11,500 ms.
  await pass(11_499);
  expect(failures).toEqual([]);
  await pass(1);
  // The cycle is over but its flush is still open, so this change waits for it, however long that
  // takes.
  change();
  await pass(60_000);
  expect([flushes.length, failures]).toEqual([1, ['settle-timeout']]);
  flushes[0]!.end();
  // The debounce of 2,000 ms runs from the end of the hung flush, not from the change.
  await pass(1_999);
  expect(flushes).toHaveLength(1);
  await pass(1);
  expect(flushes).toHaveLength(2);
});

test('at quit everything that has changed is written, however it comes', async () => {
  change();
  const done = vi.fn();
  void flusher.flushNow().then(done);
  change();
  flushes[0]!.end();
  await pass();
  expect([flushes.length, done.mock.calls.length]).toEqual([2, 0]);
  flushes[1]!.end();
  await pass();
  expect(done).toHaveBeenCalled();
});

test('at quit a store that fails or is never done does not hold it for ever', async () => {
  const failed = vi.fn();
  void flusher.flushNow().then(failed);
  flushes[0]!.fail();
  await pass(500);
  flushes[1]!.fail();
  await pass();
  expect(failed).toHaveBeenCalled();
  // The failed quit left its changes marked as waiting and armed the debounce timer, which now
  // brings the third flush.
  await pass(2_000);
  expect(flushes).toHaveLength(3);
  flushes[2]!.end();
  await pass();

  const busy = vi.fn();
  void flusher.flushNow().then(busy);
  // A change during each pass would keep the loop going, but it stops after the first pass and two
  // more, which are flushes 3, 4 and 5.
  for (let at = 3; at < 6; at++) {
    change();
    flushes[at]!.end();
    await pass();
  }
  expect(busy).toHaveBeenCalled();
});
