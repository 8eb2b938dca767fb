import path from 'node:path';
import { realOf } from './local-real-path.ts';
import { type PathRules, withinAnyOn } from './path-keys.ts';

/**
 * Answers where a path really leads when it lies outside every root, as written and with all links followed; null
 * when it lies in one, or when that cannot be told.
 */
export function outsideRealOf(
  roots: readonly string[],
  real: (place: string) => string | null = realOf,
  rules: PathRules = path,
): (place: string) => string | null {
  const inRoots = withinAnyOn(rules)(roots.flatMap(root => [root, real(root) ?? root]));
  return place => {
    if (inRoots(place)) return null;
    const end = real(place);
    return end === null || inRoots(end) ? null : end;
  };
}
