import { type Dirent, readdirSync } from 'node:fs';
import { sep } from 'node:path';
import { typedSync } from '../../foundation/files/list-dir.ts';
import { type HeldPath, notHeld } from '../../foundation/files/pinned-path.ts';
import { heldOrNull, statusOf } from './search-root.ts';

export interface WalkedFolder {
  path: string;
  /** Sub-folders and links to folders. Who receives them may sort or shorten the list before the walk goes on. */
  folders: Dirent[];
  /** Everything else, links to files among it. */
  others: Dirent[];
  /** The folder that was listed, while the walk stays here: a link to another may have taken its place just then. */
  held: HeldPath;
}

/**
 * Goes through a folder as Python's os.walk does: each sub-folder's whole tree before the next sub-folder. Links to
 * folders are told and never entered; what cannot be listed is passed over.
 */
export function* pyWalk(top: string, hold: (folder: string) => HeldPath = notHeld): Generator<WalkedFolder> {
  const ahead = [top];
  for (let path = ahead.pop(); path !== undefined; path = ahead.pop()) {
    const held = heldOrNull(path, hold);
    if (!held) continue;
    try {
      const folder: WalkedFolder = { path, folders: [], others: [], held };
      for (const entry of entriesOf(held.path) ?? []) {
        (leadsToFolder(path, entry) ? folder.folders : folder.others).push(entry);
      }
      yield folder;
      for (const entry of folder.folders.reverse()) {
        if (!entry.isSymbolicLink()) ahead.push(pathIn(path, entry.name));
      }
    } finally {
      held.letGo();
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
