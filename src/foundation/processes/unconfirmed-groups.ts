import { oneAtATime } from '../async/one-at-a-time.ts';
import { retryBackoffMs } from '../async/retry-with-backoff.ts';
import { exitedState, PS_START_ERROR_MS } from './process-state.ts';
import {
  type AsyncTools,
  type BlockingSpawn,
  driveAsync,
  driveSync,
  type KeeperSteps,
  killStep,
  type MembersReply,
  membersStep,
  type ProcessSteps,
  run,
} from './process-steps.ts';

export const STOP_RETRY_MS = 1000;
export const STOP_RETRY_MAX_MS = 60_000;

const LISTING_TIMEOUT_MS = 5000;

/** The live members of a process group with their start texts, or null when they could not be listed. */
export function* groupMembersSteps(group: number): ProcessSteps<MembersReply> {
  const { status, stdout, error } = yield* run('ps', ['-A', '-o', 'pid=,pgid=,stat=,lstart='], {
    timeout: LISTING_TIMEOUT_MS,
    encoding: 'utf8',
    env: { ...process.env, LC_ALL: 'C' },
  });
  if (error || status !== 0) return null;
  const members = new Map<number, string>();
  for (const line of stdout.split('\n')) {
    const [, pid, of, state, start] = /^\s*(\d+)\s+(\d+)\s+(\S+)\s+(.*\S)\s*$/.exec(line) ?? [];
    if (Number(of) === group && !exitedState(state!)) members.set(Number(pid), start!);
  }
  return members;
}

export function groupMembers(group: number, runProgram?: BlockingSpawn): MembersReply {
  return driveSync(groupMembersSteps(group), { run: runProgram });
}

export function groupMembersAsync(group: number, tools?: AsyncTools): Promise<MembersReply> {
  return driveAsync(groupMembersSteps(group), tools);
}

/**
 * Remembers process groups whose stop could not be confirmed, and tries again until nothing of them is left.
 * Members are told from later processes under the same ids by their start times.
 */
export function keeper(platform: NodeJS.Platform, retryMs: number | undefined, retryLater: () => void) {
  /** Groups with the members seen at the last attempt. */
  const kept = new Map<number, Map<number, string>>();
  /** Groups whose members could not be listed, with the time of the attempt. */
  const unread = new Map<number, number>();
  const waiters = new Map<number, Array<() => void>>();
  let timer: NodeJS.Timeout | null = null;
  let misses = 0;

  function* stop(pid: number): KeeperSteps<boolean> {
    if (yield* killStep(pid)) return true;
    if (platform === 'win32') return false;
    const members = yield* membersStep(pid);
    if (members?.size === 0) return false;
    if (members === null) unread.set(pid, Date.now());
    else kept.set(pid, members);
    misses = 0;
    if (timer !== null) clearTimeout(timer);
    timer = null;
    schedule();
    return false;
  }

  function* retry(): KeeperSteps<boolean> {
    const seenBefore = [...kept];
    for (const [group, attemptedAt] of [...unread]) {
      const members = yield* membersStep(group);
      if (members === null) continue;
      unread.delete(group);
      const older = [...members.values()].some(
        start => !(Date.parse(start) > attemptedAt + PS_START_ERROR_MS),
      );
      yield* killAgain(group, members, older);
    }
    for (const [group, before] of seenBefore) {
      const members = yield* membersStep(group);
      if (members === null) continue;
      const same = [...members].some(([pid, start]) => isSameStart(before.get(pid), start));
      yield* killAgain(group, members, same);
    }
    schedule();
    return isEmpty();
  }

  /** A group without any of the processes meant is forgotten unharmed: its id names new processes now. */
  function* killAgain(group: number, members: Map<number, string>, stillMeant: boolean): KeeperSteps<void> {
    if (!stillMeant || (yield* killStep(group))) forget(group);
    else kept.set(group, members);
  }

  function gone(pid: number): Promise<void> {
    if (!kept.has(pid) && !unread.has(pid)) return Promise.resolve();
    return new Promise(resolve => waiters.set(pid, [...(waiters.get(pid) ?? []), resolve]));
  }

  function forget(group: number) {
    kept.delete(group);
    unread.delete(group);
    for (const resolve of waiters.get(group) ?? []) resolve();
    waiters.delete(group);
  }

  function schedule() {
    if (isEmpty()) misses = 0;
    else if (retryMs !== undefined && timer === null) {
      const wait = retryBackoffMs(misses++, { baseMs: retryMs, ceilingMs: STOP_RETRY_MAX_MS });
      timer = setTimeout(() => {
        timer = null;
        retryLater();
      }, wait).unref();
    }
  }

  function isEmpty() {
    return kept.size === 0 && unread.size === 0;
  }

  return { stop, retry, gone };
}

function isSameStart(before: string | undefined, now: string): boolean {
  return before !== undefined && Math.abs(Date.parse(now) - Date.parse(before)) <= PS_START_ERROR_MS;
}

export interface UnconfirmedGroupsOptions {
  /** True when the tree is confirmed gone. */
  killTree(pid: number): boolean;
  membersOf(group: number): MembersReply;
  platform: NodeJS.Platform;
  /** The first retry's delay; without it groups leave only through `retry`. */
  retryMs?: number | undefined;
}

/** The keeper for a process that must finish every stop before it ends: each call is over when it returns. */
export function createUnconfirmedGroups({
  killTree,
  membersOf,
  platform,
  retryMs,
}: UnconfirmedGroupsOptions) {
  const groups = keeper(platform, retryMs, () => drive(groups.retry()));

  function drive<T>(steps: KeeperSteps<T>): T {
    let next = steps.next(null);
    while (!next.done) {
      const step = next.value;
      next = steps.next('kill' in step ? killTree(step.kill) : membersOf(step.members));
    }
    return next.value;
  }

  return {
    stop: (pid: number) => drive(groups.stop(pid)),
    retry: () => drive(groups.retry()),
    gone: groups.gone,
  };
}

export interface AsyncUnconfirmedGroupsOptions {
  killTree(pid: number): Promise<boolean>;
  membersOf(group: number): Promise<MembersReply>;
  platform: NodeJS.Platform;
  retryMs?: number | undefined;
}

/** The keeper for a process that goes on running: calls take turns, each over the state the last one left. */
export function createUnconfirmedGroupsAsync(options: AsyncUnconfirmedGroupsOptions) {
  const { killTree, membersOf, platform, retryMs } = options;
  const inTurn = oneAtATime();
  const groups = keeper(platform, retryMs, () => void retry().catch(() => {}));

  async function drive<T>(steps: KeeperSteps<T>): Promise<T> {
    let next = steps.next(null);
    while (!next.done) {
      const step = next.value;
      next = steps.next('kill' in step ? await killTree(step.kill) : await membersOf(step.members));
    }
    return next.value;
  }

  function retry(): Promise<boolean> {
    return inTurn('groups', () => drive(groups.retry()));
  }

  return {
    stop: (pid: number): Promise<boolean> => inTurn('groups', () => drive(groups.stop(pid))),
    retry,
    gone: groups.gone,
  };
}
