import path from 'node:path';
import { localPathOf, localRealpath, localRealpathBelow } from '../foundation/paths/local-real-path.ts';
import { type PathRules, toGrantRelative } from '../foundation/paths/path-keys.ts';
import { grantPath } from './path-verdict.ts';

/**
 * Where a relative path leads inside a folder once every link is followed, relative to the folder and with "/"
 * separators. Null when it leads out or cannot be told. Follows no link before its target was judged.
 */
export function resolvedInFolder(
  folder: string,
  relativePath: string,
  rules: PathRules = path,
): string | null {
  if (!grantPath(folder, relativePath, 'read', rules).ok) return null;
  const top = localPathOf(localRealpath(folder, undefined, rules));
  const end = top === null ? null : localRealpathBelow(top, relativePath, rules);
  return top === null || end === null ? null : toGrantRelative(top, end, rules);
}
