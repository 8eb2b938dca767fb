import type { Dirent } from 'node:fs';
import { sep } from 'node:path';
import { comparePy } from '../../foundation/text/compare-py.ts';
import { createGlobPattern } from './glob-pattern.ts';
import { entriesOf, pathIn } from './py-walk.ts';
import type { GlobAnswer, GlobRequest } from './search-request.ts';
import { heldOrNull, resolvedOrNull, type SearchRoot, searchRoot, statusOf } from './search-root.ts';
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

  const glob = createGlobPattern(names);
  const ahead = [{ folder: root.path, prefix: '', positions: glob.start }];
  for (let next = ahead.pop(); next; next = ahead.pop()) {
    const { folder, prefix, positions } = next;
    const held = isAhead(prefix) ? heldOrNull(folder) : null;
    if (!held) continue;
    try {
      const { folders, others } = entriesOf(folder, held.path);
      // A link may have taken the folder's place since its name was read. Below it, others may lead back inside.
      if (!root.holds(held.realPath() ?? resolvedOrNull(folder))) continue;
      const files = glob.endsIn(positions) ? others.filter(({ name }) => glob.matchesFile(name)) : [];
      for (const file of files) {
        const path = prefix + file.name;
        if (comparePy(path, afterPath) <= 0 || !found.wants(path)) continue;
        if (isCertain(file) || leadsToFile(root, pathIn(folder, file.name))) found.add(path);
      }
      // The smallest is put on last and taken up first: the sooner the page fills, the fewer folders are entered.
      for (const { name } of folders.filter(isOwnFolder).sort((a, b) => comparePy(b.name, a.name))) {
        const inside = glob.enter(positions, name);
        if (inside.length === 0) continue;
        ahead.push({ folder: pathIn(folder, name), prefix: `${prefix}${name}/`, positions: inside });
      }
    } finally {
      held.letGo();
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

/** A link to a folder is never entered. */
function isOwnFolder(entry: Dirent): boolean {
  return !entry.isSymbolicLink();
}

/** A regular file by its listing alone. A name that is not clean UTF-8 may not lead back to its file. */
function isCertain(entry: Dirent): boolean {
  return entry.isFile() && !entry.name.includes('\ufffd');
}

/** Whether a path leads to a regular file inside the root. */
function leadsToFile(root: SearchRoot, path: string): boolean {
  return (statusOf(path)?.isFile() ?? false) && root.holds(resolvedOrNull(path));
}

function newestFirst(root: SearchRoot, paths: readonly string[]): string[] {
  return paths
    .map(path => ({ path, changed: statusOf(pathIn(root.path, path))?.mtimeNs ?? 0n }))
    .sort((a, b) => (a.changed === b.changed ? comparePy(a.path, b.path) : a.changed > b.changed ? -1 : 1))
    .map(({ path }) => path);
}
