/*
 * Builds the refusals once, when the module loads, as shared objects: changing a field of one
 * would change it for everyone who answers with it. Several share a code, so the sentence in
 * `error` is what tells them apart. Only the question about a folder is built at each call.
 */
import { visibleFileName } from '../visible-text.ts';
import { MAX_RUNS_PER_WINDOW, MAX_TERMINALS_PER_WINDOW, terminalRefusal } from './contract.ts';

/** Why the main process opens no terminal or runs no command: every fixed refusal that a person can read. */

export const NO_GRANT = terminalRefusal(
  'NO_GRANT',
  'This conversation has no folder on this computer in this window. Choose its folder first.',
);
export const FILES_ONLY = terminalRefusal(
  'FILES_ONLY',
  'This conversation works in the cloud, so its folder is shared for reading files only and no terminal runs in it.',
);
/**
 * Shares 'BUSY' with `RUN_BUSY`, though this one is about the folder and that one about a run.
 */
export const COPY_STEP = terminalRefusal(
  'BUSY',
  'Dovra is making, merging or removing a separate copy of this folder. Open the terminal again in a moment.',
);
export const RUN_BUSY = terminalRefusal('BUSY', 'That command is already running.');
/**
 * The number comes from the contract's limit, so the sentence now says "at most 4" and follows
 * when the limit changes.
 */
export const OPEN_LIMIT = terminalRefusal(
  'LIMIT',
  `Close a terminal first: one window holds at most ${MAX_TERMINALS_PER_WINDOW}.`,
);
export const RUN_LIMIT = terminalRefusal(
  'LIMIT',
  `Wait for a command to finish: one window runs at most ${MAX_RUNS_PER_WINDOW}.`,
);

export const COMMANDS_POLICY = terminalRefusal(
  'POLICY',
  'Your organization has turned off commands on this computer, and the terminal runs them.',
);
export const FORBIDDEN_POLICY = terminalRefusal(
  'POLICY',
  'Your organization forbids some commands on this computer, so Dovra runs no command you type here. Ask Dovra to run it instead.',
);
/**
 * This one concerns a whole terminal, while `OUTSIDE_POLICY` concerns a single command.
 */
export const TERMINAL_POLICY = terminalRefusal(
  'POLICY',
  'Your organization keeps commands on this computer inside the sandbox, and the terminal runs outside it.',
);
export const OUTSIDE_POLICY = terminalRefusal(
  'POLICY',
  'Your organization keeps commands on this computer inside the sandbox, so this command cannot run outside it.',
);
/**
 * Has a code of its own, apart from 'POLICY', because here the person can turn the setting on
 * themselves.
 */
export const COMMANDS_OFF = terminalRefusal(
  'COMMANDS_OFF',
  'Turn on "Let Dovra run commands on this computer" in the Larkpin menu first: the terminal runs commands here.',
);

/**
 * These three carry the same code as the contract's `TERMINAL_UNAVAILABLE`, which stands in when
 * no usable answer came.
 */
export const QUITTING = terminalRefusal('UNAVAILABLE', 'This app is quitting.');
export const START_FAILED = terminalRefusal('UNAVAILABLE', 'The terminal could not start on this computer.');
export const RUN_FAILED = terminalRefusal('UNAVAILABLE', 'The command could not run on this computer.');

/** The question before a shell opens outside the sandbox, with the folder's name as the disk has it. */
export function openQuestion(folderName: string) {
  // A question travels as a refusal: `ok` is false, and the code 'APPROVAL' marks `error` as
  // something to ask. The name is made visible first, so a hidden direction mark in it cannot
  // reorder the sentence the person agrees to.
  return terminalRefusal(
    'APPROVAL',
    `Open your own terminal in ${visibleFileName(folderName)}? It runs your shell as you, outside the sandbox, so what you type there can change files outside the folder and reach any host.`,
  );
}
