import type { Dirent } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { untilAborted } from '../async/until-aborted.ts';
import { listDir } from './list-dir.ts';

export interface WalkBound {
  /** The most entries to read in all, of every kind and depth. */
  entries: number;
  signal?: AbortSignal | undefined;
  /** What an earlier walk remembers of a folder that has not changed; null lists it afresh. */
  known?: (folder: string) => RememberedListing | null | Promise<RememberedListing | null>;
}

export interface RememberedListing {
  /** How many entries the folder holds. */
  entries: number;
  /** The full paths of its sub-folders. */
  dirs: string[];
}

/** "clear": everything was visited. "found": a visitor ended the walk. "exhausted": there is more than the bound. */
export type WalkVerdict = 'clear' | 'found' | 'exhausted' | 'unreadable' | 'aborted';

/** A visitor that answers true ends the walk. */
export type FolderVisitor = (folder: string, entries: Dirent[]) => unknown;

/** Visits a folder and everything below it, one depth after another. Links to folders are seen, never entered. */
export async function walkTree(root: string, bound: WalkBound, visit: FolderVisitor): Promise<WalkVerdict> {
  try {
    return await walk(root, bound, visit);
  } catch (failure) {
    if (bound.signal?.aborted) return 'aborted';
    throw failure;
  }
}

async function walk(root: string, bound: WalkBound, visit: FolderVisitor): Promise<WalkVerdict> {
  const { signal, known } = bound;
  const queue = [root];
  let read = 0;

  for (const folder of queue) {
    // The root may itself be a link; a sub-folder must stay what it was when its parent was listed.
    const isRoot = folder === root;
    const identity = isRoot ? false : await untilAborted(sameFolder(folder), signal);
    if (!isRoot && identity === false) return 'unreadable';

    const remembered = known && (await untilAborted(Promise.resolve(known(folder)), signal));
    if (remembered) {
      read += remembered.entries;
      if (read > bound.entries) return 'exhausted';
      for (const dir of remembered.dirs) queue.push(dir);
      continue;
    }

    const entries = await listDir(folder, bound.entries - read + 1, signal);
    if (!entries) return 'unreadable';
    if (!isRoot && (await untilAborted(sameFolder(folder), signal)) !== identity) return 'unreadable';
    read += entries.length;
    if (read > bound.entries) return 'exhausted';
    if ((await untilAborted(Promise.resolve(visit(folder, entries)), signal)) === true) return 'found';
    for (const entry of entries) if (entry.isDirectory()) queue.push(join(folder, entry.name));
  }
  return 'clear';
}

/** The folder's device and inode, or false for a link, for anything else and for what cannot be examined. */
async function sameFolder(folder: string): Promise<string | false> {
  const status = await lstat(folder, { bigint: true }).catch(() => null);
  return status?.isDirectory() ? `${status.dev}:${status.ino}` : false;
}
