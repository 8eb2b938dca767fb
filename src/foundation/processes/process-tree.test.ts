/*
 * Checks that a stop reaches a command's whole tree and is confirmed only when nothing of it can
 * still run. Real bash trees on Linux show the effect. The finer rules run through `killTreeSync`
 * with scripted `ps` listings and a recorded `kill`, so that the exact order of signals can be
 * compared. The Windows part replaces the folder lookup and the start of taskkill, so it runs on
 * any platform.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { describe, expect, test, vi } from 'vitest';
import { processAlive } from './process-state.ts';
import type { BlockingSpawn, KillFunction } from './process-steps.ts';
import { killChildTree, killTreeAsync, killTreeSync } from './process-tree.ts';

const TASKKILL = 'C:\\Windows\\System32\\taskkill.exe';
/**
 * `vi.mock` is lifted above the other statements, so its factory can only use a value that is
 * hoisted as well. The flag is read at each call, which lets a test switch the folder off.
 */
const folder = vi.hoisted(() => ({ known: true }));
vi.mock('../windows/windows-folder.ts', () => ({
  system32Program: (name: string) => (folder.known ? `C:\\Windows\\System32\\${name}` : null),
}));

describe.runIf(process.platform === 'linux')('a real command', () => {
  /** Each process tells its pid, ignores SIGTERM, and one of them leads a session of its own. */
  const STUBBORN = `trap '' TERM
    echo $$
    setsid bash -c 'echo $$; sleep 301 & echo $!; wait' &
    (echo $BASHPID; sleep 302) &
    wait`;

  // Waits for four pids: the shell, the shell in its own session, that one's sleep, and the
  // subshell. `detached` makes the first shell a group leader, which the stop requires; the new
  // session is out of reach of a signal to that group.
  async function startStubborn(): Promise<{ child: ChildProcess; pids: number[] }> {
    const child = spawn('bash', ['-c', STUBBORN], { detached: true, stdio: ['ignore', 'pipe', 'inherit'] });
    let told = '';
    while (told.trim().split('\n').length < 4) told += String((await once(child.stdout!, 'data'))[0]);
    return { child, pids: told.trim().split('\n').map(Number) };
  }

  test.each([
    ['asynchronously', (pid: number) => killTreeAsync(pid)],
    ['while the thread waits', (pid: number) => killTreeSync(pid)],
  ])('that forks, starts a session and ignores SIGTERM is stopped whole %s', async (_, kill) => {
    const { child, pids } = await startStubborn();
    // Listening starts before the kill, since an exit that came first would never be seen by a
    // later `once`.
    const exit = once(child, 'exit');
    expect(pids.filter(pid => processAlive(pid))).toEqual(pids);
    expect(await kill(child.pid!)).toBe(true);
    await exit;
    await vi.waitFor(() => expect(pids.filter(pid => processAlive(pid))).toEqual([]));
    // Nothing is left, which a second stop confirms as well.
    expect(await kill(child.pid!)).toBe(true);
  });

  test('is stopped through its child handle, and one that has ended is left alone', async () => {
    const { child, pids } = await startStubborn();
    const exit = once(child, 'exit');
    await killChildTree(child);
    await exit;
    await vi.waitFor(() => expect(pids.filter(pid => processAlive(pid))).toEqual([]));
    const kill = vi.fn();
    // After the exit the handle carries its exit or signal code, so `killChildTree` returns before
    // it sends anything to an id that may have passed on.
    await killChildTree(child, process.platform, spawn, { kill });
    expect(kill).not.toHaveBeenCalled();
  });
});

