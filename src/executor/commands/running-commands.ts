import { type ChildProcess, spawn } from 'node:child_process';
import { sendSignal, systemKill } from '../../foundation/processes/process-steps.ts';
import { killDirect, killTreeSync, unexited } from '../../foundation/processes/process-tree.ts';
import {
  createUnconfirmedGroups,
  groupMembers,
  STOP_RETRY_MS,
} from '../../foundation/processes/unconfirmed-groups.ts';

export interface RunningCommandsDeps {
  platform: NodeJS.Platform;
  /** Tells the main process, which stops what this process leaves behind. */
  onCommand(pid: number, running: boolean): void;
}

export interface CommandStart {
  program: string;
  args: readonly string[];
  cwd: string;
  env: NodeJS.ProcessEnv;
}

/** What this executor runs for the person. Every program counts as running until nothing that it started is left. */
export function createRunningCommands({ platform, onCommand }: RunningCommandsDeps) {
  const running = new Set<ChildProcess>();
  const groups = createUnconfirmedGroups({
    killTree: pid => killTreeSync(pid, platform),
    membersOf: groupMembers,
    platform,
    retryMs: STOP_RETRY_MS,
  });

  /** Null when the system finds no such program or folder; fails when the command line is too long for it. */
  function start({ program, args, cwd, env }: CommandStart): ChildProcess | null {
    const ownGroup = platform !== 'win32';
    const child = spawn(program, args, { cwd, env, stdio: 'pipe', windowsHide: true, detached: ownGroup });
    // A program that did not start has no id; later errors say nothing that its end does not say.
    child.on('error', () => {});
    const { pid } = child;
    if (pid === undefined) return null;

    running.add(child);
    onCommand(pid, true);
    child.once('exit', () => {
      running.delete(child);
      if (ownGroup && groupLives(pid)) groups.stop(pid);
      void groups.gone(pid).then(() => onCommand(pid, false));
    });
    return child;
  }

  /** Stops everything before it returns; true when nothing is left of any of it. */
  function stopAll(): boolean {
    let confirmed = groups.retry();
    for (const child of running) {
      if (unexited(child) && !groups.stop(child.pid!)) confirmed = false;
      killDirect(child);
    }
    running.clear();
    return confirmed;
  }

  return { start, stopAll };
}

export type RunningCommands = ReturnType<typeof createRunningCommands>;

function groupLives(pid: number): boolean {
  return sendSignal(systemKill, -pid, 0) !== 'ESRCH';
}
