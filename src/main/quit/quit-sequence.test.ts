/*
 * Drives the quit sequence on a recorded platform and checks the order in which things happen. Two
 * parts join before each test: one for the terminals that has nothing to stop, and one for the
 * devices whose stop lasts until the test calls devicesEnd. Every step adds a word to `happened`,
 * and `recorded.exits` shows whether the app really ended. Between the steps a test awaits settle,
 * so that pending promises can run. The last test exercises the copy steps alone.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createRecordedPlatform, type RecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { createCopySteps } from './copy-steps.ts';
import { createQuitSequence, QUIT_WORK_MS, type QuitSequence } from './quit-sequence.ts';

let recorded: RecordedPlatform;
let quit: QuitSequence;
let happened: string[];
let devicesEnd: () => void;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  recorded = createRecordedPlatform();
  happened = [];
  quit = createQuitSequence({
    app: recorded.platform.app,
    flushCookies: async () => happened.push('cookies'),
    setQuitting: quitting => happened.push(`quitting ${quitting}`),
  });
  quit.join({ resume: () => happened.push('terminals resumed'), dispose: () => happened.push('torn down') });
  quit.join({
    stop: () =>
      new Promise(resolve => {
        // Each call of stop puts a new resolver here, so work that begins anew needs devicesEnd
        // called again.
        devicesEnd = () => resolve(happened.push('devices'));
      }),
    release: async () => happened.push('tool grant'),
    resume: () => happened.push('devices resumed'),
    dispose() {
      // Parts are disposed of last to first, so this throws before the terminals have their turn;
      // 'torn down' in the lists shows that it held nothing up.
      throw new Error('stuck');
    },
  });
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Lets everything that is ready run. */
const settle = () => new Promise(resolve => setImmediate(resolve));

describe('a quit', () => {
  test('waits for its work, gives the tool grant back after the executors, and then tears down', async () => {
    recorded.platform.app.quit();
    // Comes while the first request is held and starts no second round of work: 'cookies' stands
    // only once in the list below.
    recorded.platform.app.quit();
    await settle();
    expect(recorded.exits).toEqual([]);
    devicesEnd();
    await settle();
    expect(happened).toEqual(['cookies', 'devices', 'tool grant', 'torn down']);
    expect(recorded.exits).toEqual([0]);
  });

  test('goes on when a part fails to stop', async () => {
    // devicesEnd is not called in this test: the rejection alone ends the wait, because
    // Promise.all rejects at the first failure and the hold carries on regardless.
    quit.join({ stop: () => Promise.reject(new Error('stuck')) });
    recorded.platform.app.quit();
    await settle();
    expect(recorded.exits).toEqual([0]);
  });

  test('cancelled: resumes in order, and leaves the resumed executors their tools', async () => {
    expect(quit.cancelPendingQuit()).toBe(false);
    recorded.platform.app.quit();
    expect(quit.cancelPendingQuit()).toBe(true);
    devicesEnd();
    await settle();
    // No 'tool grant' follows 'devices': the count of resumes changed while the parts were
    // stopping, so the release is skipped.
    expect(happened).toEqual(['cookies', 'terminals resumed', 'devices resumed', 'devices']);
    expect(recorded.exits).toEqual([]);
  });

  test('cancelled and asked for again within the same work: stops anew what was resumed, and quits', async () => {
    recorded.platform.app.quit();
    quit.cancelPendingQuit();
    recorded.platform.app.quit();
    devicesEnd();
    await settle();
    // The first round is over, but the cancel has undone it, so a second one now waits for the
    // devices.
    expect(recorded.exits).toEqual([]);
    devicesEnd();
    await settle();
    expect(happened.slice(-4)).toEqual(['cookies', 'devices', 'tool grant', 'torn down']);
    expect(recorded.exits).toEqual([0]);
  });

  test('cancelled: a part that ends only after the wait for it costs nobody their tools', async () => {
    // Only these two are faked, since settle relies on the real setImmediate.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    recorded.platform.app.quit();
    quit.cancelPendingQuit();
    // 20,000 + 30,000 + 1,500 = 51,500 ms: the hold stops waiting here while the devices' stop is
    // still open.
    await vi.advanceTimersByTimeAsync(QUIT_WORK_MS);
    devicesEnd();
    await settle();
    expect(happened).not.toContain('tool grant');
  });

  test('refused by a page: the app goes on with everything it had', async () => {
    const window = recorded.platform.windows.create({ width: 1, height: 1, bridgeScript: '' });
    window.onClose(event => event.preventDefault());
    recorded.platform.app.quit();
    devicesEnd();
    await settle();
    expect(recorded.exits).toEqual([]);
    expect(happened.slice(-3)).toEqual(['quitting false', 'terminals resumed', 'devices resumed']);
  });
});

test('copy steps: a quit waits for running ones, and a new one is busy until the quit is cancelled', async () => {
  const copies = createCopySteps();
  let end = () => {};
  const step = copies.asCopyStep(() => new Promise<void>(resolve => (end = resolve)));
  let finished = false;
  const finish = copies.finish().then(() => (finished = true));
  // finish closes the steps before it first waits, so this one is turned away without being run.
  expect(await copies.asCopyStep(async () => 'moved')).toBe('busy');
  expect(finished).toBe(false);
  end();
  await Promise.all([step, finish]);
  copies.reopen();
  expect(await copies.asCopyStep(async () => 'moved')).toBe('moved');
});
