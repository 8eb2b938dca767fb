/*
 * Tests the helpers that stop waiting for a call: at a deadline, after one or two bounds, or on an
 * abort. Fake timers are on throughout, so time passes only when a test advances it. Where a timer
 * causes the rejection, the expectation is attached before the clock moves and awaited afterwards;
 * otherwise the promise would reject with nobody listening.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { BoundedCallTimeoutError, boundedCall, boundedCallLate } from './bounded-call.ts';
import { withDeadline } from './deadline.ts';
import { untilAborted } from './until-aborted.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `setTimeout` is looked up at each call, so this uses the fake one although it is defined before
 * `beforeEach` runs.
 */
const later = <T>(ms: number, value: T) => new Promise<T>(resolve => setTimeout(() => resolve(value), ms));
const never = () => new Promise<never>(() => {});

describe('withDeadline', () => {
  test('aborts the call with the error that the caller gets, even when the call fails in its own way', async () => {
    const expired = new Error('too late');
    let reason: unknown;
    const sent = withDeadline(
      signal =>
        new Promise((_, reject) => {
          signal.addEventListener('abort', () => {
            reason = signal.reason;
            // Fails inside the abort listener, with another error. The caller still gets
            // `expired`, because `withDeadline` rejects its own promise before it aborts; the
            // other order would let this error win the race.
            reject(new Error('connection closed'));
          });
        }),
      100,
      () => expired,
    );
    const outcome = expect(sent).rejects.toBe(expired);
    await vi.advanceTimersByTimeAsync(100);
    await outcome;
    expect(reason).toBe(expired);
  });

  test('leaves nothing behind when the call ends in time, and calls nothing when there is no time', async () => {
    let signal: AbortSignal | undefined;
    const send = (given: AbortSignal) => {
      signal = given;
      return 'done';
    };
    expect(await withDeadline(send, 100, () => new Error())).toBe('done');
    expect(vi.getTimerCount()).toBe(0);
    expect(signal?.aborted).toBe(false);
    // With 0 ms the error is thrown before the call is made, so no request goes out that nobody
    // waits for.
    const unsent = vi.fn();
    await expect(withDeadline(unsent, 0, () => new Error('no time'))).rejects.toThrow('no time');
    expect(unsent).not.toHaveBeenCalled();
  });

  test('a limit beyond what a timer holds does not end at once', async () => {
    // Node turns a delay above 2,147,483,647 ms into 1 ms, so handing this limit straight to a
    // timer would expire long before the call ends at 1,000 ms.
    const sent = withDeadline(
      () => later(1_000, 'done'),
      Number.MAX_SAFE_INTEGER,
      () => new Error('expired'),
    );
    await vi.advanceTimersByTimeAsync(1_000);
    expect(await sent).toBe('done');
  });
});

describe('boundedCall', () => {
  test('stops waiting, and drops what the call does later', async () => {
    const late = vi.fn(async () => {
      await later(200, null);
      throw new Error('nobody listens');
    });
    const outcome = expect(boundedCall(late, 100, 'cookie flush')).rejects.toThrow(
      new BoundedCallTimeoutError('cookie flush', 100),
    );
    // Goes past the bound at 100 ms and also past the call's own failure at 200 ms, which must not
    // surface as an unhandled rejection.
    await vi.advanceTimersByTimeAsync(300);
    await outcome;
    // A call that throws synchronously must come out as a rejection too, and its timer must be
    // cleared.
    await expect(
      boundedCall(
        () => {
          throw new Error('at once');
        },
        100,
        'x',
      ),
    ).rejects.toThrow('at once');
    expect(vi.getTimerCount()).toBe(0);
  });

  test('a late bound goes on waiting for the same call', async () => {
    const options = { firstMs: 500, lateMs: 2_000, what: 'call', lateWhat: 'slow call' };
    const call = vi.fn(() => later(1_000, 'result'));
    const onSlow = vi.fn();
    const result = boundedCallLate(call, { ...options, onSlow });
    // The first bound ends here. The call finishes at 1,000 ms, well inside the second bound,
    // which would run until 2,500 ms.
    await vi.advanceTimersByTimeAsync(500);
    expect(onSlow).toHaveBeenCalledOnce();
    await vi.advanceTimersByTimeAsync(500);
    expect(await result).toBe('result');
    // Once only: the second bound waits for the promise already issued and does not repeat the
    // call.
    expect(call).toHaveBeenCalledOnce();

    // Fails at 500 + 2,000 = 2,500 ms, and its message names the second bound alone. With `lateMs`
    // 0 the first error is passed on at 500 ms.
    const slow = expect(boundedCallLate(never, options)).rejects.toThrow('slow call timed out after 2000 ms');
    const short = expect(boundedCallLate(never, { ...options, lateMs: 0 })).rejects.toThrow(
      'call timed out after 500 ms',
    );
    await vi.advanceTimersByTimeAsync(2_500);
    await Promise.all([slow, short]);
  });
});

test('untilAborted hands a value that comes after the abort to its release', async () => {
  const controller = new AbortController();
  const release = vi.fn();
  const opened = untilAborted(later(100, 'handle'), controller.signal, release);
  // The abort comes before the value, so the caller is gone when the handle arrives at 100 ms;
  // only `release` can still take care of it.
  controller.abort(new Error('stopped'));
  await expect(opened).rejects.toThrow('stopped');
  expect(release).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(100);
  expect(release).toHaveBeenCalledExactlyOnceWith('handle');
  await expect(untilAborted(never(), AbortSignal.abort())).rejects.toThrow();
});
