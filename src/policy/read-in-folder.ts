import { lstat } from 'node:fs/promises';
import { statInPlace } from '../foundation/files/pinned-path.ts';
import { type FileIdentity, probe } from '../foundation/paths/file-probes.ts';
import { realOf } from '../foundation/paths/local-real-path.ts';
import { entriesOnWay, isWithin, toGrantRelative } from '../foundation/paths/path-keys.ts';
import { grantPath, resolveInGrant, stillNames } from './path-verdict.ts';

/** What a reader gives; with `opened`, the path is checked again to name the file that was read. */
export type IdentifiedRead = { opened?: FileIdentity };

export type FolderReadOutcome<Read extends IdentifiedRead> =
  | { result: Omit<Read, 'opened'> }
  /** `link`: the first link on the way that leads out of the folder. */
  | { refused: 'outside'; link: string | null }
  | { refused: 'changed' };

/** Reads a relative path of a shared folder through the path verdict, and checks afterwards that it still holds. */
export async function readInFolderOutcome<Read extends IdentifiedRead>(
  folder: string,
  relative: string,
  read: (absolute: string) => Promise<Read>,
): Promise<FolderReadOutcome<Read>> {
  const root = realOf(folder) ?? folder;
  const verdict = await resolveInGrant(root, relative, 'read', 'host');
  if (!verdict.ok) return { refused: 'outside', link: await firstLinkOnWay(root, relative) };
  const { opened, ...result } = await read(verdict.absolute);
  if (opened) {
    const still = await stillNames(root, relative, verdict.absolute, opened, statInPlace, 'host');
    if (!still.ok) return { refused: 'changed' };
  }
  return { result };
}

/** The same, with null for every refusal. */
export async function readInFolder<Read extends IdentifiedRead>(
  folder: string,
  relative: string,
  read: (absolute: string) => Promise<Read>,
): Promise<Omit<Read, 'opened'> | null> {
  const outcome = await readInFolderOutcome(folder, relative, read);
  return 'result' in outcome ? outcome.result : null;
}

/** The first link on the way that leads out of the folder or nowhere, relative to the folder, or null. */
export async function firstLinkOnWay(root: string, relative: string): Promise<string | null> {
  const named = grantPath(root, relative);
  if (!named.ok) return null;
  for (const entry of entriesOnWay(root, named.inside)) {
    const there = await probe(lstat, entry);
    if (!there) return null;
    if (!there.isSymbolicLink()) continue;
    const real = realOf(entry);
    if (real === null || !isWithin(root, real)) return toGrantRelative(root, entry);
  }
  return null;
}

/** Reads a folder's settings file; `unreadable` makes the record that says why it was not used. */
export async function readFolderSettingsFile<Read extends IdentifiedRead, Unreadable>(
  folder: string,
  relative: string,
  read: (absolute: string) => Promise<Read>,
  unreadable: (subject: string, why: string) => Unreadable,
): Promise<Omit<Read, 'opened'> | Unreadable> {
  try {
    const outcome = await readInFolderOutcome(folder, relative, read);
    if ('result' in outcome) return outcome.result;
    if (outcome.refused === 'changed') return unreadable(relative, 'changed while it was being read');
    if (outcome.link !== null) return unreadable(outcome.link, 'links outside this folder');
  } catch {
    // Not told apart from a file without a link on its way: neither was read.
  }
  return unreadable(relative, 'could not be read');
}
