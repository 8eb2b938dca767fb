import { spawnSync } from 'node:child_process';
import { errorCode } from '../text/failures.ts';
import { type CapturedRunOptions, type RunResult, runCaptured } from './captured-run.ts';

/**
 * Work that runs programs or sends signals several times in a row is written once, as a generator that yields
 * what it needs done. A blocking driver serves callers that cannot wait for a callback, an asynchronous one the
 * rest.
 */
export type ProcessSteps<T> = Generator<RunStep | SignalStep, T, ProcessStepReply>;

/** The steps of the keeper of unconfirmed groups, which has drivers of its own. */
export type KeeperSteps<T> = Generator<KillStep | MembersStep, T, ProcessStepReply>;

export interface RunStep {
  run: { command: string; args: readonly string[]; options: RunStepOptions };
}
export interface SignalStep {
  signal: SignalRequest;
}
export interface KillStep {
  kill: number;
}
export interface MembersStep {
  members: number;
}

export interface RunStepOptions {
  env?: NodeJS.ProcessEnv | undefined;
  timeout?: number | undefined;
  windowsHide?: boolean | undefined;
  stdio?: 'ignore' | 'pipe' | undefined;
  encoding?: 'utf8' | undefined;
  /** Text for the program's standard input; only the blocking driver writes it. */
  input?: string | undefined;
}

/** A negative pid names the process group with that id. */
interface SignalRequest {
  pid: number;
  sig: NodeJS.Signals | 0;
}

export type ProcessStepReply = RunReply | SignalReply | KillReply | MembersReply;

export interface RunReply {
  status: number | null;
  stdout: string;
  error?: Error | undefined;
}
/** Null when the signal was delivered, else the failure's code. */
export type SignalReply = string | null;
/** Whether the tree is confirmed gone. */
export type KillReply = boolean;
/** From pid to start text, or null when the group could not be listed. */
export type MembersReply = Map<number, string> | null;

export type KillFunction = (pid: number, signal: NodeJS.Signals | 0) => unknown;

/** The blocking spawn, as far as steps use it. */
export type BlockingSpawn = (
  command: string,
  args: readonly string[],
  options: RunStepOptions,
) => { status: number | null; stdout: string | Buffer | null; error?: Error | undefined };

export type AsyncRun = (
  command: string,
  args: readonly string[],
  options: CapturedRunOptions,
) => Promise<RunResult>;

export interface SyncTools {
  run?: BlockingSpawn | undefined;
  kill?: KillFunction | undefined;
}
export interface AsyncTools {
  run?: AsyncRun | undefined;
  kill?: KillFunction | undefined;
}

// The drivers answer each kind of step with its own kind of reply, which a generator's type cannot say.

export function* run(
  command: string,
  args: readonly string[],
  options: RunStepOptions = {},
): Generator<RunStep, RunReply, ProcessStepReply> {
  return (yield { run: { command, args, options } }) as RunReply;
}

export function* signal(
  pid: number,
  sig: NodeJS.Signals | 0,
): Generator<SignalStep, SignalReply, ProcessStepReply> {
  return (yield { signal: { pid, sig } }) as SignalReply;
}

export function* killStep(pid: number): Generator<KillStep, KillReply, ProcessStepReply> {
  return (yield { kill: pid }) as KillReply;
}

export function* membersStep(group: number): Generator<MembersStep, MembersReply, ProcessStepReply> {
  return (yield { members: group }) as MembersReply;
}

/** Runs the steps to their end on the calling thread, whose event loop stands still meanwhile. */
export function driveSync<T>(steps: ProcessSteps<T>, tools: SyncTools = {}): T {
  const { run = spawnSync, kill = systemKill } = tools;
  let next = steps.next(null);
  while (!next.done) {
    const step = next.value;
    if ('run' in step) {
      const { status, stdout, error } = run(step.run.command, step.run.args, step.run.options);
      next = steps.next({ status, stdout: String(stdout ?? ''), error });
    } else {
      next = steps.next(sendSignal(kill, step.signal.pid, step.signal.sig));
    }
  }
  return next.value;
}

export async function driveAsync<T>(steps: ProcessSteps<T>, tools: AsyncTools = {}): Promise<T> {
  const { run = runCaptured, kill = systemKill } = tools;
  let next = steps.next(null);
  while (!next.done) {
    const step = next.value;
    next = steps.next(
      'run' in step
        ? await run(step.run.command, step.run.args, step.run.options)
        : sendSignal(kill, step.signal.pid, step.signal.sig),
    );
  }
  return next.value;
}

/** Never throws: a failed signal is an answer. */
export function sendSignal(kill: KillFunction, pid: number, sig: NodeJS.Signals | 0): SignalReply {
  try {
    kill(pid, sig);
    return null;
  } catch (failure) {
    return errorCode(failure) ?? 'EUNKNOWN';
  }
}

export const systemKill: KillFunction = (pid, sig) => process.kill(pid, sig);
