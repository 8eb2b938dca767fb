import { type Dir, type Dirent, lstatSync, opendirSync, type Stats } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { untilAborted } from '../async/until-aborted.ts';

/**
 * Listings in the operating system's order. Each entry answers its type tests as an lstat would, also on file
 * systems that store no types in the folder.
 */

/** Entries fetched from the operating system per read. */
export const LIST_BATCH = 1024;

const TYPE_TESTS = [
  'isFile',
  'isDirectory',
  'isSymbolicLink',
  'isFIFO',
  'isSocket',
  'isBlockDevice',
  'isCharacterDevice',
] as const;

/** At most `max` entries, or null on any failure: never a part of a listing. */
export function listDirSync(folder: string, max = Number.POSITIVE_INFINITY): Dirent[] | null {
  let dir: Dir | undefined;
  try {
    dir = opendirSync(folder, { bufferSize: LIST_BATCH });
    const entries: Dirent[] = [];
    while (entries.length < max) {
      const read = dir.readSync();
      if (!read) break;
      const entry = typedSync(folder, read);
      if (!entry) return null;
      entries.push(entry);
    }
    return entries;
  } catch {
    return null;
  } finally {
    try {
      dir?.closeSync();
    } catch {
      // The listing is complete or refused already.
    }
  }
}

/** At most `max` entries; fails with the system's error, or with the abort reason as soon as the signal aborts. */
export function listDirStrict(
  folder: string,
  max = Number.POSITIVE_INFINITY,
  signal?: AbortSignal,
): Promise<Dirent[]> {
  // Raced as a whole: a race per entry would cost more than the reading. The listing closes its folder itself,
  // however late the folder opens.
  return untilAborted(listed(), signal);

  async function listed() {
    const entries: Dirent[] = [];
    if (signal?.aborted) return entries;
    const dir = await opendir(folder, { bufferSize: LIST_BATCH });
    try {
      while (entries.length < max && !signal?.aborted) {
        const read = await dir.read();
        if (!read) break;
        entries.push(hasKnownType(read) ? read : await typedAsync(folder, read));
      }
      return entries;
    } finally {
      await closeQuietly(dir);
    }
  }
}

/** Like `listDirStrict`, with null for every failure but an abort. */
export async function listDir(folder: string, max?: number, signal?: AbortSignal): Promise<Dirent[] | null> {
  try {
    return await listDirStrict(folder, max, signal);
  } catch (failure) {
    if (signal?.aborted) throw failure;
    return null;
  }
}

/**
 * Hands over one entry after another while the folder stays open, so that the visitor may remove or enter what it was
 * given. False when the folder or one of its entries cannot be read.
 */
export async function forEachEntry(
  folder: string,
  visit: (entry: Dirent) => unknown,
  signal?: AbortSignal,
): Promise<boolean> {
  let dir: Dir | undefined;
  try {
    dir = await untilAborted(opendir(folder, { bufferSize: LIST_BATCH }), signal, closeQuietly);
  } catch (failure) {
    return unreadable(failure, signal);
  }
  try {
    for (;;) {
      let entry: Dirent | null;
      try {
        const read = await untilAborted(dir.read(), signal);
        entry = read && (hasKnownType(read) ? read : await untilAborted(typedAsync(folder, read), signal));
      } catch (failure) {
        return unreadable(failure, signal);
      }
      if (!entry) return true;
      await visit(entry);
    }
  } finally {
    await closeQuietly(dir);
  }
}

export function hasKnownType(entry: Dirent): boolean {
  return TYPE_TESTS.some(test => entry[test]());
}

/** The same entry, its type tests answered by a status of its own path; null without one. */
export function typed(entry: Dirent, status: Stats | null | undefined): Dirent | null {
  if (!status) return null;
  const view: Dirent = Object.create(entry);
  for (const test of TYPE_TESTS) view[test] = () => status[test]();
  return view;
}

export function typedSync(folder: string, entry: Dirent): Dirent | null {
  if (hasKnownType(entry)) return entry;
  try {
    return typed(entry, lstatSync(join(folder, entry.name)));
  } catch {
    return null;
  }
}

export async function typedAsync(folder: string, entry: Dirent): Promise<Dirent> {
  return hasKnownType(entry) ? entry : typed(entry, await lstat(join(folder, entry.name)))!;
}

function unreadable(failure: unknown, signal?: AbortSignal): false {
  if (signal?.aborted) throw failure;
  return false;
}

async function closeQuietly(dir: Dir): Promise<void> {
  await dir.close().catch(() => {});
}
