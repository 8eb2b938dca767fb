/*
 * Decides when work on folders and separate copies may run. Picks queue per person, a step on
 * folders runs while they are held and no terminal or command runs in them, and held() combines
 * both within a copy step. Beside this, a record of ended conversations lets a flow under way find
 * out that its own is gone.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { oneAtATime } from '../../foundation/async/one-at-a-time.ts';
import type { CopySteps } from '../quit/copy-steps.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { StepGates } from './folder-flows-contract.ts';
import type { SeparateCopies } from './separate-copies.ts';

export const COPY_BUSY_WAIT_MS = 30_000;
const RETRY_PAUSE_MS = 1_000;

export interface StepGatesDeps {
  files: Pick<FilesHost, 'holdFolders' | 'rootGrantedAround'>;
  copySteps: Pick<CopySteps, 'asCopyStep'>;
  copies: Pick<SeparateCopies, 'copiesFolder'>;
  /** The folder is there. */
  isFolder(path: string): Promise<boolean>;
  terminalRunningIn(root: string): boolean;
  commandRunningIn(root: string): boolean;
  wait?: (ms: number) => Promise<unknown>;
  now?: () => number;
}

export function createStepGates({
  files,
  copySteps: { asCopyStep },
  copies,
  isFolder,
  terminalRunningIn,
  commandRunningIn,
  wait = delay,
  now = () => performance.now(),
}: StepGatesDeps): Omit<StepGates, 'boundedFolderRead' | 'takePickerLookupHint'> {
  const onePickAtATime = oneAtATime();
  // Per person, the conversations ended singly and how many times all were ended at once. Entries
  // stay for the life of the gates.
  const ended = new Map<string, { sessions: Set<string>; all: number }>();

  const foldersBusy = (folders: readonly string[]) =>
    folders.some(folder => terminalRunningIn(folder) || commandRunningIn(folder));

  async function whileHeld<T>(
    folders: readonly string[],
    step: () => T | PromiseLike<T>,
  ): Promise<T | 'busy'> {
    const deadline = now() + COPY_BUSY_WAIT_MS;
    for (;;) {
      // The busy check runs inside the hold, directly before the step. The hold covers one try
      // only, so the folders are free during the pause.
      const result = await files.holdFolders<T | 'busy'>(folders, () =>
        foldersBusy(folders) ? 'busy' : step(),
      );
      // The deadline is looked at after a try, so at least one is made. A step that itself returns
      // 'busy' is tried again like a busy folder.
      if (result !== 'busy' || now() >= deadline) return result;
      await wait(RETRY_PAUSE_MS);
    }
  }

  return {
    onePickAtATime,
    asCopyStep,
    whileHeld,
    // The copy step is outermost, so a quit also waits for work still queued or waiting for a
    // terminal.
    held: (principal, folders, step) =>
      asCopyStep(() => onePickAtATime(principal, () => whileHeld(folders, step))),
    foldersBusy,

    async copiesInReach() {
      const folder = await copies.copiesFolder();
      return folder !== null && (await isFolder(folder)) && files.rootGrantedAround(folder);
    },

    noteEnded(principal, sessionId) {
      const record = ended.get(principal) ?? { sessions: new Set(), all: 0 };
      ended.set(principal, record);
      // A count and not a flag: a flow compares it with the value it kept at its start, so
      // conversations begun after the deletion are not taken for ended.
      if (sessionId === null) record.all++;
      else record.sessions.add(sessionId);
    },
    allEndedOf: principal => (principal === null ? 0 : (ended.get(principal)?.all ?? 0)),
    conversationEnded(principal, sessionId, allEndedBefore) {
      const record = principal === null ? undefined : ended.get(principal);
      return record !== undefined && (record.sessions.has(sessionId) || record.all !== allEndedBefore);
    },
  };
}
