import { realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import type { LinkedGit } from '../../executor/contract/messages.ts';
import { probe } from '../../foundation/paths/file-probes.ts';
import { isWithin } from '../../foundation/paths/path-keys.ts';
import type { FolderRead } from './files-host-contract.ts';

/** Where all separate copies lie, below the home folder. */
export const WORKTREE_AREA = ['Larkpin', 'worktrees'] as const;

/** A separate copy of a repository, as it is recorded. */
export interface CopyRecord {
  principal: string;
  /** The conversation that made it. */
  sessionId: string;
  /** The copy's folder. */
  root: string;
  /** The repository's top folder that it was made of. */
  origin: string;
  branch: string;
  /** The origin's branch at that time; null when it was on none. */
  base: string | null;
  linkedGit?: LinkedGit;
  /** Conversations that took the copy over. */
  heirs?: string[];
  /** Its maker no longer has it. */
  ended?: true;
  entries?: CopyEntry[];
}

/** A conversation that moved into a copy. */
export interface CopyEntry {
  sessionId: string;
  /** The folder it came from. */
  from: string;
  /** The grants that the move gave it. */
  copyGrants: string[];
}

export type CopyState =
  { kind: 'known'; changes: number; commits: number; tags?: number } | { kind: 'unknown' };

/** Files that the repository wants in its copies although git ignores them. */
export interface IncludeReport {
  copied: string[];
  skipped: { path: string; reason: string }[];
}

export type CopyMade =
  { ok: true; record: CopyRecord; included?: IncludeReport } | { ok: false; error: string };
export type CopyStep = { ok: true; kept?: string } | { ok: false; error: string };

/**
 * What the folder flows ask of the keeper of separate copies. "unknown" means that a copy could not be looked at
 * just now. The answers from records are snapshots; those that change one answer whether it was saved.
 */
export interface SeparateCopies {
  /** The folder that holds all copies, whether or not it is there; null when the home folder cannot be found. */
  copiesFolder(read?: FolderRead): Promise<string | null>;
  /** The folder itself when a copy can be made of it: a repository's top folder at its own real path. */
  topLevel(folder: string): Promise<string | null>;
  create(origin: string, principal: string, sessionId: string): Promise<CopyMade>;
  state(record: CopyRecord): Promise<CopyState>;
  /** Refuses for a copy that has work. */
  remove(record: CopyRecord): Promise<CopyStep>;
  merge(record: CopyRecord): Promise<CopyStep>;
  /** The conversation's own copy of or at the picked folder. */
  reusable(principal: string, sessionId: string, picked: string): Promise<CopyRecord | 'unknown' | null>;
  /** The person's copy at exactly this folder. */
  copyAt(principal: string, folder: string, read?: FolderRead): Promise<CopyRecord | 'unknown' | null>;

  /** The person's copy that is or holds the folder. */
  recordAt(principal: string, folder: string): CopyRecord | null;
  /** The conversation's copies; with null every copy of the person that some conversation has. */
  recordsOf(principal: string, sessionId: string | null): CopyRecord[];
  /** False only when saving failed. */
  inherit(principal: string, folder: string, sessionId: string): boolean;
  entryOf(
    principal: string,
    sessionId: string,
    copyFolder: string,
  ): (Omit<CopyEntry, 'sessionId'> & { record: CopyRecord }) | null;
  recordEntry(
    principal: string,
    copyFolder: string,
    sessionId: string,
    from: string,
    copyGrants: readonly string[],
  ): boolean;
  forgetEntry(principal: string, copyFolder: string, sessionId: string): boolean;
  release(principal: string, folder: string, sessionId: string): boolean;
}

/** Whether one of these grants is the one that moved the conversation into the copy. */
export function entryHeldBy(
  entry: Pick<CopyEntry, 'copyGrants'> | null | undefined,
  grantIds: readonly string[],
): boolean {
  return entry?.copyGrants.some(id => grantIds.includes(id)) ?? false;
}

/** Sharing the folder would put every separate copy in reach. "unknown" when that could not be looked at. */
export async function holdsAllCopies(
  copies: Pick<SeparateCopies, 'copiesFolder'>,
  root: string,
  read?: FolderRead,
): Promise<boolean | 'unknown'> {
  try {
    const all = await copies.copiesFolder(read);
    if (all === null) return read ? 'unknown' : false;
    if (!isWithin(root, all)) return false;
    const look = () => probe(stat, all);
    return (await (read ? read(look, all) : look())) !== null;
  } catch {
    return 'unknown';
  }
}

/** An app that makes no copies: there are none, and no folder can have one. */
export const noSeparateCopies: SeparateCopies = {
  async copiesFolder(read = look => look()) {
    const home = homedir();
    const found = await read(() => realpath(home), home).catch(() => null);
    return found && path.join(found, ...WORKTREE_AREA);
  },
  topLevel: async () => null,
  create: async () => ({ ok: false, error: 'This app makes no separate copies.' }),
  state: async () => ({ kind: 'unknown' }),
  remove: async () => ({ ok: false, error: 'This app makes no separate copies.' }),
  merge: async () => ({ ok: false, error: 'This app makes no separate copies.' }),
  reusable: async () => null,
  copyAt: async () => null,
  recordAt: () => null,
  recordsOf: () => [],
  inherit: () => true,
  entryOf: () => null,
  recordEntry: () => false,
  forgetEntry: () => true,
  release: () => true,
};
