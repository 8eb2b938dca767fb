/*
 * Drives the policy watch on fake timers, with reads that stay open until a test resolves or
 * rejects them. That makes the order of reads, failures, retries and clock ticks exact, down to
 * the millisecond. The last tests cover the helpers that read a policy, compare networks and
 * record Bypass, and need no watch.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { DevicePolicy } from './device-policy.ts';
import { heldBypassRecord } from './held-bypass-record.ts';
import { bypassRecorded, HELD_POLICY, managedNetworkKey, policyOrHeld } from './policy-views.ts';
import { createPolicyWatch, POLICY_REFRESH_MS, POLICY_RETRY_MS } from './policy-watch.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A watch whose reads wait until the test answers them. */
function watched() {
  // One entry for each read started, so its length counts the reads, and an index picks which of
  // several open ones ends first.
  const reads: { resolve(policy: DevicePolicy): void; reject(error: Error): void }[] = [];
  const told: DevicePolicy[] = [];
  const lines: string[] = [];
  const watch = createPolicyWatch({
    read: () => new Promise<DevicePolicy>((resolve, reject) => reads.push({ resolve, reject })),
    onChange: policy => void told.push(policy),
    log: line => void lines.push(line),
  });
  // Advancing by zero runs the pending promise callbacks and zero-delay timers without bringing
  // the retry or the clock any nearer.
  const settled = () => vi.advanceTimersByTimeAsync(0);
  return {
    watch,
    told,
    lines,
    reads,
    settled,
    async answer(policy: DevicePolicy, index = reads.length - 1) {
      reads[index]!.resolve(policy);
      await settled();
    },
    async fail() {
      reads.at(-1)!.reject(new Error('no registry'));
      await settled();
    },
  };
}

describe('the policy watch', () => {
  test('holds everything until a read answers, and again when one fails', async () => {
    const { watch, told, lines, reads, answer, fail } = watched();
    const order: string[] = [];
    void watch.firstRead().then(() => order.push('first read over'));
    watch.onceRead('restore', () => order.push('replaced'));
    // Takes the place of the step above, which has the same key and therefore never runs.
    watch.onceRead('restore', () => order.push('restored'));
    void watch.start();
    expect(watch.current()).toBe(HELD_POLICY);

    await fail();
    expect(told).toEqual([HELD_POLICY]);
    expect(lines).toEqual(['managed settings could not be read, so they are held: no registry']);
    // A failed read also ends the wait for the first read, but the waiting step needs a real
    // answer and stays queued.
    expect(order).toEqual(['first read over']);

    await vi.advanceTimersByTimeAsync(POLICY_RETRY_MS);
    await answer({ bypass: 'off' });
    expect(watch.current()).toEqual({ bypass: 'off' });
    expect(order).toEqual(['first read over', 'restored']);

    // The clock has run since `start`, through the 15 seconds of the retry, so its first tick
    // falls within this stretch and starts the third read.
    await vi.advanceTimersByTimeAsync(POLICY_REFRESH_MS);
    await fail();
    expect(watch.current()).toBe(HELD_POLICY);
    expect(told).toEqual([HELD_POLICY, { bypass: 'off' }, HELD_POLICY]);
    expect(reads).toHaveLength(3);
  });

  test('tells of a policy only when it changed; the held one equals no read one', async () => {
    const { watch, told, answer, fail } = watched();
    for (const policy of [{}, {}, { localMcp: 'off' } as const]) {
      void watch.refresh();
      await answer(policy);
    }
    expect(told).toEqual([{}, { localMcp: 'off' }]);
    void watch.refresh();
    await fail();
    void watch.refresh();
    // A copy with the same fields is not the held record itself, so it counts as an answer and is
    // told as the fourth change.
    await answer({ ...HELD_POLICY });
    expect(told).toHaveLength(4);
  });

  test('an older read that ends late changes nothing', async () => {
    const { watch, told, answer } = watched();
    void watch.refresh();
    void watch.refresh();
    await answer({ commands: 'off' }, 1);
    // The second read took the current ticket, so the first one's result is dropped when it
    // arrives.
    await answer({}, 0);
    expect(watch.current()).toEqual({ commands: 'off' });
    expect(told).toHaveLength(1);
  });

  test('keeps one retry waiting while the policy stays held', async () => {
    const { watch, reads, fail } = watched();
    void watch.refresh();
    await fail();
    void watch.refresh();
    await fail();
    await vi.advanceTimersByTimeAsync(POLICY_RETRY_MS * 3);
    // Two reads asked for and one retry. The second failure finds a retry already pending and adds
    // none, and the retry's own read stays open, so no further one is set.
    expect(reads).toHaveLength(3);
  });

  test('reads on the clock that was set last', async () => {
    const { watch, reads, answer } = watched();
    // Before `start` this only sets the period; no timer exists yet to replace.
    watch.every(1_000);
    void watch.start();
    await answer({});
    await vi.advanceTimersByTimeAsync(2_000);
    expect(reads).toHaveLength(3);
    // Replaces the running timer, so the next read comes a full 5 seconds from now. Had the old
    // one kept going, four more reads would have started by 4,999 ms.
    watch.every(5_000);
    await vi.advanceTimersByTimeAsync(4_999);
    expect(reads).toHaveLength(3);
    await vi.advanceTimersByTimeAsync(1);
    expect(reads).toHaveLength(4);
  });

  test('a step asked while the policy stands runs after the current turn; a failing one stops no other', async () => {
    const { watch, lines, answer, settled } = watched();
    void watch.refresh();
    await answer({});
    const ran: string[] = [];
    watch.onceRead('a', () => {
      throw new Error('gone');
    });
    watch.onceRead('b', () => ran.push('b'));
    // The policy is already read, but steps are put on a zero-delay timer, so the caller's turn
    // ends before they run.
    expect(ran).toEqual([]);
    await settled();
    expect(ran).toEqual(['b']);
    expect(lines).toEqual(['a step waiting for the managed settings failed: gone']);
  });
});

