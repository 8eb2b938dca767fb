import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { killTreeAsync } from '../../foundation/processes/process-tree.ts';
import { type RunProgram, runAsync } from '../../foundation/processes/run-program.ts';
import { randomHex } from '../../foundation/text/random-hex.ts';
import { personShell, shellEnv } from '../terminal/person-shell.ts';

/** The shell with everything it started is stopped after this. */
const LOGIN_PATH_TIMEOUT_MS = 10_000;
/** How much longer its answer may take. */
const LOGIN_PATH_GRACE_MS = 1_000;
const LOGIN_PATH_MAX_OUTPUT = 1024 * 1024;

export interface LoginShellPathDeps {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
  run?: RunProgram;
  killTree?: (pid: number) => Promise<unknown>;
}

/**
 * The PATH that the person's terminal has. An app started from the desktop does not see what their shell's profile adds,
 * and the assistant's commands should find the same programs.
 */
export function createLoginShellPath(deps: LoginShellPathDeps = {}) {
  let latest: PathRead = {
    path: Promise.resolve(null),
    stopped: async () => {},
    stop: new AbortController(),
    settled: true,
  };

  /** Starts once the shell of the read before is gone. */
  function read(): void {
    const before = latest.stopped();
    const stop = new AbortController();
    let shellGone = () => before;
    const current: PathRead = {
      path: before.then(() => {
        if (stop.signal.aborted) return null;
        const started = startLoginShellPath({ ...deps, signal: stop.signal });
        shellGone = started.stopped;
        return started.path;
      }),
      stopped: () => shellGone(),
      stop,
      settled: false,
    };
    latest = current;
    void current.path.then(() => {
      current.settled = true;
    });
  }

  return {
    read,
    /** The answer of the latest read; null when there is none. */
    async current(): Promise<string | null> {
      for (;;) {
        const asked = latest;
        const path = await asked.path;
        if (asked === latest) return path;
      }
    },
    /** Settles when no shell runs any more. An answer that is there stays. */
    async stopForQuit(): Promise<void> {
      const { path, stopped, stop, settled } = latest;
      if (!settled) stop.abort();
      await path;
      await stopped();
    },
    /** The quit was cancelled: what it stopped is read again. */
    resumeAfterQuit(): void {
      if (latest.stop.signal.aborted) read();
    },
  };
}

interface PathRead {
  path: Promise<string | null>;
  /** Settles when any kill of the shell's processes has ended. */
  stopped(): Promise<unknown>;
  stop: AbortController;
  settled: boolean;
}

/** One read. Every failure answers null. */
export function startLoginShellPath({
  platform = process.platform,
  env = process.env,
  timeoutMs = LOGIN_PATH_TIMEOUT_MS,
  run = runAsync,
  killTree = killTreeAsync,
  signal,
}: LoginShellPathDeps & { signal?: AbortSignal } = {}): Pick<PathRead, 'path' | 'stopped'> {
  let killed: Promise<unknown> = Promise.resolve();
  const mark = `_LARKPIN_SHELL_ENV_${randomHex(8)}_`;
  // An alias or function of the profile must not answer in the program's place.
  const script = `printf '%s' ${mark}; /usr/bin/printenv PATH || command printenv PATH; printf '%s' ${mark}`;

  async function read(): Promise<string | null> {
    if (platform === 'win32') return null;
    const { file } = personShell({ platform, env });
    const { stdout } = await run(file, ['-i', '-l', '-c', script], {
      env: { ...shellEnv(env), ...QUIET_PROFILE },
      timeout: timeoutMs,
      maxBuffer: LOGIN_PATH_MAX_OUTPUT,
      signal,
      tree: true,
      killTree(pid) {
        killed = killTree(pid).catch(() => {});
        return killed;
      },
    });
    // The exit status says nothing: a profile may fail, or hang, after both marks were printed.
    return pathBetween(stdout, mark);
  }

  return {
    path: boundedCall(read, timeoutMs + LOGIN_PATH_GRACE_MS, "the login shell's answer").catch(() => null),
    stopped: () => killed,
  };
}

/** Keeps common profiles from asking about updates or starting a terminal multiplexer. */
const QUIET_PROFILE = {
  DISABLE_AUTO_UPDATE: 'true',
  ZSH_TMUX_AUTOSTARTED: 'true',
  ZSH_TMUX_AUTOSTART: 'false',
};

/** What stands between the first two marks; whatever a profile prints before or after them does not count. */
export function pathBetween(output: string, mark: string): string | null {
  const [, between, after] = output.split(mark);
  if (between === undefined || after === undefined) return null;
  return between.replace(/\r?\n$/, '') || null;
}
