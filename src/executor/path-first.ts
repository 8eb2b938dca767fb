import { pathRulesOf } from '../foundation/paths/path-keys.ts';

/** A search path on which these folders lead, each once. */
export function pathFirst(
  folders: readonly string[],
  searchPath: string | undefined,
  platform: NodeJS.Platform,
): string {
  const { delimiter } = pathRulesOf(platform);
  const keyOf = (folder: string) =>
    platform === 'win32' ? folder.replace(/\\+$/, '').toLowerCase() : folder;
  const leading = new Set(folders.map(keyOf));
  const rest = (searchPath ?? '').split(delimiter).filter(folder => folder && !leading.has(keyOf(folder)));
  return [...folders, ...rest].join(delimiter);
}
