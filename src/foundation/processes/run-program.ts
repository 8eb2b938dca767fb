import { type CapturedRunOptions, type RunResult, runCaptured, type TreeKiller } from './captured-run.ts';
import { driveSync, type RunReply, type RunStepOptions, run } from './process-steps.ts';
import { killTreeAsync } from './process-tree.ts';

export { type RunResult, SPAWN_SYNC_MAX_BUFFER } from './captured-run.ts';

export interface RunOptions extends CapturedRunOptions {
  /** The program may start others: a stop ends the whole tree. */
  tree?: boolean | undefined;
  /** How a stop of a `tree` run ends it. */
  killTree?: TreeKiller | undefined;
  /** Output is always decoded as UTF-8. */
  encoding?: 'utf8' | undefined;
}

export type RunProgram = typeof runAsync;

/** Runs a program in the app's current folder. Never rejects: whatever goes wrong stands in the result. */
export function runAsync(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  return runCaptured(command, args, options, options.tree ? (options.killTree ?? killTreeAsync) : undefined);
}

/** Runs a program while the calling thread waits. */
export function runSync(command: string, args: readonly string[], options: RunStepOptions = {}): RunReply {
  return driveSync(run(command, args, options));
}
