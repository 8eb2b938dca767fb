import { type BigIntStats, lstatSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { type HeldPath, holdSync } from '../../foundation/files/pinned-path.ts';
import { pyRealpath } from '../../foundation/paths/py-real-path.ts';
import { LinkLoop } from '../../foundation/paths/real-path-walk.ts';

/** The real folder that a search stays in. */
export interface SearchRoot {
  path: string;
  /** Whether a real path is the root or lies below it. */
  holds(real: string | null): real is string;
  /** A path below the root as it is answered: with "/" between the names, "." for the root itself. */
  relative(path: string): string;
}

/** `folder` was at its real path when the call was let in. A link that has come in its place since leads to nothing. */
export function searchRoot(folder: string, separator: string = sep): SearchRoot {
  const path = resolve(folder);
  // Only the top of a drive ends in a separator.
  const above = path.endsWith(separator) ? path : path + separator;
  const key = (place: string) => (separator === '\\' ? place.toLowerCase() : place);
  return {
    path,
    holds: (real): real is string =>
      real !== null && (key(real) === key(path) || key(real).startsWith(key(above))),
    relative: place => place.slice(above.length).replaceAll(separator, '/') || '.',
  };
}

/** Where a path leads, or null in a loop of links. */
export function resolvedOrNull(place: string): string | null {
  try {
    return pyRealpath(place);
  } catch (failure) {
    if (failure instanceof LinkLoop) return null;
    throw failure;
  }
}

/** The status of what a path leads to, or null. */
export function statusOf(place: string): BigIntStats | null {
  try {
    return statSync(place, { bigint: true });
  } catch {
    return null;
  }
}

/** The folder at a path, kept hold of; null when there is none. */
export function heldOrNull(folder: string): HeldPath | null {
  try {
    return holdSync(folder);
  } catch {
    return null;
  }
}

/**
 * Whether a folder inside the root has an entry of this name. A link to another place may have stood there while the
 * folder was listed, and the names of that place are nobody's business.
 */
export function hasName(root: SearchRoot, path: string): boolean {
  const folder = heldOrNull(dirname(path));
  if (!folder) return false;
  try {
    const isInside = root.holds(folder.realPath() ?? resolvedOrNull(dirname(path)));
    return isInside && lstatSync(join(folder.path, basename(path))) !== undefined;
  } catch {
    return false;
  } finally {
    folder.letGo();
  }
}
