import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { system32Program } from '../windows/windows-folder.ts';
import {
  type AsyncTools,
  driveAsync,
  driveSync,
  type ProcessSteps,
  run,
  type SignalReply,
  type SyncTools,
  signal,
} from './process-steps.ts';

/** The exit status of taskkill for a process that is no longer there. */
export const TASKKILL_NOT_FOUND = 128;

/** How often one stop looks for descendants that are still leaving the group. */
export const FREEZE_ROUNDS = 8;

const LISTING_TIMEOUT_MS = 5000;

/**
 * Stops a command and everything it started. True only when nothing of it can still run. On macOS and Linux the
 * command must lead its own process group.
 */
export function* killTreeSteps(pid: number, platform: NodeJS.Platform): ProcessSteps<boolean> {
  return platform === 'win32' ? yield* taskkillTree(pid) : yield* killGroupAndEscaped(pid);
}

export function killTreeSync(pid: number, platform = process.platform, tools?: SyncTools): boolean {
  return driveSync(killTreeSteps(pid, platform), tools);
}

export function killTreeAsync(
  pid: number,
  platform = process.platform,
  tools?: AsyncTools,
): Promise<boolean> {
  return driveAsync(killTreeSteps(pid, platform), tools);
}

function* taskkillTree(pid: number): ProcessSteps<boolean> {
  const taskkill = system32Program('taskkill.exe');
  if (taskkill !== null) {
    const options = { windowsHide: true, stdio: 'ignore', timeout: LISTING_TIMEOUT_MS } as const;
    const { status, error } = yield* run(taskkill, taskkillArgs(pid), options);
    if (!error && (status === 0 || status === TASKKILL_NOT_FOUND)) return true;
  }
  yield* signal(pid, 'SIGKILL');
  return false;
}

function* killGroupAndEscaped(pid: number): ProcessSteps<boolean> {
  // As groups, 0 is this process's own and 1 stands for every process of this account.
  if (!(pid > 1)) return false;
  // Frozen processes start nothing new while the tree is read.
  yield* signal(-pid, 'SIGSTOP');
  const frozen = new Set<number>();
  let tree = yield* treeOfSteps(pid);
  let whole = false;
  for (let round = 0; tree !== null && round < FREEZE_ROUNDS; round++) {
    const moving = tree.escaped.filter(escaped => !frozen.has(escaped));
    if (moving.length === 0) {
      whole = true;
      break;
    }
    for (const escaped of moving) {
      yield* signal(escaped, 'SIGSTOP');
      frozen.add(escaped);
    }
    tree = yield* treeOfSteps(pid, frozen);
  }

  const reachable = tree !== null && (yield* allReachable(tree.members));
  let gone = isGone(yield* signal(-pid, 'SIGKILL'));
  // Without a last listing, what was frozen must still not hang for the rest of the session.
  for (const escaped of tree?.escaped ?? frozen) {
    if (!isGone(yield* signal(escaped, 'SIGKILL'))) gone = false;
  }
  return gone && whole && reachable;
}

/** A group kill counts as delivered when it reached any member; one of another account would live on. */
function* allReachable(members: number[]): ProcessSteps<boolean> {
  for (const member of members) {
    if ((yield* signal(member, 0)) === 'EPERM') return false;
  }
  return true;
}

function isGone(reply: SignalReply): boolean {
  return reply === null || reply === 'ESRCH';
}

export interface TreeListing {
  /** In the command's process group, without the command itself. */
  members: number[];
  /** Descendants in any other group, in the order found. */
  escaped: number[];
}

/**
 * Lists the tree under a command, or null. `known` are processes that belong to it whatever the listing says:
 * their parents may have ended since they were found.
 */
export function* treeOfSteps(pid: number, known: Iterable<number> = []): ProcessSteps<TreeListing | null> {
  const { status, stdout, error } = yield* run('ps', ['-A', '-o', 'pid=,ppid=,pgid='], {
    timeout: LISTING_TIMEOUT_MS,
    encoding: 'utf8',
  });
  if (error || status !== 0) return null;

  const groups = new Map<number, number>();
  const children = new Map<number, number[]>();
  for (const line of stdout.split('\n')) {
    const [process = Number.NaN, parent = Number.NaN, group = Number.NaN] = line
      .trim()
      .split(/\s+/)
      .map(Number);
    if (line.trim() === '' || !Number.isInteger(process) || !Number.isInteger(parent)) continue;
    const siblings = children.get(parent);
    if (siblings) siblings.push(process);
    else children.set(parent, [process]);
    if (Number.isInteger(group)) groups.set(process, group);
  }

  const found = new Set<number>();
  for (const [process, group] of groups) if (group === pid && process !== pid) found.add(process);
  for (const process of known) if (groups.has(process)) found.add(process);
  // A command that left its own group is not the one meant: its id has passed to another process.
  const queue = groups.get(pid) === pid ? [pid, ...found] : [...found];
  for (const process of queue) {
    for (const child of children.get(process) ?? []) {
      if (child === pid || found.has(child)) continue;
      found.add(child);
      queue.push(child);
    }
  }
  const all = [...found];
  return {
    members: all.filter(process => groups.get(process) === pid),
    escaped: all.filter(process => groups.get(process) !== pid),
  };
}

/** What a stop needs to know of a child process. */
export type ChildHandle = Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode' | 'kill'>;

export type SpawnFunction = (command: string, args: string[], options: SpawnOptions) => ChildProcess;

/** Stops a spawned child and everything under it; resolves when that is over, never rejects. */
export async function killChildTree(
  child: ChildHandle,
  platform = process.platform,
  spawnProgram: SpawnFunction = spawn,
  tools?: AsyncTools,
): Promise<void> {
  if (child.pid === undefined || !unexited(child)) return;
  if (platform === 'win32') {
    if (!(await taskkillEnds(child.pid, spawnProgram))) killDirect(child);
    return;
  }
  await killTreeAsync(child.pid, platform, tools).catch(() => false);
  killDirect(child);
}

function taskkillEnds(pid: number, spawnProgram: SpawnFunction): Promise<boolean> {
  return new Promise(resolve => {
    const taskkill = system32Program('taskkill.exe');
    if (taskkill === null) return resolve(false);
    try {
      const killer = spawnProgram(taskkill, taskkillArgs(pid), { windowsHide: true, stdio: 'ignore' });
      killer.once('error', () => resolve(false));
      killer.once('exit', code => resolve(code === 0));
    } catch {
      resolve(false);
    }
  });
}

function taskkillArgs(pid: number): string[] {
  return ['/pid', String(pid), '/T', '/F'];
}

export function neverStarted(child: ChildHandle): boolean {
  return child.pid === undefined;
}

export function unexited(child: ChildHandle): boolean {
  return child.pid !== undefined && child.exitCode === null && child.signalCode === null;
}

export function killDirect(child: ChildHandle): void {
  // A signal to a child that did not start can reach this process's own group.
  if (neverStarted(child)) return;
  try {
    child.kill('SIGKILL');
  } catch {
    // It has ended already, or cannot be ended by this account.
  }
}
