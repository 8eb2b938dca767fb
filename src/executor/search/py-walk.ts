import { type Dirent, readdirSync } from 'node:fs';
import { sep } from 'node:path';
import { typedSync } from '../../foundation/files/list-dir.ts';
import { statusOf } from './search-root.ts';

/** What a folder holds; nothing when it cannot be listed whole. */
export interface FolderEntries {
  /** Sub-folders and links to folders. */
  folders: Dirent[];
  /** Everything else, links to files among it. */
  others: Dirent[];
}

export interface WalkedFolder extends FolderEntries {
  path: string;
}

/**
 * Goes through a folder as Python's os.walk does: each sub-folder's whole tree before the next sub-folder. Links to
 * folders are told and never entered; what cannot be listed is passed over. Who receives the folders of a folder may
 * sort or shorten them before the walk goes on.
 */
export function* pyWalk(top: string): Generator<WalkedFolder> {
  const ahead = [top];
  for (let path = ahead.pop(); path !== undefined; path = ahead.pop()) {
    const folder = { path, ...entriesOf(path) };
    yield folder;
    for (const entry of folder.folders.reverse()) {
      if (!entry.isSymbolicLink()) ahead.push(pathIn(path, entry.name));
    }
  }
}

/**
 * Divides the entries of a folder, which may be listed by another path that leads to it. One call lists them all: half
 * the time of a search by name goes into listing.
 */
export function entriesOf(folder: string, listed = folder): FolderEntries {
  const folders: Dirent[] = [];
  const others: Dirent[] = [];
  try {
    for (const read of readdirSync(listed, { withFileTypes: true })) {
      const entry = read.isFile() ? read : typedSync(listed, read);
      if (!entry) return { folders: [], others: [] };
      (leadsToFolder(folder, entry) ? folders : others).push(entry);
    }
    return { folders, others };
  } catch {
    return { folders: [], others: [] };
  }
}

/** The path of an entry of a folder. A search makes too many of them to normalise each. */
export function pathIn(folder: string, name: string): string {
  return folder.endsWith(sep) ? folder + name : folder + sep + name;
}

function leadsToFolder(folder: string, entry: Dirent): boolean {
  if (!entry.isSymbolicLink()) return entry.isDirectory();
  return statusOf(pathIn(folder, entry.name))?.isDirectory() ?? false;
}
