import { comparePy } from '../../foundation/text/compare-py.ts';

const SPARE = 1024;

/** Keeps the smallest paths of many, at most `limit` of them. */
export function createSmallestPaths(limit: number) {
  let kept: string[] = [];
  let greatest: string | null = null;

  function settle(): void {
    kept.sort(comparePy);
    kept = kept.slice(0, limit);
    greatest = kept.length === limit ? kept.at(-1)! : null;
  }

  return {
    /** False when the path, and so every longer one that begins with it, is known to have no place among them. */
    wants: (path: string) => greatest === null || comparePy(path, greatest) < 0,
    add(path: string): void {
      kept.push(path);
      // Sorting now and then costs less than finding each path its place.
      if (kept.length >= 2 * limit + SPARE) settle();
    },
    sorted(): string[] {
      settle();
      return kept;
    },
  };
}
