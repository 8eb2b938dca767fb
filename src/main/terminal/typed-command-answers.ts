/*
 * Translates between a typed command and the executor: it builds the request for one command, then
 * reads the envelope that comes back. The same envelope can be read three ways: as the run's
 * result or refusal, as the question for a command that needs to leave the sandbox, and as the
 * question for a command that ran but was partly stopped. Envelope fields are checked for their
 * type before use, and the functions keep no state, so the caller decides which reading applies.
 */
import { firstUnits } from '../../bridge/plain-data.ts';
import { boundedText } from '../../bridge/terminal/bounded-text.ts';
import {
  MAX_TERMINAL_TEXT_CHARS,
  SHELL_OUTPUT_BYTES,
  type TerminalRun,
  type TerminalRunResult,
  terminalRefusal,
} from '../../bridge/terminal/contract.ts';
import { OUTSIDE_POLICY, RUN_FAILED } from '../../bridge/terminal/refusals.ts';
import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

const RUN_TIMEOUT_S = 600;
const MAX_REASON_CHARS = 500;
const MAX_HOST_CHARS = 253;
const SHOWN_HOSTS = 5;

/** What the sandbox answers for a command that can only run outside it. */
const OUTSIDE_ONLY_CODES: readonly unknown[] = ['git_needs_approval', 'schedule_needs_approval'];
/**
 * Matches a line such as "deny network-outbound a:443 (not on the list)". Hosts are taken from
 * `network_refused`, so these lines must not be mistaken for file violations.
 */
const REFUSED_HOST_LINE = /^deny network-outbound \S+:\d+ \(/;

/** What the executor is asked for one command that the person typed. */
export function bangCommandArgs(command: string, outside: boolean): Record<string, unknown> {
  // The command stays a single argument, so bash itself reads its quotes, pipes and variables.
  return {
    cmd: ['bash', '-c', command],
    cwd: '.',
    timeout_s: RUN_TIMEOUT_S,
    ...(outside ? { sandbox: 'outside', outside_sandbox_approved: true } : { sandbox: 'required' }),
  };
}

/** The question to the person when a command did not run because it can only run outside the sandbox. */
export function outsideOnlyAsk({ code, error, reason }: DeviceEnvelope): string | null {
  // This code explains itself in `error`, while the codes below do so in `reason`.
  if (code === 'sandbox_unavailable') {
    const why = error ? ` ${firstUnits(error, MAX_REASON_CHARS)}` : '';
    return `This computer has no sandbox for commands right now.${why} Run it outside the sandbox, as you?`;
  }
  if (!OUTSIDE_ONLY_CODES.includes(code)) return null;
  const why = typeof reason === 'string' ? `${firstUnits(reason, MAX_REASON_CHARS)} ` : '';
  return `${why}Run it outside the sandbox, as you?`;
}

/** The executor's answer as the page gets it. */
export function shellRunOf(answer: DeviceEnvelope, command: string, outside: boolean): TerminalRunResult {
  const run: TerminalRun = {
    ok: true,
    command,
    outside,
    output: '',
    exitCode: null,
    truncated: false,
    timedOut: false,
    stopped: false,
  };
  // An exit code outranks everything after it: the command ended by itself, so even a failing one
  // is an `ok` run with, say, exit code 1.
  if (typeof answer.exit_code === 'number') {
    const output = joinedOutput(textOf(answer.stdout), textOf(answer.stderr));
    // Output that the executor had already cut must stay marked even when it fits here: "abc"
    // comes back with the truncation note and `truncated` true.
    const { text, truncated } = boundedText(output, SHELL_OUTPUT_BYTES, answer.output_truncated === true);
    return { ...run, output: text, exitCode: answer.exit_code, truncated };
  }
  const timedOut = answer.timeout === true;
  const stopped = answer.cancelled === true;
  if (timedOut || stopped) return { ...run, timedOut, stopped };
  if (answer.code === 'outside_sandbox_off') return OUTSIDE_POLICY;
  const error = firstUnits(textOf(answer.error), MAX_TERMINAL_TEXT_CHARS);
  // Without words of its own, a failure still needs a text for the page, so an empty or missing
  // error becomes the general refusal.
  return error === '' ? RUN_FAILED : terminalRefusal('UNAVAILABLE', error);
}

/** What the sandbox kept a command from, as a question to run it again outside; null when nothing. */
export function sandboxStopOf({ network_refused, sandbox_violations }: DeviceEnvelope): string | null {
  const hosts = refusedHosts(network_refused);
  // One text line that is not about a refused host is enough; the lines themselves are not shown.
  const files = listOf(sandbox_violations).some(
    line => typeof line === 'string' && !REFUSED_HOST_LINE.test(line),
  );
  const parts: string[] = [];
  if (files) parts.push('it tried to change or read files the sandbox keeps it from');
  if (hosts.length > 0) {
    // With seven hosts, five are named and " and 2 more" follows; with exactly five, nothing is
    // added.
    const more = hosts.length > SHOWN_HOSTS ? ` and ${hosts.length - SHOWN_HOSTS} more` : '';
    parts.push(`it tried to reach ${hosts.slice(0, SHOWN_HOSTS).join(', ')}${more}`);
  }
  if (parts.length === 0) return null;
  return `The sandbox stopped part of this command: ${parts.join('; ')}. Run it again outside the sandbox, as you?`;
}

function refusedHosts(entries: unknown): string[] {
  // Entries without a text host become empty strings, which the filter below drops together with
  // overlong names. The set keeps the order in which hosts were first refused.
  const hosts = listOf(entries).map(entry => (isRecord(entry) ? textOf(entry.host) : ''));
  return [...new Set(hosts)].filter(host => host !== '' && host.length <= MAX_HOST_CHARS);
}

function joinedOutput(stdout: string, stderr: string): string {
  // "a" and "b" become two lines, "a\n" gets no second break, and a lone output stays as it was.
  const needsBreak = stdout !== '' && stderr !== '' && !stdout.endsWith('\n');
  return needsBreak ? `${stdout}\n${stderr}` : stdout + stderr;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
