import type { FilesGrantView, FilesOpenRequest, FilesRefusal } from '../../bridge/files/contract.ts';
import type { PageContents } from '../../platform/contract.ts';
import type { FolderRead } from './files-host-contract.ts';

/** What a page's requests about folders set off. The arguments are checked and the window is known by then. */
export interface FolderFlows {
  requestGrant(
    owner: number,
    sessionId: string,
    wishes: { filesOnly: boolean; separateCopy: boolean },
  ): Promise<FilesGrantView | null>;
  copyGrant(owner: number, fromSessionId: string, toSessionId: string): Promise<FilesGrantView | null>;
  restoreFolders(owner: number, sessionId: string): Promise<boolean>;
  /**
   * Restores the conversation's folders when the organization's policy is next read. Those that it had until now come
   * back even if another conversation has them too: the person shared them with both.
   */
  restoreOnceRead(owner: number, sessionId: string, hadUntilNow?: readonly string[]): void;
  revokeGrant(owner: number, grantId: string): Promise<void> | void;
  /** Null ends every conversation of the person. */
  endConversation(owner: number, sessionId: string | null): Promise<void> | void;
  openInDefaultApp(
    owner: number,
    request: FilesOpenRequest,
    /** The page that asked is still there. */
    senderLive: () => boolean,
  ): Promise<{ ok: true } | FilesRefusal>;
}

/** The questions that the main process asks in a window's page, as the window registry and the page use them. */
export interface PageQuestions {
  /** The page shows questions from now on, or no longer. */
  listen(owner: number, listening: boolean): void;
  answer(owner: number, questionId: string, answer: unknown): void;
  /** What the page was asked reads as no answer; it stays registered. */
  withdrawAll(owner: number): void;
  pageGone(owner: number): void;
}

/** The windows whose pages ask about folders. */
export interface FilesWindows {
  owners: ReadonlySet<number>;
  /** Their present page shows questions about ended conversations. */
  endingPages: ReadonlySet<number>;
  /** Their present page answers requests itself. */
  holdingPages: ReadonlySet<number>;
  /** Registers the window at its first request; answers its owner id. */
  trackFilesOwner(contents: PageContents): number;
}

/**
 * Keeps the long flows over the same folders apart. They nest in one order: `asCopyStep` around `onePickAtATime`
 * around `whileHeld`; `held` is the three together. Never take the person's queue inside itself, nor a hold inside
 * a hold: both wait for themselves.
 */
export interface StepGates {
  /** The person's queue of picks, restores, steps on copies and moves. */
  onePickAtATime<T>(principal: string, work: () => T | PromiseLike<T>): Promise<T>;
  /** "busy" at once while a quit is pending; a quit waits for the steps under way. */
  asCopyStep<T>(step: () => Promise<T>): Promise<T | 'busy'>;
  /** "busy" when a command or terminal is still at work in the folders after half a minute. */
  whileHeld<T>(folders: readonly string[], step: () => T | PromiseLike<T>): Promise<T | 'busy'>;
  held<T>(principal: string, folders: readonly string[], step: () => T | PromiseLike<T>): Promise<T | 'busy'>;
  /** A terminal, a device command or a device write is at work in one of the folders. */
  foldersBusy(folders: readonly string[]): boolean;
  /** Some conversation has the folder that holds all separate copies. */
  copiesInReach(): Promise<boolean>;

  /** The person deleted the conversation (null: all of them). */
  noteEnded(principal: string, sessionId: string | null): void;
  /** To be taken when a flow starts and given to `conversationEnded` when its grant has landed. */
  allEndedOf(principal: string | null): number;
  conversationEnded(principal: string | null, sessionId: string, allEndedBefore: number): boolean;

  /** Windows: a reader with a budget of its own for a remembered folder, which may lie on a dead share. */
  boundedFolderRead(
    owner: number,
    principalGeneration: number | null,
    documentGeneration: number,
    folder: string,
  ): FolderRead | undefined;
  /** The path key of a folder whose look has just run out of time: the picker does not open there. */
  takePickerLookupHint(
    owner: number,
    principalGeneration: number | null,
    documentGeneration: number,
  ): string | undefined;
}
