import { constants } from 'node:fs';
import { type FileHandle, link, lstat, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { abortableDelay } from '../async/retry-with-backoff.ts';
import { type FileIdentity, sameFile } from '../paths/file-probes.ts';
import { errorCode } from '../text/failures.ts';
import { mayPassSoon, renameWaitMs } from './rename-refusals.ts';
import { tempBeside } from './temp-names.ts';

/**
 * Writes that are never seen half done: the bytes go into a temporary file beside the target, reach the disk, and
 * move into place in one step. After a crash the target holds the old content or the new.
 */

/** Runs when the new content is complete, just before it becomes visible; throws to stop the write. */
export type CommitCheck = () => unknown;

export type FileData = string | Uint8Array;

/** The two things that differ on Windows, where another program may hold the target open. */
export interface RenameSystem {
  platform: NodeJS.Platform;
  rename(from: string, to: string): Promise<void>;
}

const RENAME_ATTEMPTS = 600;
const thisSystem: RenameSystem = { platform: process.platform, rename };

/** Replaces or creates the file. A replaced file keeps its permission bits; a link is replaced, not followed. */
export async function replaceAtomically(
  target: string,
  data: FileData,
  commit?: CommitCheck,
  system = thisSystem,
): Promise<void> {
  const temp = tempBeside(target);
  const oldMode = await permissionsOf(target);
  const handle = await open(temp, 'wx', (oldMode ?? 0o666) & 0o666);
  try {
    await complete(handle, async () => {
      await handle.writeFile(data);
      if (oldMode !== null) await handle.chmod(oldMode);
    });
    await renameOver(temp, target, commit, system);
  } catch (failure) {
    await removeOwn(temp);
    throw failure;
  }
  await flushFolder(target);
}

/** Creates the file only if nothing stands there; false otherwise. It is visible while it is being written. */
export async function createExclusively(
  target: string,
  data: FileData,
  commit?: CommitCheck,
  mode = 0o666,
): Promise<boolean> {
  await commit?.();
  const handle = await openNew(target, mode);
  if (!handle) return false;
  let made: FileIdentity | undefined;
  try {
    await complete(handle, async () => {
      made = await handle.stat({ bigint: true });
      await handle.writeFile(data);
    });
  } catch (failure) {
    if (made && (await isStill(target, made))) await removeOwn(target);
    throw failure;
  }
  await flushFolder(target);
  return true;
}

/** Like `createExclusively`, but the file appears only when it is complete. */
export async function createAtomically(
  target: string,
  data: FileData,
  commit?: CommitCheck,
  mode = 0o600,
): Promise<boolean> {
  const temp = tempBeside(target);
  const handle = await open(temp, 'wx', mode);
  try {
    await complete(handle, () => handle.writeFile(data));
    await commit?.();
    return await linkNew(temp, target);
  } finally {
    if (!(await removeOwn(temp))) await flushFolder(target);
  }
}

/** Moves a complete temporary file over the target, waiting while Windows reports it in use. */
export async function renameOver(
  temp: string,
  target: string,
  commit?: CommitCheck,
  system = thisSystem,
): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    await commit?.();
    try {
      return await system.rename(temp, target);
    } catch (failure) {
      const last = attempt + 1 >= RENAME_ATTEMPTS;
      if (last || !mayPassSoon(failure, system.platform) || !(await isFileOrAbsent(target))) throw failure;
    }
    await abortableDelay(renameWaitMs(attempt));
  }
}

/** Removes a file, which may be gone already; true when the removal did not fail. */
export async function removeOwn(file: string): Promise<boolean> {
  try {
    await rm(file, { force: true });
  } catch {
    return false;
  }
  await flushFolder(file);
  return true;
}

/** Makes the names in the folder that holds the path last through a power cut. Never fails a write. */
export async function flushFolder(path: string): Promise<void> {
  if (process.platform === 'win32') return;
  try {
    const folder = await open(dirname(path), constants.O_RDONLY);
    await folder.sync().finally(() => folder.close());
  } catch {
    // Some file systems cannot flush a folder.
  }
}

/** Writes, flushes to the disk and closes; the handle is closed whatever fails. */
async function complete(handle: FileHandle, write: () => Promise<void>): Promise<void> {
  try {
    await write();
    await handle.sync();
  } catch (failure) {
    await handle.close().catch(() => {});
    throw failure;
  }
  await handle.close();
}

async function openNew(target: string, mode: number): Promise<FileHandle | null> {
  try {
    return await open(target, 'wx', mode);
  } catch (failure) {
    if (errorCode(failure) === 'EEXIST') return null;
    throw failure;
  }
}

async function linkNew(temp: string, target: string): Promise<boolean> {
  try {
    await link(temp, target);
    return true;
  } catch (failure) {
    if (errorCode(failure) === 'EEXIST') return false;
    throw failure;
  }
}

async function permissionsOf(target: string): Promise<number | null> {
  const there = await stat(target).catch(() => null);
  return there?.isFile() ? there.mode & 0o777 : null;
}

async function isStill(target: string, made: FileIdentity): Promise<boolean> {
  const there = await lstat(target, { bigint: true }).catch(() => null);
  return Boolean(there?.isFile() && sameFile(there, made));
}

async function isFileOrAbsent(target: string): Promise<boolean> {
  try {
    return (await stat(target)).isFile();
  } catch (failure) {
    return errorCode(failure) === 'ENOENT';
  }
}
