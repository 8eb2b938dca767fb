import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { FOLDER_MOUNT_PREFIX, folderMountPath } from '../bridge/files/workspace-paths.ts';
import { probe } from '../foundation/paths/file-probes.ts';

export type PlacedPath = { at: string } | { added: string; inside: string };

/**
 * The assistant often writes a folder's name as the first segment of a plain path. Tells which of the
 * conversation's folders such a path means; an entry of that name in the first folder goes before any folder.
 * Throws `Uninspectable` when that entry cannot be looked at.
 */
export async function inFolderByName(
  relativePath: string,
  folderNames: readonly string[],
  root: string,
): Promise<PlacedPath> {
  if (/^(?:[/\\]|[a-z]:)/i.test(relativePath)) return { at: relativePath };
  const [first, ...rest] = relativePath.split(/[/\\]/).filter(name => name !== '' && name !== '.');
  if (first === undefined) return { at: relativePath };
  const index = folderNames.findIndex(name => name.toLowerCase() === first.toLowerCase());
  const folder = folderNames[index];
  if (folder === undefined || (await probe(lstat, join(root, first)))) return { at: relativePath };

  const inside = rest.join('/') || '.';
  return index === 0 ? { at: inside } : { added: folder, inside };
}

/** The refusal for a path written under an added folder's name: says where that folder's files are. */
export function addedFolderPath(folder: string, inside: string): string {
  const itsFiles = `${FOLDER_MOUNT_PREFIX}${folder}/`;
  return `"${folder}" is a folder added to this conversation: its files are under ${itsFiles}, so this path is ${folderMountPath(folder, inside)}. Nothing was read or changed.`;
}
