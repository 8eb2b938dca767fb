import { type BigIntStats, statSync } from 'node:fs';
import { sep } from 'node:path';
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

export function searchRoot(folder: string, separator: string = sep): SearchRoot {
  const path = pyRealpath(folder);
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
