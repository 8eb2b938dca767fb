/*
 * Checks with a clock under the test's control that a blocked event loop is noted as a breadcrumb,
 * that sleep is not, and that nothing is noted without a report address.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { createStartup } from '../start/startup.ts';
import { watchSleep } from './watch-sleep.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each([
  ['https://key@reports.test/1', [400]],
  [undefined, []],
])('reporting to %s: a blocked process is noted, a sleeping computer is not', (dsn, noted) => {
  const recorded = createRecordedPlatform();
  const env = { LARKPIN_CRASH_REPORT_DSN: dsn };
  const startup = createStartup({ platform: recorded.platform, env, exists: () => false });
  let time = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => time);
  // Moves the measured time by ms but the timers by only 50, so a tick seems to come late. Of the
  // ticks here 249 passes, 400 is noted, and the 60,000 between suspend and resume counts as
  // sleep.
  const tickAfter = (ms: number) => {
    time += ms;
    vi.advanceTimersByTime(50);
  };

  watchSleep(startup);
  const slept = startup.sleepWatch.begin();
  tickAfter(249);
  tickAfter(400);
  expect(slept()).toBe(false);
  recorded.suspend();
  tickAfter(60_000);
  recorded.resume();
  tickAfter(50);

  expect(slept()).toBe(true);
  const crumbs = recorded.reports.filter(({ kind }) => kind === 'breadcrumb').map(({ values }) => values[0]);
  expect(crumbs).toMatchObject(noted.map(blockedMs => ({ data: { blockedMs } })));
});
