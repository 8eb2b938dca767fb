/*
 * Turns what came back from the main process, typed `unknown`, into the records of the contract.
 * Each result is rebuilt from checked members, so extra ones do not reach the page. For the two
 * request answers, anything whose `ok` is not exactly true becomes a refusal, and a success with
 * an unusable required member becomes `TERMINAL_UNAVAILABLE`. Pushed data and exits have nobody
 * waiting for an answer, so a bad one becomes null.
 */
import { firstCodePoints, withControlCharactersShown } from '../../foundation/text/text.ts';
import { firstUnits, isOneOf, membersOf } from '../plain-data.ts';
import { boundedText } from './bounded-text.ts';
import {
  MAX_TERMINAL_TEXT_CHARS,
  SHELL_OUTPUT_BYTES,
  TERMINAL_REFUSAL_CODES,
  TERMINAL_UNAVAILABLE,
  type TerminalData,
  type TerminalExit,
  type TerminalOpenResult,
  type TerminalRefusal,
  type TerminalRunResult,
  terminalRefusal,
} from './contract.ts';
import { parseCommand, parseTerminalId } from './guards.ts';

const MAX_SHOWN_NAME_CODE_POINTS = 256;

export function coerceOpenResult(value: unknown): TerminalOpenResult {
  const answer = membersOf(value, 'ok', 'id', 'shell', 'folder', 'code', 'error');
  if (answer?.ok !== true) return coerceRefusal(answer);
  const id = parseTerminalId(answer.id);
  const shell = shownName(answer.shell);
  const folder = shownName(answer.folder);
  if (id === null || shell === null || folder === null) return TERMINAL_UNAVAILABLE;
  return { ok: true, id, shell, folder };
}

export function coerceRunResult(value: unknown): TerminalRunResult {
  const answer = membersOf(value, ...RUN_MEMBERS);
  if (answer?.ok !== true) return coerceRefusal(answer);
  const command = parseCommand(answer.command);
  if (command === null || typeof answer.output !== 'string') return TERMINAL_UNAVAILABLE;
  const output = boundedText(answer.output, SHELL_OUTPUT_BYTES);
  const outside = answer.outside === true;
  // Both members count only for a run inside the sandbox. A false condition spreads nothing, so
  // the key is absent rather than undefined or false.
  const { sandboxStopped, sandboxBlocked } = answer;
  return {
    ok: true,
    command,
    outside,
    output: output.text,
    exitCode: exitCodeOf(answer.exitCode),
    truncated: answer.truncated === true || output.truncated,
    timedOut: answer.timedOut === true,
    stopped: answer.stopped === true,
    ...(!outside &&
      typeof sandboxStopped === 'string' &&
      sandboxStopped !== '' && { sandboxStopped: firstUnits(sandboxStopped, MAX_TERMINAL_TEXT_CHARS) }),
    ...(!outside && sandboxBlocked === true && { sandboxBlocked }),
  };
}

/**
 * `code` and `error` are listed because the same picked object goes on to `coerceRefusal`.
 */
const RUN_MEMBERS = [
  'ok',
  'command',
  'outside',
  'output',
  'exitCode',
  'truncated',
  'timedOut',
  'stopped',
  'sandboxStopped',
  'sandboxBlocked',
  'code',
  'error',
] as const;

export function coerceData(value: unknown): TerminalData | null {
  const { id: rawId, data } = membersOf(value, 'id', 'data') ?? {};
  const id = parseTerminalId(rawId);
  // The text is passed on as it came, even when it ends in half a surrogate pair.
  return id !== null && typeof data === 'string' ? { id, data } : null;
}

export function coerceExit(value: unknown): TerminalExit | null {
  const { id: rawId, exitCode } = membersOf(value, 'id', 'exitCode') ?? {};
  const id = parseTerminalId(rawId);
  return id === null ? null : { id, exitCode: exitCodeOf(exitCode) };
}

/**
 * Code and sentence fall back separately: an unlisted code with 2000 characters of text gives
 * 'UNAVAILABLE' with the first 1000 of them.
 */
function coerceRefusal(answer: { code?: unknown; error?: unknown } | null): TerminalRefusal {
  const { code, error } = answer ?? {};
  return terminalRefusal(
    isOneOf(TERMINAL_REFUSAL_CODES, code) ? code : TERMINAL_UNAVAILABLE.code,
    typeof error === 'string' ? firstUnits(error, MAX_TERMINAL_TEXT_CHARS) : TERMINAL_UNAVAILABLE.error,
  );
}

function shownName(value: unknown): string | null {
  if (typeof value !== 'string' || value === '') return null;
  return withControlCharactersShown(firstCodePoints(value, MAX_SHOWN_NAME_CODE_POINTS));
}

function exitCodeOf(value: unknown): number | null {
  // '0' and 1.5 both give null, which then reads like a command that did not end by itself.
  return Number.isInteger(value) ? (value as number) : null;
}
