/*
 * Tests the helpers that decide whether overlapping work waits, joins or is turned away: a queue
 * per key, a shared call in flight, and a claim that succeeds once. Real timers are used, and the
 * order is read from a log or from a counter of calls.
 */
import { describe, expect, test, vi } from 'vitest';
import { claimOnce } from './claim-once.ts';
import { oneAtATime } from './one-at-a-time.ts';
import { createKeyedSingleFlight } from './single-flight.ts';

/**
 * `setImmediate` comes after the pending promise callbacks, so all jobs that are free to start
 * have started by then.
 */
const turn = () => new Promise<void>(resolve => setImmediate(resolve));

test('jobs of one key run in order, also after a failure; other keys do not wait', async () => {
  const run = oneAtATime();
  const log: string[] = [];
  const job =
    (name: string, fails = false) =>
    async () => {
      log.push(`${name} starts`);
      await turn();
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };
  const first = run('a', job('a1', true));
  const second = run('a', job('a2'));
  const other = run('b', job('b1'));
  // Even the first job of a key starts from a promise callback, never inside `run` itself.
  expect(log).toEqual([]);
  await expect(first).rejects.toThrow('a1');
  expect(await Promise.all([second, other])).toEqual(['a2', 'b1']);
  expect(log.filter(line => line.startsWith('a'))).toEqual(['a1 starts', 'a1 ends', 'a2 starts', 'a2 ends']);
  // Proves the overlap: b1 starts while a1 is still waiting for its turn.
  expect(log.indexOf('b1 starts')).toBeLessThan(log.indexOf('a1 ends'));
});

describe('single flight', () => {
  test('callers share the call in flight, and the next one starts afresh', async () => {
    const join = createKeyedSingleFlight<number>();
    let calls = 0;
    const start = vi.fn(async () => {
      await turn();
      return ++calls;
    });
    const joined = [join('k', start), join('k', start), join('k', start)];
    expect(join.has('k')).toBe(true);
    // Whoever hears the result may ask again at once, and must not get the old one.
    const again = joined[0]!.then(() => join('k', start));
    // Three times 1 shows that `start` ran once for all of them; the 2 below comes from a fresh
    // call.
    expect(await Promise.all(joined)).toEqual([1, 1, 1]);
    expect(await again).toBe(2);
    expect(join.has('k')).toBe(false);
  });

  test('a start that throws at once is not remembered', async () => {
    const join = createKeyedSingleFlight<number>();
    const failed = join('k', () => {
      throw new Error('no');
    });
    // Checked before anything is awaited: the key must be free as soon as `join` returns.
    expect(join.has('k')).toBe(false);
    await expect(failed).rejects.toThrow('no');
  });
});

test('a key is claimed once in its scope', () => {
  // Claims stay in a module-level map without a reset, so other tests in this process need other
  // scopes or keys.
  expect([claimOnce('s', 'k'), claimOnce('s', 'k'), claimOnce('t', 'k')]).toEqual([true, false, true]);
});
