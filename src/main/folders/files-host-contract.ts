import type {
  FilesCallRequest,
  FilesCallResult,
  FilesGrantView,
  FilesState,
} from '../../bridge/files/contract.ts';
import type { LinkedGit } from '../../executor/contract/messages.ts';

/**
 * The main process's one record of which folders each window's signed-in person shared with which conversation.
 * A window is named by its owner id (its page's id), a person by the principal key, a conversation by its session
 * id. Every grant lives in memory only.
 *
 * Who waits while a person decides or a disk answers takes both generations first and compares them afterwards:
 * the window may by then belong to another person or show another document.
 */
export interface FilesHost {
  // ── Who is signed in to a window ──────────────────────────────────────────────────────────────────────
  /** The one answer to who is signed in there; null for nobody. */
  principalOf(owner: number): string | null;
  /** New at every change of the window's person, also back to an earlier one; null for nobody. */
  principalGeneration(owner: number): number | null;
  documentGeneration(owner: number): number;
  documentChanged(owner: number): void;
  /** Drops every grant of the window when the person changes. The change holds at once, before this settles. */
  setPrincipal(owner: number, principal: string | null): Promise<void>;
  /** The window closed: it is never served again. */
  dropOwner(owner: number): Promise<void>;

  // ── Grants of one window ──────────────────────────────────────────────────────────────────────────────
  getState(owner: number): Promise<FilesState>;
  /** Null for every refusal; `folderGrantRefusal` and `sessionHasFolderElsewhere` tell the person why. */
  addGrant(wish: GrantWish): Promise<FilesGrantView | null>;
  /** Without `remember` the conversation gets the folder back at its next restore. */
  revokeGrant(owner: number, grantId: string, options?: { remember?: boolean }): void;
  /** By session id, each conversation's in the order they were stored. */
  sessionGrants(owner: number): ReadonlyMap<string, readonly SessionGrantRef[]>;
  /** The conversation can take no further folder in this window. */
  sessionHasFolderElsewhere(owner: number, sessionId: string, filesOnly: boolean): boolean;
  /** Another conversation of the window's person, in any window, has a folder that overlaps this one. */
  folderOpenElsewhere(owner: number, sessionId: string, root: string): boolean;
  /** One of the page's two local-file tools. */
  call(owner: number, request: FilesCallRequest): Promise<FilesCallResult>;

  // ── Grants of one person, in all windows ──────────────────────────────────────────────────────────────
  /** The conversation's, in the order they were stored. */
  conversationGrants(principal: string, sessionId: string): SessionGrantRef[];
  /** With null every conversation of the person; otherwise also its sub-agents'. Answers whose grants went. */
  revokeSessionGrants(principal: string, sessionId: string | null): string[];
  /** The conversation has exactly this folder, and not for files only. */
  sessionHolds(principal: string, sessionId: string, root: string): boolean;
  /** The conversation has another folder that overlaps this one. */
  sessionFolderAround(principal: string, sessionId: string, root: string): boolean;
  /** Replaces a folder by its separate copy, or back, in the same place. Empty when nothing moved. */
  moveSessionFolder(principal: string, sessionId: string, move: FolderMove): Promise<FilesGrantView[]>;
  /** Gives a sub-agent's conversation the copy. Empty when it was not given. */
  shareSessionFolder(
    principal: string,
    sessionId: string,
    subAgentSessionId: string,
    move: FolderMove,
  ): Promise<FilesGrantView[]>;

  // ── Folders, whoever has them ─────────────────────────────────────────────────────────────────────────
  /** Some grant's folder holds the path or lies in it. */
  rootGranted(path: string): boolean;
  /** Some grant's folder is the path or holds it. */
  rootGrantedAround(path: string): boolean;
  /** As `rootGranted`, over every folder ever granted on this computer. */
  rootEverGranted(path: string): boolean;
  everGrantedRoots(): EverGrantedRoots;

  // ── Folder holds ──────────────────────────────────────────────────────────────────────────────────────
  /**
   * Runs the step while no command, write, terminal or new grant starts in these folders; "busy", without running
   * it, when a device command is at work there. A hold inside a hold of the same folder waits for itself for ever.
   */
  holdFolders<T>(roots: readonly string[], step: () => T | PromiseLike<T>): Promise<T | 'busy'>;
  /** A folder that overlaps this one is held. */
  writingIn(root: string): boolean;

  // ── The organization's policy ─────────────────────────────────────────────────────────────────────────
  /** Judges every grant again. Answers the conversations to restore once the policy can be read. */
  enforcePolicy(): Promise<SetAside[]>;
  /** The conversation ended (null: all of the person's): what was set aside for it does not come back. */
  forgetHeld(principal: string, sessionId: string | null): void;

  /** The app ends. */
  dispose(): Promise<void>;
}

/** A grant as other hosts read it. */
export interface SessionGrantRef {
  /** 32 lower-case hex digits; new whenever the folder is granted, moved or shared. */
  id: string;
  /** The folder's own real path. */
  root: string;
  /** The folder's mount name in this conversation. */
  name: string;
  /** Nothing but the page's local-file tools works in the folder. */
  filesOnly?: true;
  /** The git directories of a separate copy, vouched for by who made it. */
  linkedGit?: LinkedGit;
  /** Orders a conversation's folders; the lowest is its primary one. */
  grantedAt: number;
}

/** One folder for one conversation in one window. */
export interface GrantWish {
  owner: number;
  sessionId: string;
  /** As picked or remembered; its real path is granted. */
  folder: string;
  filesOnly?: boolean;
  linkedGit?: LinkedGit | undefined;
  /** The `principalGeneration` under which the folder was asked for. */
  principalGeneration?: number | undefined;
  /** The `documentGeneration` in which it was asked for. */
  documentGeneration?: number | undefined;
  /** The folder comes back to its conversation, under this mount name if it is free. */
  restore?: { name?: string | undefined };
  /** Bounds every look at the disk. */
  read?: FolderRead | undefined;
}

/** Runs one look at the disk within a bound; `folder` is the one it concerns, by default the reader's own. */
export type FolderRead = <T>(look: () => Promise<T>, folder?: string) => Promise<T>;

export interface FolderMove {
  from: string;
  /** Must be its own real path. */
  to: string;
  linkedGit?: LinkedGit | undefined;
  signal?: AbortSignal | undefined;
}

export interface EverGrantedRoots {
  roots: string[];
  /** False when folders of earlier runs could not be read, or one of this run is not saved yet. */
  complete: boolean;
}

/** A conversation whose folders wait for the policy to be read. */
export interface SetAside {
  owner: number;
  sessionId: string;
  roots: string[];
}
