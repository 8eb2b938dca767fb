/*
 * Checks single values and whole requests for the terminal, and answers null for whatever does not
 * pass. The parsers work in both directions: on what the page asks, and on ids and commands in
 * what it is answered. The two rebuild functions combine them into a request that is either
 * complete or null.
 */
import { parseGrantId, parseSessionId } from '../files/contract.ts';
import { isOneOf, wellFormed } from '../plain-data.ts';
import {
  MAX_ACK_CHARS,
  MAX_COLS,
  MAX_COMMAND_CHARS,
  MAX_INPUT_CHARS,
  MAX_ROWS,
  MIN_COLS,
  MIN_ROWS,
  TERMINAL_APPROVALS,
  type TerminalApproval,
  type TerminalOpenRequest,
  type TerminalRunRequest,
} from './contract.ts';

/**
 * Without the `m` flag, `$` matches only at the very end, so an id followed by a line break fails
 * too.
 */
const TERMINAL_ID = /^[0-9a-f]{32}$/;

/** Also the form of a run's id, which the page makes. */
export function parseTerminalId(value: unknown): string | null {
  return typeof value === 'string' && TERMINAL_ID.test(value) ? value : null;
}

export function parseCols(value: unknown): number | null {
  return wholeNumber(value, MIN_COLS, MAX_COLS);
}

export function parseRows(value: unknown): number | null {
  return wholeNumber(value, MIN_ROWS, MAX_ROWS);
}

export function parseInput(value: unknown): string | null {
  // Input is not trimmed, because white space and control characters are keys as well. The length
  // counts UTF-16 units: 65,536 pass and 65,537 do not.
  return typeof value === 'string' && value !== '' && value.length <= MAX_INPUT_CHARS
    ? wellFormed(value)
    : null;
}

export function parseAck(value: unknown): number | null {
  return wholeNumber(value, 1, MAX_ACK_CHARS);
}

/** The command without white space around it. */
export function parseCommand(value: unknown): string | null {
  // The length is tested before trimming, so "ls" followed by 8192 spaces is refused at 8194
  // units.
  if (typeof value !== 'string' || value.length > MAX_COMMAND_CHARS || value.includes('\0')) return null;
  // A command of white space alone trims to '', which `||` turns into null.
  return wellFormed(value.trim()) || null;
}

export function parseApproval(value: unknown): TerminalApproval | null {
  return isOneOf(TERMINAL_APPROVALS, value) ? value : null;
}

export function rebuildOpen(
  rawSessionId: unknown,
  rawGrantId: unknown,
  rawCols: unknown,
  rawRows: unknown,
  approval: unknown,
): TerminalOpenRequest | null {
  const sessionId = parseSessionId(rawSessionId);
  const grantId = parseGrantId(rawGrantId);
  const cols = parseCols(rawCols);
  const rows = parseRows(rawRows);
  // The approval is left out of this test: an unknown one such as 'yes' becomes null and the
  // request still goes out.
  if (sessionId === null || grantId === null || cols === null || rows === null) return null;
  return { sessionId, grantId, cols, rows, approval: parseApproval(approval) };
}

export function rebuildRun(
  rawSessionId: unknown,
  rawGrantId: unknown,
  rawRunId: unknown,
  rawCommand: unknown,
  approval: unknown,
): TerminalRunRequest | null {
  const sessionId = parseSessionId(rawSessionId);
  const grantId = parseGrantId(rawGrantId);
  const runId = parseTerminalId(rawRunId);
  const command = parseCommand(rawCommand);
  if (sessionId === null || grantId === null || runId === null || command === null) return null;
  return { sessionId, grantId, runId, command, approval: parseApproval(approval) };
}

function wholeNumber(value: unknown, least: number, most: number): number | null {
  return typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most
    ? value
    : null;
}