describe('what counts as confirmed', () => {
  const COMMAND = 100;
  // The columns are pid, parent and group. Command 100 leads group 100 with member 101, and the
  // last line has no numeric pid and is skipped.
  const LISTING = '  1 0 1\n100 50 100\n101 100 100\nno line 7\n';
  // 200 is a child of 101 in a group of its own, and 201 is its child, so both count as escaped
  // and are found only through their parents.
  const ESCAPED = `${LISTING}200 101 200\n201 200 200\n`;

  /** Answers each listing in turn (null: ps fails), the last one again and again; `refuse` fails signals. */
  function stopWith(listings: Array<string | null>, refuse: Record<string, string> = {}) {
    const sent: string[] = [];
    const run: BlockingSpawn = () => {
      const stdout = listings.length > 1 ? listings.shift()! : listings[0]!;
      return stdout === null ? { status: 1, stdout: '' } : { status: 0, stdout };
    };
    const kill: KillFunction = (pid, signal) => {
      // Recorded before it is refused, so `sent` also shows the signals that failed.
      sent.push(`${signal} ${pid}`);
      const code = refuse[`${signal} ${pid}`];
      if (code) throw Object.assign(new Error(code), { code });
    };
    return { confirmed: killTreeSync(COMMAND, 'linux', { run, kill }), sent };
  }

  test('descendants in other groups are frozen, then killed one by one', () => {
    const { confirmed, sent } = stopWith([ESCAPED]);
    expect(confirmed).toBe(true);
    // The first listing shows 200 and 201, which are frozen; the second shows nobody new, which
    // ends the search. Signal 0 then probes member 101, because a group kill succeeds even if it
    // misses one member.
    expect(sent).toEqual([
      ...['SIGSTOP -100', 'SIGSTOP 200', 'SIGSTOP 201', '0 101'],
      ...['SIGKILL -100', 'SIGKILL 200', 'SIGKILL 201'],
    ]);
  });

  test.each([
    ['a group that is gone already', [''], { 'SIGKILL -100': 'ESRCH' }, true],
    ['a group that may not be signalled', [LISTING], { 'SIGKILL -100': 'EPERM' }, false],
    ['one member of another account', [LISTING], { '0 101': 'EPERM' }, false],
    ['an escaped process of another account', [ESCAPED], { 'SIGKILL 201': 'EPERM' }, false],
    ['a tree that cannot be listed', [null], {}, false],
  ])('%s', (_, listings, refuse, expected) => {
    const { confirmed, sent } = stopWith(listings, refuse);
    expect(confirmed).toBe(expected);
    // The group is killed in every case, even when no listing could be had; only the confirmation
    // is withheld.
    expect(sent).toContain('SIGKILL -100');
  });

  // NaN is caught because the guard asks for `pid > 1`, which is false for it. Negated, 0 would
  // reach the caller's own group and 1 every process the account may signal.
  test.each([0, 1, -7, Number.NaN])('no stop is sent to %d, which is no command’s group', pid => {
    const kill = vi.fn();
    expect(killTreeSync(pid, 'linux', { run: () => ({ status: 0, stdout: LISTING }), kill })).toBe(false);
    expect(kill).not.toHaveBeenCalled();
  });

  test('a tree that keeps escaping is killed as far as it was seen, and not confirmed', () => {
    // Listing n shows n escaped processes, starting at 200, so each round finds exactly one new
    // one.
    const growing = Array.from({ length: 12 }, (_, round) =>
      Array.from({ length: round + 1 }, (_, at) => `${200 + at} 100 ${200 + at}`).join('\n'),
    );
    const { confirmed, sent } = stopWith(growing.map(escaped => `${LISTING}${escaped}\n`));
    expect(confirmed).toBe(false);
    // Eight rounds freeze 200 to 207, and the listing after the last round shows 208 too. That
    // makes nine kills, though 208 was never frozen.
    expect(sent.filter(line => /^SIGKILL 2/.test(line))).toHaveLength(9);
  });

  test('nothing stays frozen when a later listing fails or no longer shows where a process came from', () => {
    const failing = stopWith([ESCAPED, null]);
    // Without a second listing, the kills go by the set of frozen pids.
    expect(failing.confirmed).toBe(false);
    expect(failing.sent).toEqual(expect.arrayContaining(['SIGKILL 200', 'SIGKILL 201']));
    // 200 ended between the listing and its signal, so 201 belongs to process 1 now, and has a child.
    const orphaned = stopWith([ESCAPED, `${LISTING}201 1 200\n202 201 202\n`]);
    expect(orphaned.confirmed).toBe(true);
    expect(orphaned.sent).toEqual(expect.arrayContaining(['SIGKILL 201', 'SIGSTOP 202', 'SIGKILL 202']));
  });
});

describe('on Windows', () => {
  test.each([
    [0, undefined, true],
    [128, undefined, true],
    [1, undefined, false],
    [null, new Error('ETIMEDOUT'), false],
  ])('taskkill ending with %s (%s) counts as confirmed: %s', (status, error, confirmed) => {
    const run = vi.fn<BlockingSpawn>(() => ({ status, stdout: null, error }));
    const kill = vi.fn();
    expect(killTreeSync(7, 'win32', { run, kill })).toBe(confirmed);
    expect(run.mock.calls[0]?.slice(0, 2)).toEqual([TASKKILL, ['/pid', '7', '/T', '/F']]);
    // Without confirmation the process itself is killed as a fallback, by its plain pid and not as
    // a group.
    expect(kill.mock.calls).toEqual(confirmed ? [] : [[7, 'SIGKILL']]);
  });

  test.each([
    ['starts and ends well', 0, 0],
    ['ends with a failure', 1, 1],
    ['cannot be started', new Error('EACCES'), 1],
  ])('a child is killed directly only where taskkill does not do it: it %s', async (_, end, direct) => {
    // Both codes must be null, or the child would count as ended and be left alone.
    const child = { pid: 7, exitCode: null, signalCode: null, kill: vi.fn(() => true) };
    const spawnTaskkill = vi.fn(() => {
      const taskkill = new EventEmitter() as ChildProcess;
      // The event has to come later than the return, because the listeners are attached only once
      // the spawn function has handed back its emitter.
      setImmediate(() => taskkill.emit(typeof end === 'number' ? 'exit' : 'error', end));
      return taskkill;
    });
    await killChildTree(child, 'win32', spawnTaskkill);
    expect(spawnTaskkill).toHaveBeenCalledWith(TASKKILL, ['/pid', '7', '/T', '/F'], expect.anything());
    expect(child.kill).toHaveBeenCalledTimes(direct);
  });

  test('without a Windows folder only the process itself is killed, unconfirmed', () => {
    folder.known = false;
    const [run, kill] = [vi.fn(), vi.fn()];
    // With no path to taskkill nothing is run, and a kill of one process says nothing about its
    // children, hence false.
    expect(killTreeSync(7, 'win32', { run, kill })).toBe(false);
    expect([run.mock.calls, kill.mock.calls]).toEqual([[], [[7, 'SIGKILL']]]);
    folder.known = true;
  });
});
