/** What the workspace page and the main process say about the person's own shell and their "!" commands. */
export const TERMINAL_CHANNELS = {
  open: 'corvanta:terminal:open',
  input: 'corvanta:terminal:input',
  resize: 'corvanta:terminal:resize',
  ack: 'corvanta:terminal:ack',
  close: 'corvanta:terminal:close',
  run: 'corvanta:terminal:run',
  stopRun: 'corvanta:terminal:stop-run',
  data: 'corvanta:terminal:data',
  exit: 'corvanta:terminal:exit',
} as const;

export const MAX_TERMINALS_PER_WINDOW = 4;
/** "!" commands running at the same time. */
export const MAX_RUNS_PER_WINDOW = 4;
export const MAX_INPUT_CHARS = 64 * 1024;
/** Measured before trimming. */
export const MAX_COMMAND_CHARS = 8 * 1024;
/** The output characters that one acknowledgement may count. */
export const MAX_ACK_CHARS = 16 * 1024 * 1024;
export const MIN_COLS = 2;
export const MAX_COLS = 1000;
export const MIN_ROWS = 1;
export const MAX_ROWS = 500;
/** A "!" command's output as answered, the truncation marker included. As much as one tool result holds. */
export const SHELL_OUTPUT_BYTES = 32_000;
/** A refusal's sentence, and what the sandbox stopped, as the page gets them. */
export const MAX_TERMINAL_TEXT_CHARS = 1000;

/** "approved": the person said yes in the conversation. "bypass": look their Bypass up. */
export const TERMINAL_APPROVALS = ['approved', 'bypass'] as const;
export type TerminalApproval = (typeof TERMINAL_APPROVALS)[number];

// ── Records ─────────────────────────────────────────────────────────────────────────────────────────────

export interface TerminalOpenRequest {
  sessionId: string;
  grantId: string;
  cols: number;
  rows: number;
  approval: TerminalApproval | null;
}

export interface TerminalRunRequest {
  sessionId: string;
  grantId: string;
  runId: string;
  command: string;
  approval: TerminalApproval | null;
}

export type TerminalOpenResult =
  | {
      ok: true;
      id: string;
      /** Display names: of the person's shell, and of the granted folder. */
      shell: string;
      folder: string;
    }
  | TerminalRefusal;

export interface TerminalRun {
  ok: true;
  command: string;
  /** It ran outside the command sandbox. */
  outside: boolean;
  /** What it wrote to both of its outputs. */
  output: string;
  /** Null when the command did not end by itself. */
  exitCode: number | null;
  truncated: boolean;
  timedOut: boolean;
  stopped: boolean;
  /** What the sandbox stopped, asking to run the command again outside it. */
  sandboxStopped?: string;
  /** The sandbox stopped part of it, and the organization allows no command outside. */
  sandboxBlocked?: true;
}

export type TerminalRunResult = TerminalRun | TerminalRefusal;

export interface TerminalData {
  id: string;
  data: string;
}

export interface TerminalExit {
  id: string;
  /** Null when the main process ended the terminal. */
  exitCode: number | null;
}

// ── Refusals ────────────────────────────────────────────────────────────────────────────────────────────

export const TERMINAL_REFUSAL_CODES = [
  'NO_GRANT',
  'FILES_ONLY',
  'LIMIT',
  'BUSY',
  'INVALID',
  'UNAVAILABLE',
  'APPROVAL',
  'POLICY',
  'COMMANDS_OFF',
] as const;
export type TerminalRefusalCode = (typeof TERMINAL_REFUSAL_CODES)[number];

export interface TerminalRefusal {
  ok: false;
  code: TerminalRefusalCode;
  /** A whole sentence for the person; for "APPROVAL" the question to put to them. */
  error: string;
}

export function terminalRefusal(code: TerminalRefusalCode, error: string): TerminalRefusal {
  return { ok: false, code, error };
}

export const INVALID_REQUEST = terminalRefusal('INVALID', 'That request was not valid.');
/** To a sender that is no trusted page. */
export const NOT_AVAILABLE_HERE = terminalRefusal('UNAVAILABLE', 'Not available here.');
/** In the page, when the main process did not answer. */
export const TERMINAL_UNAVAILABLE = terminalRefusal('UNAVAILABLE', 'The terminal is not available.');
