/*
 * Exercises how groups whose stop was not confirmed are kept, killed again and forgotten. The
 * keeper gets a scripted kill function and scripted member listings under a fake clock, so a stop
 * takes one listing, a retry the next, and start times decide whether the processes found are
 * still the ones meant. Two further tests list a real process group on Linux and check the code a
 * process exits with.
 */
import { spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { COMMANDS_STOPPED_EXIT, type ExitingProcess, installCommandsExit } from './commands-exit.ts';
import {
  createUnconfirmedGroups,
  createUnconfirmedGroupsAsync,
  groupMembers,
  STOP_RETRY_MS,
} from './unconfirmed-groups.ts';

const GROUP = 100;
/**
 * Neither this date nor the start texts carry a zone, so both are read as local time. The cases
 * pin the tolerance between 1000 ms, as 12:00:10 and 12:00:11 must be one process, and less than
 * 1500 ms, as 12:00:32 must count as later than 12:00:30.500.
 */
const NOW = new Date(2026, 4, 10, 12, 0, 30, 500);
const BEFORE = 'Sun May 10 12:00:10 2026';
const BEFORE_AS_TOLD_LATER = 'Sun May 10 12:00:11 2026';
const SAME_SECOND_AS_TOLD_LATER = 'Sun May 10 12:00:31 2026';
const AFTER = 'Sun May 10 12:00:32 2026';

beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => void vi.useRealTimers());

/** `lists` are the members at each look; null stands for a listing that fails. The last one stays. */
function createGroups(lists: Array<Record<number, string> | null>, retryMs?: number) {
  const killTree = vi.fn(() => false);
  const membersOf = () => {
    const members = lists.length > 1 ? lists.shift()! : lists[0]!;
    // An empty record is truthy and becomes an empty map, nobody left, while null passes through
    // as a failed listing.
    return members && new Map(Object.entries(members).map(([pid, start]) => [Number(pid), start]));
  };
  return { killTree, groups: createUnconfirmedGroups({ killTree, membersOf, platform: 'linux', retryMs }) };
}

async function isSettled(promise: Promise<unknown>): Promise<boolean> {
  // A promise already resolved answers in one microtask, before the other branch, which needs
  // several. No timer is involved, since the fake clock would never fire it.
  return Promise.race([promise.then(() => true), Promise.resolve().then(() => Promise.resolve(false))]);
}

describe('an unconfirmed group', () => {
  test.each([
    ['kept while a process seen before is left', [{ 101: BEFORE }, { 101: BEFORE_AS_TOLD_LATER }], 2, false],
    ['forgotten unharmed when its ids name later processes', [{ 101: BEFORE }, { 101: AFTER }], 1, true],
    ['forgotten when nothing is left', [{ 101: BEFORE }, {}], 1, true],
    ['kept as it was while it cannot be listed', [{ 101: BEFORE }, null], 1, false],
    [
      'never listed: killed again when a member may be older than the attempt',
      [null, { 101: SAME_SECOND_AS_TOLD_LATER }],
      2,
      false,
    ],
    ['never listed: forgotten unharmed when all members came later', [null, { 101: AFTER }], 1, true],
    ['never listed: kept until a listing succeeds', [null], 1, false],
  ])('is %s', async (_, lists, kills, forgotten) => {
    const { groups, killTree } = createGroups(lists);
    // The stop itself is the first kill, so an expected count of 2 means that the retry killed
    // again and 1 that it left the group alone.
    expect(groups.stop(GROUP)).toBe(false);
    const gone = groups.gone(GROUP);
    expect(groups.retry()).toBe(forgotten);
    expect(killTree).toHaveBeenCalledTimes(kills);
    expect(await isSettled(gone)).toBe(forgotten);
  });

  test('is not kept when the stop is confirmed, when nobody is left in it, or on Windows', async () => {
    // The kill fails but the listing is empty, so nothing is stored and the retry has nothing to
    // do.
    const { groups, killTree } = createGroups([{}]);
    expect(groups.stop(GROUP)).toBe(false);
    expect(groups.retry()).toBe(true);
    killTree.mockReturnValue(true);
    expect(groups.stop(GROUP)).toBe(true);
    expect(await isSettled(groups.gone(GROUP))).toBe(true);
    const membersOf = vi.fn(() => null);
    const windows = createUnconfirmedGroups({ killTree: () => false, membersOf, platform: 'win32' });
    expect([windows.stop(GROUP), windows.retry(), membersOf.mock.calls.length]).toEqual([false, true, 0]);
  });

  test('is tried again at growing delays until it is gone; a fresh stop starts them anew', async () => {
    const { groups, killTree } = createGroups([{ 101: BEFORE }], STOP_RETRY_MS);
    groups.stop(GROUP);
    const killsWithin = async (seconds: number) => {
      killTree.mockClear();
      await vi.advanceTimersByTimeAsync(seconds * 1000);
      return killTree.mock.calls.length;
    };
    // Retries fall at 1, 3, 7, 15, 31 and 63 seconds. The next delay would be 64 seconds but is
    // capped at 60, so 120 seconds bring two more.
    expect(await killsWithin(1 + 2 + 4 + 8 + 16 + 32)).toBe(6);
    expect(await killsWithin(120)).toBe(2);
    // The count is cleared afterwards, so this stop's own kill is not in it. The delays begin at 1
    // and 2 seconds again, and the next retry, 4 seconds on, is confirmed and leaves no timer.
    groups.stop(GROUP);
    expect(await killsWithin(3)).toBe(2);
    killTree.mockReturnValue(true);
    expect(await killsWithin(4)).toBe(1);
    expect(vi.getTimerCount()).toBe(0);
  });
});

