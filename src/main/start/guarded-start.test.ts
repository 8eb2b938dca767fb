/*
 * Checks that a failing or hanging start ends the app, and that a failed window ends it only when
 * nothing else is open. Fake timers stand in for the minute of waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runActivateGuarded, runStartupGuarded } from './guarded-start.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test('a start that hangs is told after a minute, and ends the app even when neither report nor box works', async () => {
  const hooks = {
    supportAddress: 'help@vell.test',
    exit: vi.fn(),
    // Never settles, so only the bound on the report can move the start on to the box.
    reportError: () => new Promise(() => {}),
    showErrorBox: vi.fn(() => Promise.reject(new Error('no display'))),
  };
  void runStartupGuarded(() => new Promise(() => {}), hooks);
  // 60,000 ms for the start plus 3,000 ms for the report, less one. The second bound begins when
  // the first runs out, so the box is due at 63,000 ms.
  await vi.advanceTimersByTimeAsync(62_999);
  expect(hooks.showErrorBox).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(hooks.showErrorBox).toHaveBeenCalledWith('Dovra — startup failed', expect.stringContaining('60000'));
  expect(hooks.exit).toHaveBeenCalledWith(1);
});

test.each([
  ['another window is open', () => true, 'Dovra could not open a new window.', 0],
  ['nothing is left to see', () => false, 'Dovra could not open a window and has to close.', 1],
  [
    'nobody knows',
    () => {
      // A check that throws counts as an open window, so the app stays.
      throw new Error();
    },
    'Dovra could not open a new window.',
    0,
  ],
])('a window that does not open while %s', async (_when, hasWindow, headline, quits) => {
  const hooks = { supportAddress: '', hasWindow, quit: vi.fn(), showErrorBox: vi.fn() };
  const fail = () => {
    throw new Error('no browser');
  };
  await runActivateGuarded(fail, hooks);
  expect(hooks.showErrorBox.mock.calls[0]?.[1]).toContain(headline);
  expect(hooks.quit).toHaveBeenCalledTimes(quits);
});
