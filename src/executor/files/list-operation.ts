/*
 * Lists one folder as items that carry the service's own paths, or answers that the result is too
 * large. The folder is resolved, read, sorted and looked at in batches, then checked for change
 * before the answer is built. A naming function is chosen once from the arguments and handed to
 * itemsOf, which applies it to every entry it keeps. At the top of the first folder the added
 * folders follow as further items.
 */
import type { Stats } from 'node:fs';
import { lstat, stat } from 'node:fs/promises';
import { posix } from 'node:path';
import { FOLDER_MOUNT_PREFIX, primaryFolderPath } from '../../bridge/files/workspace-paths.ts';
import { listDirStrict } from '../../foundation/files/list-dir.ts';
import { isSamePath } from '../../foundation/paths/path-keys.ts';
import { comparePy } from '../../foundation/text/compare-py.ts';
import { MAX_RESULT_BYTES, refuse, tooLargeEnvelope } from '../contract/envelope.ts';
import { inUnmovedFolder } from '../folder-paths.ts';
import type { Operation, OperationServices } from '../operation.ts';
import { ANY_BYTES, mimeTypeOf } from './mime-type.ts';
import { pathToRead, resolvedPath, unchanged } from './named-path.ts';

interface ListItem {
  name: string;
  /** As the service names it. */
  rel_path: string;
  is_dir: boolean;
  is_symlink: boolean;
  bytes: number;
  mime: string;
}

const FOLDER_TYPE = 'inode/directory';
/**
 * Takes 80 bytes as JSON, so a million bytes would allow 12,500 entries. `is_dir` is true because
 * that is a byte shorter than false; an entry cannot be both a folder and a link.
 */
const SMALLEST_ITEM: ListItem = {
  name: 'x',
  rel_path: 'x',
  is_dir: true,
  is_symlink: false,
  bytes: 0,
  mime: '',
};
/** More could not be sent, however short their names are. */
const LIST_DIR_ENTRIES = Math.ceil(MAX_RESULT_BYTES / jsonBytes(SMALLEST_ITEM));
/** Entries looked at side by side. */
const LOOK_BATCH = 256;

export function createListOperation({ folders, platform }: Pick<OperationServices, 'folders' | 'platform'>) {
  const fs_list_dir: Operation = async (ctx, sessionId, args) => {
    // The answer repeats `primary_paths` only if the caller sent it, and only a literal true
    // switches it on.
    const asked = Object.hasOwn(args, 'primary_paths');
    const primaryPaths = asked && args.primary_paths === true;
    const inFirstFolder = args.area === 'root' && args.folder === undefined;

    const written = args.rel_dir;
    if (typeof written !== 'string') return refuse('path must be a string');
    const dir = await pathToRead(folders, ctx, sessionId, args, written);
    // Follows links, so a link to a folder can be listed, whereas the entries inside are looked at
    // with lstat.
    const there = await stat(dir.absolute, { bigint: true }).catch(() => refuse(`dir not found: ${written}`));
    if (!there.isDirectory()) refuse(`not a directory: ${written}`);

    const pathOf = primaryPaths && inFirstFolder ? primaryPathIn(written, platform) : pathIn(written);
    const items = await inUnmovedFolder(dir.absolute, at => itemsOf(at, pathOf, ctx.signal));
    if (!items) return tooLargeEnvelope('fs_list_dir');
    // Comes after the reading, so that items from a folder that was replaced meanwhile are not
    // returned.
    await unchanged(dir, there);

    const atTop = inFirstFolder && dir.inside === written && isSamePath(dir.absolute, dir.root);
    const mounts = atTop ? folders.addedMounts(ctx) : [];
    const firstFolder = atTop ? ctx.used.at(-1)?.folder : undefined;
    return {
      ok: true,
      dir: primaryPaths && inFirstFolder ? normalised(written, platform) : written,
      resolved_path: resolvedPath(dir),
      ...(asked && { primary_paths: primaryPaths }),
      ...(firstFolder !== undefined && { first_folder: firstFolder }),
      items: [...(primaryPaths ? items : withoutMounted(items, mounts)), ...mounts.map(mountItem)],
    };
  };

  return { fs_list_dir };
}

