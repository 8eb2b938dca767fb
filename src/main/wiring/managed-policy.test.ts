/*
 * Checks how long `waitForFirstPolicy` holds back the window when the organization never answers:
 * not at all, four seconds, or without end. A fake clock makes the waits instant.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppProcess } from '../../platform/contract.ts';
import type { Startup } from '../start/startup.ts';
import { waitForFirstPolicy } from './managed-policy.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

test.each([
  ['a person’s start', { platform: 'linux', argv: [] }, 0],
  ['an installed copy on Windows', { platform: 'win32', argv: [] }, 4_000],
  ['the fleet’s start', { platform: 'win32', argv: ['--hidden', '--kavro-start'] }, Number.POSITIVE_INFINITY],
] as const)(
  '%s opens its window without the organization’s word after so long',
  async (_start, facts, afterMs) => {
    const app = facts as unknown as AppProcess;
    const startup = { platform: { app }, installedCopy: { installed: true } } as Startup;
    // Infinity means that the wait has not ended, which is just what the fleet's row expects.
    let opensAfter = Number.POSITIVE_INFINITY;
    const begun = Date.now();
    void waitForFirstPolicy(startup, { firstRead: () => new Promise(() => {}) }).then(() => {
      opensAfter = Date.now() - begun;
    });
    // The async form also lets promise callbacks run between timers.
    await vi.advanceTimersByTimeAsync(59_000);
    expect(opensAfter).toBe(afterMs);
  },
);
