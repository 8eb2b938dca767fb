import { type Dirent, readdirSync } from 'node:fs';
import { sep } from 'node:path';
import { typedSync } from '../../foundation/files/list-dir.ts';
import { statusOf } from './search-root.ts';

export interface WalkedFolder {
  path: string;
  /** Sub-folders and links to folders. Who receives them may sort or shorten the list before the walk goes on. */
  folders: Dirent[];
  /** Everything else, links to files among it. */
  others: Dirent[];
}

/**
 * Goes through a folder as Python's os.walk does: each sub-folder's whole tree before the next sub-folder. Links to
 * folders are told and never entered; what cannot be listed is passed over.
 */
export function* pyWalk(top: string): Generator<WalkedFolder> {
  const ahead = [top];
  for (let path = ahead.pop(); path !== undefined; path = ahead.pop()) {
    const entries = entriesOf(path);
    if (!entries) continue;
    const folder: WalkedFolder = { path, folders: [], others: [] };
    for (const entry of entries) (leadsToFolder(path, entry) ? folder.folders : folder.others).push(entry);
    yield folder;
    for (const entry of folder.folders.reverse()) {
      if (!entry.isSymbolicLink()) ahead.push(pathIn(path, entry.name));
    }
  }
}

/** The path of an entry of a folder. A search makes too many of them to normalise each. */
export function pathIn(folder: string, name: string): string {
  return folder.endsWith(sep) ? folder + name : folder + sep + name;
}

/** In one call per folder: half the time of a search by name goes into listing. */
function entriesOf(folder: string): Dirent[] | null {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    const typed = entries.map(entry => typedSync(folder, entry));
    return typed.includes(null) ? null : (typed as Dirent[]);
  } catch {
    return null;
  }
}

function leadsToFolder(folder: string, entry: Dirent): boolean {
  if (!entry.isSymbolicLink()) return entry.isDirectory();
  return statusOf(pathIn(folder, entry.name))?.isDirectory() ?? false;
}