test('a getter that fails leaves the policy held, a missing one nothing managed', () => {
  expect(
    policyOrHeld(() => {
      throw new Error('gone');
    }),
  ).toBe(HELD_POLICY);
  expect(policyOrHeld(undefined)).toEqual({});
});

test('networks are the same whatever the order, letters and repeats of their hosts', () => {
  const denied = ['x'];
  // Hosts are lowercased, stripped of repeats and sorted, so both sides come down to `a.example`
  // and `b.example`.
  expect(managedNetworkKey({ allowed: ['B.example', 'a.example', 'b.example'], denied })).toBe(
    managedNetworkKey({ allowed: ['a.example', 'b.example'], denied }),
  );
  // The same host allowed is not the same as denied: the two lists keep their places in the key.
  expect(managedNetworkKey({ allowed: ['x'], denied: [] })).not.toBe(
    managedNetworkKey({ allowed: [], denied }),
  );
});

test('Bypass turned off stays off for the run, even when no file takes it', () => {
  let on = true;
  let writable = false;
  const record = heldBypassRecord({
    bypass: () => on,
    bypassLeft: () => false,
    setBypass(_, wanted) {
      if (!writable) throw new Error('read-only');
      on = wanted;
      return true;
    },
  });
  expect(record.set('1:2:3', false)).toBe(false);
  // Nothing was stored, so `on` is still true and another principal still reads it; only the one
  // turned off is held off.
  expect([record.on('1:2:3'), record.on('4:5:6')]).toEqual([false, true]);
  // Turning it back on has to be stored to take effect, so it stays off until a write succeeds.
  expect(record.set('1:2:3', true)).toBe(false);
  expect(record.on('1:2:3')).toBe(false);
  writable = true;
  expect(record.set('1:2:3', true)).toBe(true);
  expect(bypassRecorded({}, record, '1:2:3')).toBe(true);
  // The organization's `off` decides before the record is asked.
  expect(bypassRecorded({ bypass: 'off' }, record, '1:2:3')).toBe(false);
});
