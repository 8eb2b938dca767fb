import { pause } from '../../foundation/async/timers.ts';
import { type ProcessStarts, PS_START_ERROR_MS } from '../../foundation/processes/process-state.ts';
import { STOP_RETRY_MAX_MS, STOP_RETRY_MS } from '../../foundation/processes/unconfirmed-groups.ts';

export interface CommandStopsDeps {
  starts(pids: readonly number[]): Promise<ProcessStarts>;
  startsNow(pids: readonly number[]): ProcessStarts;
  /** False while something of the process's tree may still run; `gone` then tells when nothing does. */
  stopTree(pid: number): Promise<boolean>;
  gone(pid: number): Promise<void>;
  stopTreeNow(pid: number): void;
  /** Told whenever the first command starts or the last one ends, of all executors together. */
  onRunning(running: boolean): void;
  log(line: string): void;
}

/** The commands of one executor, as it reports them. */
export interface ReportedCommands {
  report(pid: number, running: boolean): void;
  /** The executor saw all of them stopped. */
  forget(): void;
  /** Stops them, and from then on each one that is still reported; settles when each was asked to stop. */
  stop(): Promise<void>;
  /** Settles when nothing is left of what `stop` stops. */
  stopped(): Promise<void>;
  /** Stops them before it returns, and each one that is still reported. */
  stopNow(): void;
}

/**
 * Stops the commands that an executor leaves behind. By then a process may run under a command's id that has
 * nothing to do with it, so only one that is older than the executor's report is stopped.
 */
export function createCommandStops(deps: CommandStopsDeps) {
  const withRunning = new Set<ReportedCommands>();
  const withUnstopped = new Set<ReportedCommands>();

  function ofExecutor(): ReportedCommands {
    /** From each process id to the time of its report. */
    const running = new Map<number, number>();
    const unstopped = new Map<number, number>();
    const stops = new Set<Promise<void>>();
    let onLateReport = () => {};

    function changed(): void {
      const before = withRunning.size > 0;
      if (running.size > 0) withRunning.add(commands);
      else withRunning.delete(commands);
      if (withRunning.size > 0 !== before) deps.onRunning(!before);
      if (unstopped.size > 0) withUnstopped.add(commands);
      else withUnstopped.delete(commands);
    }

    function stopRunning(): Promise<void> {
      const taken = [...running];
      if (taken.length === 0) return Promise.resolve();
      running.clear();
      for (const [pid, reportedAt] of taken) unstopped.set(pid, reportedAt);
      changed();
      const starts = startsOf(taken.map(([pid]) => pid));
      return all(taken.map(([pid, reportedAt]) => stopCommand(pid, reportedAt, starts)));
    }

    async function stopCommand(pid: number, reportedAt: number, starts: StartsRead): Promise<void> {
      const asked = endProcess(pid, reportedAt, starts);
      const stop = asked
        .then(confirmed => (confirmed ? undefined : deps.gone(pid)))
        .then(() => {
          stops.delete(stop);
          if (unstopped.get(pid) === reportedAt) unstopped.delete(pid);
          changed();
        });
      stops.add(stop);
      await asked;
    }

    const commands: ReportedCommands = {
      report(pid, isRunning) {
        if (isRunning) running.set(pid, Date.now());
        else running.delete(pid);
        changed();
        if (isRunning) onLateReport();
      },
      forget() {
        running.clear();
        changed();
      },
      stop() {
        onLateReport = () => void stopRunning();
        return stopRunning();
      },
      async stopped() {
        while (stops.size > 0) await all([...stops]);
      },
      stopNow() {
        onLateReport = commands.stopNow;
        const left = new Map([...unstopped, ...running]);
        running.clear();
        unstopped.clear();
        changed();
        if (left.size === 0) return;
        const starts = startsNow([...left.keys()]);
        for (const [pid, reportedAt] of left) {
          if (whoRuns(pid, reportedAt, starts) !== 'another') attempt(() => deps.stopTreeNow(pid));
        }
      },
    };
    return commands;
  }

  /** True when nothing of the command is left, false when `gone` will tell. */
  async function endProcess(pid: number, reportedAt: number, firstStarts: StartsRead): Promise<boolean> {
    let starts = await firstStarts;
    for (let wait = STOP_RETRY_MS; ; wait = Math.min(2 * wait, STOP_RETRY_MAX_MS)) {
      const who = whoRuns(pid, reportedAt, starts);
      if (who === 'another') return true;
      if (who === 'command') return deps.stopTree(pid).catch(() => false);
      deps.log(`device command ${pid} not stopped yet: the process there now is not known to be it`);
      await pause(wait);
      starts = await startsOf([pid]);
    }
  }

  const startsOf = (pids: number[]) => deps.starts(pids).catch(() => null);

  function startsNow(pids: number[]): ProcessStarts {
    try {
      return deps.startsNow(pids);
    } catch {
      return null;
    }
  }

  return {
    ofExecutor,
    /** What is still being stopped, of every executor there was. */
    stopNow(): void {
      for (const commands of withUnstopped) commands.stopNow();
    },
  };
}

type StartsRead = Promise<ProcessStarts>;

/** A process that is not listed has ended, but what it started may still run. */
function whoRuns(pid: number, reportedAt: number, starts: ProcessStarts): 'command' | 'another' | 'unknown' {
  const start = starts?.get(pid);
  if (start === undefined) return starts ? 'command' : 'unknown';
  if (Number.isNaN(start)) return 'unknown';
  return start > reportedAt + PS_START_ERROR_MS ? 'another' : 'command';
}

function attempt(step: () => void): void {
  try {
    step();
  } catch {
    // Nothing more can be done about it.
  }
}

const all = (steps: Promise<void>[]) => Promise.all(steps).then(() => {});
