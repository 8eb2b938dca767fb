import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { withGroupStop } from './group-stop-script.ts';
import { processAlive, processStarts } from './process-state.ts';
import { awaitGroupStopSync, killAfter, stopProcessesAsync } from './process-stop.ts';

const started: ChildProcess[] = [];
// The negative pid addresses the whole group, so background jobs go too even when bash itself has
// ended. `splice(0)` empties the list, so no later test signals an old id.
afterEach(() => {
  for (const child of started.splice(0)) {
    try {
      process.kill(-child.pid!, 'SIGKILL');
    } catch {
      // It has ended.
    }
  }
});

/**
 * `detached` makes bash the leader of a new group whose id is its pid; without it the kill of
 * `-child.pid` would find no such group. Input is a pipe so that a test can close it.
 */
function startBash(script: string) {
  const child = spawn('bash', ['-c', script], { detached: true, stdio: ['pipe', 'pipe', 'inherit'] });
  started.push(child);
  return child;
}

async function firstNumbers(child: ChildProcess, count: number): Promise<number[]> {
  let told = '';
  while (told.trim().split('\n').length < count) told += String((await once(child.stdout!, 'data'))[0]);
  return told.trim().split('\n').map(Number);
}

describe('whether and since when a process runs', () => {
  test.runIf(process.platform === 'linux')('a zombie does not run, though it answers signals', async () => {
    const child = startBash('sleep 0 & echo $!; exec sleep 300');
    const [zombie = 0] = await firstNumbers(child, 1);
    await vi.waitFor(() => expect(processAlive(zombie)).toBe(false));
    expect(() => process.kill(zombie, 0)).not.toThrow();
    const starts = processStarts([zombie, child.pid!, process.pid, -1]);
    expect([...starts!.keys()].sort()).toEqual([child.pid, process.pid].sort());
    // Starts are milliseconds since the epoch, like `performance.timeOrigin`, with five seconds of
    // tolerance.
    expect(Math.abs(starts!.get(process.pid)! - performance.timeOrigin)).toBeLessThan(5000);
  });

  test('a process of another account counts as running, one without a state by its signals alone', () => {
    const refuse = (code: string) => () => {
      throw Object.assign(new Error(code), { code });
    };
    // EPERM proves that the process exists, while ESRCH settles that it is gone even if a state
    // could be read.
    expect(processAlive(7, refuse('EPERM'), () => null)).toBe(true);
    expect(processAlive(7, refuse('ESRCH'), () => 'S')).toBe(false);
    expect(
      [0, -7, 1.5, Number.NaN].some(pid =>
        processAlive(
          pid,
          () => true,
          () => 'S',
        ),
      ),
    ).toBe(false);
  });
});

describe('a gentle stop', () => {
  test('asks, waits, and kills what still runs and is still the process meant', async () => {
    const [polite, stubborn, replaced] = [11, 12, 13];
    const living = new Set([polite, stubborn, replaced]);
    const sent: string[] = [];
    let clock = 0;
    const kill = (pid: number, signal: string | number) => {
      if (!living.has(pid)) throw Object.assign(new Error('ESRCH'), { code: 'ESRCH' });
      if (signal === 0) return;
      sent.push(`${signal} ${pid}`);
      // The polite process ends at SIGTERM, the others only at SIGKILL. Signal 0 only probes and
      // is left out of `sent`.
      if (pid === polite || signal === 'SIGKILL') living.delete(pid);
    };
    await stopProcessesAsync([polite, stubborn, replaced], {
      graceMs: 1200,
      kill,
      now: () => clock,
      sleep: async ms => (clock += ms),
      // From the first sleep on, pid 13 counts as another process, so it was asked to end but must
      // not be killed.
      isSame: async pid => pid !== replaced || clock === 0,
    });
    expect(sent).toEqual(['SIGTERM 11', 'SIGTERM 12', 'SIGTERM 13', 'SIGKILL 12']);
    // Looks come every 500 ms: at 500 and 1000 the grace of 1200 is not over, so a third sleep
    // ends at 1500.
    expect(clock).toBe(1500);
  });

  test('a child is asked to end after the wait, and never waited for beyond the grace', async () => {
    const child = Object.assign(new EventEmitter(), { kill: vi.fn() });
    await killAfter(child, new Promise(() => {}), 20, 20);
    expect(child.kill).toHaveBeenCalledExactlyOnceWith();
    child.kill.mockImplementation(() => child.emit('exit'));
    // A rejected promise counts as settled, and the exit comes during `kill` itself. If either
    // were missed, the hour-long limits would hang the test.
    await killAfter(child, Promise.reject(new Error('no matter')), 3_600_000, 3_600_000);
    expect(child.kill).toHaveBeenCalledTimes(2);
  });
});

describe.skipIf(process.platform === 'win32')('a command wrapped for a stop by closed input', () => {
  test('loses its whole group, jobs included, when the input closes', async () => {
    const child = startBash(withGroupStop('sleep 300 & echo $!; (trap "" TERM; sleep 301) & echo $!; wait'));
    const pids = await firstNumbers(child, 2);
    expect(pids.every(pid => processAlive(pid))).toBe(true);
    child.stdin!.destroy();
    // The blocked event loop cannot collect the ended bash, so its pid still exists here and must
    // count as stopped all the same.
    expect(awaitGroupStopSync([...pids, child.pid!], 5000)).toEqual(new Set([...pids, child.pid!]));
  });

  test.each([
    [true, false],
    [false, true],
  ])(
    'that ends by itself keeps its exit code and leaves no watcher; jobs stopped: %s',
    async (stopJobs, left) => {
      // The job's output goes elsewhere so that it cannot hold the pipe open. Nothing is ever
      // written to the input, so `read` would hang if the script had that pipe as its own input.
      const script = `sleep 300 >/dev/null & echo $!; echo "it's" >/dev/null; read -r line; echo "\${#line}"; exit 7`;
      const child = startBash(withGroupStop(script, stopJobs));
      const exit = once(child, 'close');
      const [job = 0, readLength] = await firstNumbers(child, 2);
      // The output closes only once the watcher, which holds it too, is gone.
      expect(await exit).toEqual([7, null]);
      expect(readLength).toBe(0);
      // A job meant to survive gets a grace of 0, which still takes one look; one meant to end has
      // up to five seconds.
      expect(awaitGroupStopSync([job], left ? 0 : 5000).has(job)).toBe(!left);
    },
  );
});

test('the blocking wait gives up at the end of the grace', () => {
  expect(awaitGroupStopSync([7, 8], 30, pid => pid === 7)).toEqual(new Set([8]));
});
