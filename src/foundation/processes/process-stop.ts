import { pause } from '../async/timers.ts';
import { processAlive } from './process-state.ts';
import { type KillFunction, sendSignal, systemKill } from './process-steps.ts';

/** How long a wrapped command's group is given to end after its input closes. */
export const GROUP_STOP_GRACE_MS = 2000;

const LOOK_AGAIN_MS = 500;
const BLOCKING_LOOK_AGAIN_MS = 10;

export interface GentleStopOptions {
  /** How long the processes have between being asked and being killed. */
  graceMs: number;
  kill?: KillFunction | undefined;
  now?: (() => number) | undefined;
  sleep?: ((ms: number) => Promise<unknown>) | undefined;
  /** Whether the process under a pid is still the one meant. */
  isSame?: ((pid: number) => Promise<boolean>) | undefined;
}

/** Asks processes to end, and kills those that still run when the grace is over. */
export async function stopProcessesAsync(pids: readonly number[], options: GentleStopOptions): Promise<void> {
  const { graceMs, kill = systemKill, now = Date.now, sleep = pause, isSame = async () => true } = options;

  for (const pid of pids) if (await isSame(pid)) sendSignal(kill, pid, 'SIGTERM');
  const end = now() + graceMs;
  while (now() < end && (await living()).length > 0) await sleep(LOOK_AGAIN_MS);
  for (const pid of await living()) if (await isSame(pid)) sendSignal(kill, pid, 'SIGKILL');

  async function living(): Promise<number[]> {
    const found: number[] = [];
    for (const pid of pids) if (processAlive(pid, kill) && (await isSame(pid))) found.push(pid);
    return found;
  }
}

/** A child process as `killAfter` needs it. */
export interface EndableProcess {
  once(event: 'exit', listener: () => void): unknown;
  kill(): unknown;
}

/**
 * Asks a process to end once the promise has settled or the wait is over; resolves when it has exited, or when
 * the grace after the ask is over.
 */
export async function killAfter(
  child: EndableProcess,
  settled: Promise<unknown>,
  waitMs: number,
  graceMs: number,
): Promise<void> {
  const exited = new Promise<void>(resolve => child.once('exit', () => resolve()));
  await firstOf(settled, waitMs);
  child.kill();
  await firstOf(exited, graceMs);
}

/** Resolves when the promise settles, either way, or when the time has passed. */
function firstOf(promise: Promise<unknown>, ms: number): Promise<void> {
  return new Promise(resolve => {
    const timer = setTimeout(resolve, ms).unref();
    const done = () => {
      clearTimeout(timer);
      resolve();
    };
    promise.then(done, done);
  });
}

/**
 * Blocks until the processes have stopped or the grace is over; answers those that stopped. Close a command's
 * input with `destroy` before: `end` would wait for the event loop, which stands still here.
 */
export function awaitGroupStopSync(
  pids: Iterable<number>,
  graceMs = GROUP_STOP_GRACE_MS,
  isAlive: (pid: number) => boolean = pid => processAlive(pid),
): Set<number> {
  const cell = new Int32Array(new SharedArrayBuffer(4));
  const end = performance.now() + graceMs;
  const waitedFor = new Set(pids);
  const stopped = new Set<number>();
  for (;;) {
    for (const pid of waitedFor) {
      if (isAlive(pid)) continue;
      waitedFor.delete(pid);
      stopped.add(pid);
    }
    if (waitedFor.size === 0 || performance.now() >= end) return stopped;
    Atomics.wait(cell, 0, 0, BLOCKING_LOOK_AGAIN_MS);
  }
}
