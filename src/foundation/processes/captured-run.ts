import { type ChildProcess, spawn } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';

/** Bytes of output kept of one run, both streams together; the blocking spawn's own default. */
export const SPAWN_SYNC_MAX_BUFFER = 1024 * 1024;

export interface CapturedRunOptions {
  /** The app's own environment when absent. */
  env?: NodeJS.ProcessEnv | undefined;
  windowsHide?: boolean | undefined;
  /** 'ignore' discards the output; otherwise it is captured. */
  stdio?: 'ignore' | 'pipe' | undefined;
  maxBuffer?: number | undefined;
  /** Milliseconds; 0 or absent sets no limit. */
  timeout?: number | undefined;
  signal?: AbortSignal | undefined;
}

/** The outcome of a run. A program that another process ended by a signal has neither status nor error. */
export interface RunResult {
  status: number | null;
  stdout: string;
  stderr: string;
  error?: Error;
}

/** Ends the process tree under a pid. */
export type TreeKiller = (pid: number) => Promise<unknown>;

/**
 * Runs a program to its end; never rejects. With a tree killer the program leads a process group of its own and
 * a stop ends everything under it.
 */
export function runCaptured(
  command: string,
  args: readonly string[],
  options: CapturedRunOptions,
  killTree?: TreeKiller,
): Promise<RunResult> {
  return new Promise(resolve => {
    const output = createCapture(options.maxBuffer ?? SPAWN_SYNC_MAX_BUFFER);
    let child: ChildProcess;
    try {
      child = spawn(command, args, {
        env: options.env,
        windowsHide: options.windowsHide,
        stdio: options.stdio === 'ignore' ? 'ignore' : ['ignore', 'pipe', 'pipe'],
        detached: killTree !== undefined && process.platform !== 'win32',
      });
    } catch (failure) {
      resolve({ status: null, stdout: '', stderr: '', error: asError(failure) });
      return;
    }

    let settled = false;
    let stopReason: string | null = null;
    let pendingKill: Promise<unknown> = Promise.resolve();

    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream]?.on('data', (chunk: Buffer) => {
        if (stopReason === null && !output.take(stream, chunk)) stop('output past maxBuffer');
      });
    }
    const onAbort = () => stop('aborted');
    const timer = options.timeout ? setTimeout(stop, options.timeout, 'timed out') : undefined;
    if (options.signal?.aborted) onAbort();
    else options.signal?.addEventListener('abort', onAbort, { once: true });

    child.once('error', error => settle(() => ({ status: null, ...output.text(), error })));
    child.once('close', status =>
      settle(() =>
        stopReason === null
          ? { status, ...output.finish() }
          : { status: null, ...output.text(), error: new Error(stopReason) },
      ),
    );

    function stop(reason: string) {
      if (settled || stopReason !== null) return;
      stopReason = reason;
      // A program that did not start has no id, and until its error event the system takes a signal to it for one
      // to this process's own group. After the exit only the pipes are still open, held by the program's own
      // children; its id may be another's.
      if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
      if (killTree) pendingKill = killTree(child.pid).catch(() => {});
      else child.kill('SIGKILL');
    }

    function settle(result: () => RunResult) {
      if (settled) return;
      settled = true;
      clearTimeout(timer);
      options.signal?.removeEventListener('abort', onAbort);
      const outcome = result();
      void pendingKill.then(() => resolve(outcome));
    }
  });
}

/** Collects two output streams under one shared limit, each with its own decoder for characters cut in two. */
function createCapture(maxBytes: number) {
  const decoders = { stdout: new StringDecoder('utf8'), stderr: new StringDecoder('utf8') };
  const texts = { stdout: '', stderr: '' };
  let room = maxBytes;

  return {
    /** False when a part of the chunk had to be left out. */
    take(stream: 'stdout' | 'stderr', chunk: Buffer): boolean {
      const kept = chunk.subarray(0, room);
      room -= kept.length;
      texts[stream] += decoders[stream].write(kept);
      return kept.length === chunk.length;
    },
    text: () => ({ ...texts }),
    finish: () => ({
      stdout: texts.stdout + decoders.stdout.end(),
      stderr: texts.stderr + decoders.stderr.end(),
    }),
  };
}

function asError(failure: unknown): Error {
  return failure instanceof Error ? failure : new Error(String(failure));
}
