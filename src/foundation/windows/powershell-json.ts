import type { AsyncRun } from '../processes/process-steps.ts';
import { isRecord } from '../text/value-guards.ts';
import { powerShellScript } from './powershell-script.ts';

/** Kept free before the run limit when a call is tried again. */
export const POWERSHELL_RETRY_MARGIN_MS = 15_000;

const DEFAULT_TIMEOUT_MS = 30_000;
const LEAST_TIMEOUT_MS = 1000;

let runLimitMs = Number.POSITIVE_INFINITY;

/** Milliseconds since this process started. */
export function runClockMs(): number {
  return performance.now();
}

/** Sets the point on the run clock by which every PowerShell call of this process must be done. */
export function setPowerShellRunLimit(pointMs: number): void {
  runLimitMs = pointMs;
}

export interface PowerShellJsonOptions {
  /** Milliseconds for the first try. */
  timeout?: number | undefined;
  /** The script may run twice: a try without an answer is repeated once. */
  idempotent?: boolean | undefined;
  env?: NodeJS.ProcessEnv | undefined;
  /** The point on the run clock by which the call must be done, in place of the run limit. */
  deadlineMs?: number | undefined;
  /** What a failed call's output tells, for the end of the failure's message. */
  failureDetail?: ((stdout: string) => string) | undefined;
  onRetry?: ((note: string) => void) | undefined;
}

/**
 * Runs a script that prints one JSON object as its last line, and answers that object. `what` names the call in
 * messages. Every other outcome rejects.
 */
export async function powerShellJson(
  run: AsyncRun,
  script: string,
  what: string,
  options: PowerShellJsonOptions = {},
): Promise<Record<string, unknown>> {
  const { timeout = DEFAULT_TIMEOUT_MS, deadlineMs = runLimitMs, onRetry = warn } = options;
  const { command, args, env } = powerShellScript(script, options.env);
  const tryFor = (ms: number) => run(command, args, { env, timeout: ms, windowsHide: true });

  const firstMs = Math.max(LEAST_TIMEOUT_MS, Math.floor(Math.min(timeout, deadlineMs - runClockMs())));
  let result = await tryFor(firstMs);
  let silence = 'no answer';
  if (result.status === null && options.idempotent) {
    const leftMs = Math.floor(deadlineMs - POWERSHELL_RETRY_MARGIN_MS - runClockMs());
    if (leftMs < 2 * timeout) {
      throw failed(`no answer in ${seconds(firstMs)}; no time left in this run to try again`);
    }
    const retryMs = Number.isFinite(leftMs) ? leftMs : 2 * timeout;
    onRetry(
      `PowerShell call ${what} gave no answer in ${seconds(firstMs)}; trying once more with ${seconds(retryMs)}`,
    );
    result = await tryFor(retryMs);
    silence = `no answer in ${seconds(firstMs)}, then none in ${seconds(retryMs)}`;
  }

  if (result.status === null) throw failed(silence);
  const answer = lastLineObject(result.stdout);
  if (result.status === 0 && answer && !('error' in answer)) return answer;
  if (typeof answer?.error === 'string') throw failed(answer.error);
  throw failed(result.status === 0 ? 'no answer' : `exit ${result.status}`);

  function failed(why: string): Error {
    const detail = options.failureDetail ? `; ${options.failureDetail(result.stdout)}` : '';
    return new Error(`${what} failed (${why})${detail}`);
  }
}

/** Wraps a script's body so that its failures are answers too. The body prints its compact JSON object last. */
export function powerShellJsonScript(body: string): string {
  return `$ErrorActionPreference = 'Stop'
try {
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
${body}
} catch {
'{"error":' + (ConvertTo-Json -Compress ([string]$_.Exception.Message)) + '}'
exit 1
}`;
}

function lastLineObject(stdout: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(stdout.trim().split(/\r?\n/).at(-1) ?? '');
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

function seconds(ms: number): string {
  return `${Math.round(ms / 1000)} s`;
}

function warn(note: string): void {
  console.warn(`[desktop] ${note}`);
}
