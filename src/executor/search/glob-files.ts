import type { Dirent } from 'node:fs';
import { sep } from 'node:path';
import { holdSync } from '../../foundation/files/pinned-path.ts';
import { comparePy } from '../../foundation/text/compare-py.ts';
import { createGlobPattern, type Positions } from './glob-pattern.ts';
import { pathIn, pyWalk, type WalkedFolder } from './py-walk.ts';
import type { GlobAnswer, GlobRequest } from './search-request.ts';
import { resolvedOrNull, type SearchRoot, searchRoot, statusOf } from './search-root.ts';
import { createSmallestPaths } from './smallest-paths.ts';

/** The files whose paths match, in pages by the order of their paths; each page is shown newest first. */
export function globFiles(request: GlobRequest, separator = sep): GlobAnswer {
  const { ws, pattern, afterPath, maxResults } = request;
  const names = pattern.split('/').filter(name => name !== '' && name !== '.');
  const foreign = separator !== '/' && pattern.includes(separator);
  if (foreign || pattern.endsWith('/') || names.length === 0) return { matches: [], stopped: false };

  const root = searchRoot(ws, separator);
  // One more than the page tells whether there is a next one.
  const found = createSmallestPaths(maxResults + 1);
  /** Whether a path that begins like this can still come into the page. */
  const isAhead = (start: string) =>
    found.wants(start) && (comparePy(start, afterPath) > 0 || afterPath.startsWith(start));

  for (const { folder, prefix, files } of matchingFiles(root, names, isAhead)) {
    const isFile = fileTest(root, folder);
    for (const file of files) {
      const path = prefix + file.name;
      if (comparePy(path, afterPath) > 0 && found.wants(path) && isFile(file)) found.add(path);
    }
  }

  const paths = found.sorted();
  const page = paths.slice(0, maxResults);
  const stopped = paths.length > maxResults;
  return {
    matches: newestFirst(root, page),
    stopped,
    ...(stopped && page.length > 0 && { resume_after: page.at(-1)! }),
  };
}

/** Enters only the folders in which something can still match, those with the smallest paths first. */
function* matchingFiles(
  root: SearchRoot,
  names: readonly string[],
  isAhead: (start: string) => boolean,
): Generator<{ folder: WalkedFolder; prefix: string; files: Dirent[] }> {
  const pattern = createGlobPattern(names);
  const ahead = new Map<string, Positions>([[root.path, pattern.start]]);
  for (const folder of pyWalk(root.path, holdSync)) {
    const positions = ahead.get(folder.path)!;
    ahead.delete(folder.path);
    const prefix = folder.path === root.path ? '' : `${root.relative(folder.path)}/`;
    if (pattern.endsIn(positions)) {
      yield { folder, prefix, files: folder.others.filter(({ name }) => pattern.matchesFile(name)) };
    }
    folder.folders = folder.folders
      .filter(({ name }) => {
        const inside = isAhead(`${prefix}${name}/`) ? pattern.enter(positions, name) : [];
        if (inside.length > 0) ahead.set(pathIn(folder.path, name), inside);
        return inside.length > 0;
      })
      .sort((a, b) => comparePy(a.name, b.name));
  }
}

/** Tells regular files inside the root, links to them included, from everything else in one folder. */
function fileTest(root: SearchRoot, { path: folder, held }: WalkedFolder): (entry: Dirent) => boolean {
  let isInside: boolean | undefined;
  return entry => {
    isInside ??= root.holds(held.realPath() ?? resolvedOrNull(folder));
    if (!isInside || entry.isFile()) return isInside;
    const path = pathIn(folder, entry.name);
    return entry.isSymbolicLink() && (statusOf(path)?.isFile() ?? false) && root.holds(resolvedOrNull(path));
  };
}

function newestFirst(root: SearchRoot, paths: readonly string[]): string[] {
  return paths
    .map(path => ({ path, changed: statusOf(pathIn(root.path, path))?.mtimeNs ?? 0n }))
    .sort((a, b) => (a.changed === b.changed ? comparePy(a.path, b.path) : a.changed > b.changed ? -1 : 1))
    .map(({ path }) => path);
}
