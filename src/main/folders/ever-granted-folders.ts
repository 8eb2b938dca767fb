/*
 * Keeps the set of granted folders in memory, filled from the earlier runs, and passes each new
 * one on to be saved. A folder whose saving failed still counts for `overlaps` and is tried again
 * whenever `roots` is asked.
 */
import { pathsOverlap } from '../../foundation/paths/path-keys.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import type { EverGrantedRoots } from './files-host-contract.ts';

export interface EverGrantedFoldersDeps {
  everGrantedBefore(): EverGrantedRoots;
  onEverGranted(root: string): boolean;
  log(line: string): void;
}

/** Every folder ever granted on this computer, as far as that is known. */
export function createEverGrantedFolders({ everGrantedBefore, onEverGranted, log }: EverGrantedFoldersDeps) {
  const before = everGrantedBefore();
  const known = new Set(before.roots);
  const unsaved = new Set<string>();

  function save(root: string): void {
    // Marked before the attempt, so a throw or any answer but true leaves it waiting.
    unsaved.add(root);
    try {
      if (onEverGranted(root) === true) unsaved.delete(root);
    } catch (error) {
      log(`desktop files host did not keep a granted folder: ${failureClass(error)}`);
    }
  }

  return {
    note(root: string): void {
      if (known.has(root)) return;
      known.add(root);
      save(root);
    },
    overlaps: (path: string) => [...known].some(root => pathsOverlap(root, path)),
    roots(): EverGrantedRoots {
      for (const root of [...unsaved]) save(root);
      // One failed folder makes this false until a later call saves it; an incomplete start keeps
      // it false for the whole run.
      return { roots: [...known], complete: before.complete && unsaved.size === 0 };
    },
  };
}
