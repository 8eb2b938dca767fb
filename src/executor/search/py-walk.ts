import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import { listDirSync } from '../../foundation/files/list-dir.ts';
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
    const entries = listDirSync(path);
    if (!entries) continue;
    const folder: WalkedFolder = { path, folders: [], others: [] };
    for (const entry of entries) (leadsToFolder(path, entry) ? folder.folders : folder.others).push(entry);
    yield folder;
    for (const entry of folder.folders.reverse()) {
      if (!entry.isSymbolicLink()) ahead.push(join(path, entry.name));
    }
  }
}

function leadsToFolder(folder: string, entry: Dirent): boolean {
  if (!entry.isSymbolicLink()) return entry.isDirectory();
  return statusOf(join(folder, entry.name))?.isDirectory() ?? false;
}