test('asynchronous stops take turns, and a failed one does not hold up the next', async () => {
  const log: string[] = [];
  const groups = createUnconfirmedGroupsAsync({
    killTree: async pid => {
      log.push(`begin ${pid}`);
      await Promise.resolve();
      log.push(`end ${pid}`);
      if (pid === 1) throw new Error('refused');
      return pid === 2;
    },
    membersOf: async () => new Map([[3, BEFORE]]),
    platform: 'linux',
  });
  // All four calls start at once. Without turns the begin and end lines would interleave, because
  // each kill waits in between. The retry finds only group 3 kept, hence its second kill.
  const stops = await Promise.allSettled([groups.stop(1), groups.stop(2), groups.stop(3), groups.retry()]);
  expect(stops.map(stop => (stop.status === 'fulfilled' ? stop.value : 'failed'))).toEqual([
    'failed',
    true,
    false,
    false,
  ]);
  expect(log).toEqual([1, 2, 3, 3].flatMap(pid => [`begin ${pid}`, `end ${pid}`]));
});

test.runIf(process.platform === 'linux')('the members of a group are its live processes', async () => {
  // A real child process and its output need real time to pass.
  vi.useRealTimers();
  // The shell becomes a program that never collects its ended child.
  const child = spawn('bash', ['-c', 'sleep 0 & sleep 300 & echo $!; exec sleep 301'], { detached: true });
  // The shell prints the id of its last background program, the one that sleeps 300 seconds.
  const sleeper = Number(String((await once(child.stdout, 'data'))[0]));
  await vi.waitFor(() =>
    expect([...groupMembers(child.pid!)!.keys()].sort()).toEqual([child.pid, sleeper].sort()),
  );
  const [start] = groupMembers(child.pid!)!.values();
  // A start text that cannot be parsed gives NaN, which fails this comparison too.
  expect(Math.abs(Date.parse(start!) - performance.timeOrigin)).toBeLessThan(600_000);
  // The negative id addresses the whole group, which exists because the child was started detached
  // and so leads its own.
  process.kill(-child.pid!, 'SIGKILL');
  expect(groupMembers(GROUP, () => ({ status: 1, stdout: '' }))).toBeNull();
});

test.each([
  [true, COMMANDS_STOPPED_EXIT],
  [false, 5],
])('an exit, by SIGTERM too, tells whether the commands are gone: %s', (stopped, code) => {
  // Here exit only emits the event, so the exit handlers run while the test process lives on.
  const target = Object.assign(new EventEmitter(), { exitCode: 5, exit: () => target.emit('exit') });
  installCommandsExit(() => stopped, target as ExitingProcess);
  target.emit('SIGTERM');
  expect(target.exitCode).toBe(code);
});
