import { comparePy } from '../../foundation/text/compare-py.ts';

/**
 * The order in which a search reaches files: in every folder its own files first, by name, then each sub-folder's whole
 * tree. So a later search can go on after the file where an earlier one stopped.
 */

/** What lies in one folder and not wholly before the place to go on from. */
export interface StillAhead {
  file(name: string): boolean;
  folder(name: string): boolean;
}

const EVERYTHING: StillAhead = { file: () => true, folder: () => true };
const NOTHING: StillAhead = { file: () => false, folder: () => false };

/** `folder` is relative, "." for the root. The file to go on from counts as ahead, and so do the folders above it. */
export function aheadIn(folder: string, resumeFrom: string): StillAhead {
  if (resumeFrom === '') return EVERYTHING;
  const way = resumeFrom.split('/');
  const names = folder === '.' ? [] : folder.split('/');
  for (const [depth, name] of names.entries()) {
    // Past the way's last name, which is a file's, every folder comes later.
    const order = depth < way.length - 1 ? comparePy(name, way[depth]!) : 1;
    if (order !== 0) return order > 0 ? EVERYTHING : NOTHING;
  }
  const next = way[names.length]!;
  const isFile = names.length === way.length - 1;
  return {
    file: name => isFile && comparePy(name, next) >= 0,
    folder: name => isFile || comparePy(name, next) >= 0,
  };
}
