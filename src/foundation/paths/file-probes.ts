import { constants, statSync } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { errorCode } from '../text/failures.ts';
import { isSamePath } from './path-keys.ts';

/** For every file that others may have put there: opening a named pipe must not block. Windows has no such flag. */
export const READ_NONBLOCKING = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

/** The path exists or may exist, but cannot be looked at. Never to be taken for a missing file. */
export class Uninspectable extends Error {
  override readonly name = 'Uninspectable';

  constructor(cause: unknown) {
    super(errorCode(cause) ?? 'could not inspect', { cause });
  }
}

export function isAbsence(failure: unknown): boolean {
  const code = errorCode(failure);
  return code === 'ENOENT' || code === 'ENOTDIR';
}

export function isNotAbsent(failure: unknown): boolean {
  return !isAbsence(failure);
}

/** What the look (a stat or an lstat) answers, or null when nothing is there. */
export async function probe<Status>(
  look: (path: string) => Promise<Status>,
  path: string,
): Promise<Status | null> {
  try {
    return await look(path);
  } catch (failure) {
    if (isAbsence(failure)) return null;
    throw new Uninspectable(failure);
  }
}

/** A regular file itself: a link to one is not. */
export async function isPlainFile(path: string): Promise<boolean> {
  return (await probe(lstat, path))?.isFile() ?? false;
}

/** A folder, or a link to one. What cannot be looked at is none. */
export function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    status => status.isDirectory(),
    () => false,
  );
}

/** For decisions that must fail closed: only a certain absence answers false. */
export function mayBePresent(file: string, look: (path: string) => unknown = statSync): boolean {
  try {
    look(file);
    return true;
  } catch (failure) {
    return isNotAbsent(failure);
  }
}

/** Device and inode at their full width: rounded to numbers, two files could look like one. */
export interface FileIdentity {
  dev: bigint;
  ino: bigint;
}

export function sameFile(a: FileIdentity, b: FileIdentity): boolean {
  return a.dev === b.dev && a.ino === b.ino;
}

/** The folder is still where it was granted: not moved, deleted or replaced by a link. */
export async function stillResolvesTo(root: string): Promise<boolean> {
  try {
    return isSamePath(await realpath(root), root);
  } catch {
    return false;
  }
}
