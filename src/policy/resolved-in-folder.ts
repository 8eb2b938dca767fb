import path from 'node:path';
import { localPathOf, localRealpath, localRealpathBelow } from '../foundation/paths/local-real-path.ts';
import { type PathRules, toGrantRelative } from '../foundation/paths/path-keys.ts';
import { grantPath } from './path-verdict.ts';

/**
 * Where a relative path leads inside a folder once every link is followed, relative to the folder's real path.
 * Null when it leads out or cannot be told.
 */
export function resolvedInFolder(folder: string, relative: string, rules: PathRules = path): string | null {
  if (!grantPath(folder, relative).ok) return null;
  const top = localPathOf(localRealpath(folder, undefined, rules));
  if (top === null) return null;
  const end = localRealpathBelow(top, relative, rules);
  return end === null ? null : toGrantRelative(top, end, rules);
}
