import { readFileSync } from 'node:fs';
import { powerShellScript } from '../windows/powershell-script.ts';
import {
  type AsyncTools,
  type BlockingSpawn,
  driveAsync,
  driveSync,
  type KillFunction,
  type ProcessSteps,
  run,
  sendSignal,
  systemKill,
} from './process-steps.ts';

const PS_TIMEOUT_MS = 5000;
const POWERSHELL_TIMEOUT_MS = 10_000;

/** Older versions of ps tell one start now and then a second later than it was. */
export const PS_START_ERROR_MS = 1000;

/** From pid to start time in milliseconds since the epoch, NaN when it cannot be read; null when listing failed. */
export type ProcessStarts = Map<number, number> | null;

/** Whether a state, one letter or a word of ps, is that of a process that has exited: a zombie or a dead one. */
export function exitedState(state: string): boolean {
  return /^[ZX]/.test(state);
}

/** The state letter of a process on Linux; null elsewhere or when it cannot be read. */
export function procState(pid: number): string | null {
  if (process.platform !== 'linux') return null;
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The command name before the state may hold blanks and parentheses itself.
    const nameEnd = stat.lastIndexOf(')');
    return nameEnd < 0 ? null : stat.charAt(nameEnd + 2) || null;
  } catch {
    return null;
  }
}

/** Whether a process runs; a zombie does not, one of another account does. */
export function processAlive(
  pid: number,
  kill: KillFunction = systemKill,
  stateOf: (pid: number) => string | null = procState,
): boolean {
  if (!isPid(pid) || !answersSignal(pid, kill)) return false;
  const state = stateOf(pid);
  // Without a state the process may have ended just before the look.
  return state === null ? answersSignal(pid, kill) : !exitedState(state);
}

function answersSignal(pid: number, kill: KillFunction): boolean {
  const reply = sendSignal(kill, pid, 0);
  return reply === null || reply === 'EPERM';
}

/** When each of these processes started, so that a later one under the same id is told apart. */
export function* processStartsSteps(
  pids: readonly number[],
  platform: NodeJS.Platform,
): ProcessSteps<ProcessStarts> {
  return platform === 'win32' ? yield* windowsStarts(pids.filter(isPid)) : yield* psStarts(pids);
}

export function processStarts(
  pids: readonly number[],
  platform = process.platform,
  runProgram?: BlockingSpawn,
): ProcessStarts {
  return driveSync(processStartsSteps(pids, platform), { run: runProgram });
}

export function processStartsAsync(
  pids: readonly number[],
  platform = process.platform,
  tools?: AsyncTools,
): Promise<ProcessStarts> {
  return driveAsync(processStartsSteps(pids, platform), tools);
}

function* windowsStarts(pids: number[]): ProcessSteps<ProcessStarts> {
  if (pids.length === 0) return new Map();
  const { command, args, env } = powerShellScript(startsScript(pids));
  const { status, stdout, error } = yield* run(command, args, {
    env,
    timeout: POWERSHELL_TIMEOUT_MS,
    windowsHide: true,
    encoding: 'utf8',
  });
  return error || status !== 0 ? null : startsIn(stdout, /^(\d+) ()(\S+)$/, pids);
}

function startsScript(pids: number[]): string {
  return `foreach ($process in @(Get-Process -Id ${pids.join(',')} -ErrorAction SilentlyContinue)) {
  $start = '-'
  try { if ($process.StartTime) { $start = $process.StartTime.ToUniversalTime().ToString('o') } } catch { }
  "$($process.Id) $start"
}
exit 0`;
}

function* psStarts(pids: readonly number[]): ProcessSteps<ProcessStarts> {
  const { status, stdout, error } = yield* run('ps', ['-A', '-o', 'pid=,stat=,lstart='], {
    env: { ...process.env, LC_ALL: 'C' },
    timeout: PS_TIMEOUT_MS,
    encoding: 'utf8',
  });
  return error || status !== 0 ? null : startsIn(stdout, /^(\d+)\s+(\S+)\s+(.+)$/, pids);
}

/** `line` matches pid, state and start text. */
function startsIn(stdout: string, line: RegExp, pids: readonly number[]): Map<number, number> {
  const asked = new Set(pids);
  const starts = new Map<number, number>();
  for (const text of stdout.split('\n')) {
    const [, pid, state, start] = line.exec(text.trim()) ?? [];
    if (asked.has(Number(pid)) && !exitedState(state!)) starts.set(Number(pid), Date.parse(start!));
  }
  return starts;
}

function isPid(pid: number): boolean {
  return Number.isInteger(pid) && pid > 0;
}