/** Null when the items could not be sent in one result. */
async function itemsOf(
  at: (name: string) => string,
  pathOf: (name: string) => string,
  signal?: AbortSignal,
): Promise<ListItem[] | null> {
  // Asks for one entry beyond the limit: if it arrives, the folder holds too many and nothing
  // needs to be looked at.
  const entries = await listDirStrict(at('.'), LIST_DIR_ENTRIES + 1, signal);
  if (entries.length > LIST_DIR_ENTRIES) return null;
  const names = sortedNames(entries);
  const items: ListItem[] = [];
  let bytes = 0;
  for (let start = 0; start < names.length; start += LOOK_BATCH) {
    signal?.throwIfAborted();
    const batch = names.slice(start, start + LOOK_BATCH);
    // A failed look gives null instead of dropping out, which keeps each status at the index of
    // its name in the batch.
    const statuses = await Promise.all(batch.map(name => lstat(at(name)).catch(() => null)));
    for (const [index, status] of statuses.entries()) {
      // Removed meanwhile.
      if (!status) continue;
      const item = itemOf(batch[index]!, pathOf, status);
      bytes += jsonBytes(item);
      if (bytes > MAX_RESULT_BYTES) return null;
      items.push(item);
    }
  }
  return items;
}

/** As Python sorts them, without regard to letter case. */
function sortedNames(entries: readonly { name: string }[]): string[] {
  // Keys are made once per name rather than in each comparison: README, app and Zed come out as
  // app, README, Zed. Names that differ only in case keep the order in which they were read.
  return entries
    .map(({ name }) => ({ name, key: name.toLowerCase() }))
    .sort((a, b) => comparePy(a.key, b.key))
    .map(({ name }) => name);
}

/**
 * The status comes from lstat, so a link to a folder has `is_dir` false. A type known from the
 * name goes before the folder type.
 */
function itemOf(name: string, pathOf: (name: string) => string, status: Stats): ListItem {
  const isFolder = status.isDirectory();
  return {
    name,
    rel_path: pathOf(name),
    is_dir: isFolder,
    is_symlink: status.isSymbolicLink(),
    bytes: status.size,
    mime: mimeTypeOf(name) ?? (isFolder ? FOLDER_TYPE : ANY_BYTES),
  };
}

// ── Added folders, listed beside the first folder's files ───────────────────────────────────────────────

function mountItem(mount: string): ListItem {
  return { name: mount, rel_path: mount, is_dir: true, is_symlink: false, bytes: 0, mime: FOLDER_TYPE };
}

/**
 * An added folder `Docs` hides the first folder's own `docs`. The caller skips this for
 * `primary_paths`, where both are listed.
 */
function withoutMounted(items: ListItem[], mounts: readonly string[]): ListItem[] {
  const taken = new Set(mounts.map(mount => mount.toLowerCase()));
  return taken.size === 0 ? items : items.filter(({ name }) => !taken.has(name.toLowerCase()));
}

// ── How the service names an entry ──────────────────────────────────────────────────────────────────────

function pathIn(dir: string): (name: string) => string {
  // Empty and `.` segments drop out but `..` stays: `./a//b/` gives the prefix `a/b/`, and `.`
  // gives none.
  const above = dir.split('/').filter(segment => segment !== '' && segment !== '.');
  const prefix = above.map(segment => `${segment}/`).join('');
  return name => prefix + name;
}

/** Told apart from the added folders' paths where it begins with their mark. */
function primaryPathIn(dir: string, platform: NodeJS.Platform): (name: string) => string {
  const folder = normalised(dir, platform);
  return name => {
    const path = posix.join(folder, name);
    // Nearly every name: spares the check below.
    if (!path.startsWith(FOLDER_MOUNT_PREFIX)) return path;
    try {
      return primaryFolderPath(path);
    } catch (failure) {
      // Only a RangeError becomes a refusal about the arguments; any other error is passed on
      // unchanged.
      if (!(failure instanceof RangeError)) throw failure;
      return refuse(failure.message, { code: 'INVALID_ARGUMENTS' });
    }
  };
}

function normalised(dir: string, platform: NodeJS.Platform): string {
  // On Windows `a\b\` becomes `a/b`; elsewhere a backslash is an ordinary character in a name and
  // stays. An empty path becomes `.`, and a lone `/` keeps its slash.
  const plain = posix.normalize(platform === 'win32' ? dir.replaceAll('\\', '/') : dir);
  return plain.length > 1 && plain.endsWith('/') ? plain.slice(0, -1) : plain;
}

/**
 * Counts encoded bytes, not characters: `é` in a name takes two.
 */
function jsonBytes(item: ListItem): number {
  return Buffer.byteLength(JSON.stringify(item), 'utf8');
}
