import { join } from 'node:path';
import { realOf } from '../foundation/paths/local-real-path.ts';
import { namesLink } from './path-verdict.ts';

/** A folder in the home folder where a person keeps definitions for the assistant, in all their conversations. */
export interface PersonFolder {
  dir: string;
  /** How its paths are shown and sent. */
  prefix: string;
  /** The name under which the assistant's file operations may read in it. */
  area: 'person_larkpin' | 'person_agents';
  roots: readonly string[];
}

export const PERSON_LARKPIN: PersonFolder = {
  dir: '.larkpin',
  prefix: '~/.larkpin/',
  area: 'person_larkpin',
  roots: ['skills', 'agents', 'commands'],
};
export const PERSON_AGENTS: PersonFolder = {
  dir: '.agents',
  prefix: '~/.agents/',
  area: 'person_agents',
  roots: ['skills'],
};
export const PERSON_FOLDERS: readonly PersonFolder[] = [PERSON_LARKPIN, PERSON_AGENTS];

export function personFolderOf(area: unknown): PersonFolder | null {
  return PERSON_FOLDERS.find(folder => folder.area === area) ?? null;
}

/** The folder's real path. It need not exist; null when it lies on another computer or cannot be told. */
export function personFolderDir(home: string, folder: PersonFolder): string | null {
  return realOf(join(home, folder.dir));
}

/** The operations that may read there, each with the argument that names what it reads. */
const PERSON_PATH_FIELD: Readonly<Record<string, 'rel_path' | 'pattern'>> = {
  fs_read_text: 'rel_path',
  fs_read_bytes_b64_range: 'rel_path',
  fs_glob: 'pattern',
};

/** The path that a call may read in a person's folder, or null when the call may not read there at all. */
export function personDefinitionPath(
  operation: string,
  args: Readonly<Record<string, unknown>>,
  folder: PersonFolder,
): string | null {
  if (!Object.hasOwn(PERSON_PATH_FIELD, operation)) return null;
  const named = args[PERSON_PATH_FIELD[operation]!];
  const given = [args.rel_path, args.pattern].filter(value => value !== undefined);
  if (!given.every(value => isBelowPersonRoots(value, folder.roots))) return null;
  return typeof named === 'string' ? named : null;
}

/** A path or glob pattern that stays below one of the roots, whichever way its alternatives are read. */
export function isBelowPersonRoots(value: unknown, roots: readonly string[]): boolean {
  if (typeof value !== 'string' || /[\\\0]/.test(value)) return false;
  const [root = '', ...names] = value.split('/');
  return (
    roots.includes(root) &&
    names.length > 0 &&
    names.every(name => name !== '' && name !== '.' && !name.split(/[{},]/).includes('..'))
  );
}

/** Whether a link stands on the way to the path, or that cannot be told. */
export async function linkOrUnknown(folder: string, relativePath: string): Promise<boolean> {
  return namesLink(folder, relativePath).catch(() => true);
}
