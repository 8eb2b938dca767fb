import { lstat } from 'node:fs/promises';
import { isCommandNamePart, MAX_COMMAND_DEPTH } from '../../bridge/customize/names.ts';
import { isTrustName } from '../../bridge/folder-trust/contract.ts';
import { listDir } from '../../foundation/files/list-dir.ts';
import { canonicalComponent, resolveInGrant } from '../../policy/path-verdict.ts';
import { linkOrUnknown } from '../../policy/person-definitions.ts';
import { isMarkdownFile, SKILL_FILE_NAME, stemOf } from './definition-names.ts';

const MAX_ENTRIES_SCANNED = 500;
/** Folders that one walk visits. */
const MAX_COMMAND_FOLDERS = 64;

/** Where a path of the scanned folder really lies, or null when it must not be read. */
export type DefinitionResolver = (relative: string) => Promise<string | null>;

/** Follows no link below the folder, which must be its own real path. */
export const definitionResolver =
  (folder: string): DefinitionResolver =>
  async relative => {
    if (await linkOrUnknown(folder, relative)) return null;
    const verdict = await resolveInGrant(folder, relative);
    return verdict.ok ? verdict.absolute : null;
  };

/** The sorted names of the sub-folders or regular files; none of a folder that cannot be read. */
export async function entriesOf(
  resolve: DefinitionResolver,
  relative: string,
  kind: 'dir' | 'file',
): Promise<string[]> {
  const folder = await resolve(relative);
  const entries = folder === null ? null : await listDir(folder, MAX_ENTRIES_SCANNED);
  return (entries ?? [])
    .filter(entry => (kind === 'dir' ? entry.isDirectory() : entry.isFile()))
    .map(entry => entry.name)
    .filter(name => canonicalComponent(name) === null)
    .sort();
}

/** The names of the root's sub-folders that hold a skill. */
export async function skillFoldersIn(resolve: DefinitionResolver, root: string): Promise<string[]> {
  const names = (await entriesOf(resolve, root, 'dir')).filter(isTrustName);
  const areSkills = await Promise.all(
    names.map(name => isFileAt(resolve, `${root}/${name}/${SKILL_FILE_NAME}`)),
  );
  return names.filter((_, index) => areSkills[index]);
}

export async function agentFilesIn(resolve: DefinitionResolver, root: string): Promise<string[]> {
  const names = await entriesOf(resolve, root, 'file');
  return names.filter(name => isMarkdownFile(name) && isTrustName(stemOf(name)));
}

/** The command files below the root: a folder's own before its sub-folders', one level after another. */
export async function* walkDefinitionFiles(
  resolve: DefinitionResolver,
  root: string,
): AsyncGenerator<string> {
  const queue = [{ folder: root, depth: 0 }];
  for (const { folder, depth } of queue) {
    for (const name of await entriesOf(resolve, folder, 'file')) {
      if (isMarkdownFile(name) && isCommandNamePart(stemOf(name))) yield `${folder}/${name}`;
    }
    if (depth === MAX_COMMAND_DEPTH) continue;
    for (const name of await entriesOf(resolve, folder, 'dir')) {
      if (queue.length === MAX_COMMAND_FOLDERS) break;
      if (isCommandNamePart(name)) queue.push({ folder: `${folder}/${name}`, depth: depth + 1 });
    }
  }
}

async function isFileAt(resolve: DefinitionResolver, relative: string): Promise<boolean> {
  const file = await resolve(relative);
  const there = file === null ? null : await lstat(file).catch(() => null);
  return there?.isFile() ?? false;
}
