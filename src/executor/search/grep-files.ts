/*
 * Searches the files below a path for one pattern, within limits on files, results, file size and
 * time, and tells where a later call can go on. Candidates come lazily from the walk in a fixed
 * order; each is filtered by the globs, then read and searched while it is still open. Resuming
 * rests on that order: the position answered as after_path is compared with the same relative
 * paths when it comes in as afterPath, so sorting and pruning must stay the same between calls.
 */
import { basename, dirname, resolve } from 'node:path';
import { comparePy } from '../../foundation/text/compare-py.ts';
import { pathGlobRegex } from '../../foundation/text/path-glob.ts';
import { createFileReader } from './file-reader.ts';
import { pathIn, pyWalk } from './py-walk.ts';
import type { SearchPattern } from './search-pattern.ts';
import type { GrepAnswer, GrepMatch, GrepOptions, GrepRequest, SearchFailure } from './search-request.ts';
import { hasName, resolvedOrNull, type SearchRoot, searchRoot, statusOf } from './search-root.ts';
import { createTextSearch } from './text-search.ts';
import { aheadIn } from './walk-order.ts';

/** Folders that are full of other people's files. */
const SKIP_DIRS = new Set(['.venv', 'node_modules', '.git', '__pycache__']);

/** The lines that match below the search path, up to the first limit that is reached. */
export function grepFiles(request: GrepRequest, pattern: SearchPattern): GrepAnswer | SearchFailure {
  const { ws, searchPath, afterPath, afterLine, limits, opts = {} } = request;
  const root = searchRoot(ws);
  // An absolute search path replaces the root here, and ".." can climb out of it, so the check
  // below judges the resolved place and not the text.
  const start = resolvedOrNull(resolve(root.path, searchPath));
  if (!root.holds(start)) return { error: `invalid search path: ${searchPath}` };

  const matches: GrepMatch[] = [];
  const included = fileFilter(opts);
  const hasGlobs = Boolean(opts.include ?? opts.exclude);
  const reader = createFileReader(root, limits.max_file_bytes);
  const deadline = pattern.now() + limits.budget_s * 1000;
  const text = createTextSearch({ pattern, limits, options: opts, deadline });
  let filesRead = 0;
  // The file limit resumes after lastRead, the time limit after lastConsidered. The latter also
  // moves past files that the globs turn down, so they are not tested again.
  let lastRead: FoundFile | null = null;
  let lastConsidered: FoundFile | null = null;
  let largeFiles = 0;

  /** A name that has gone, or never was in the root, is not told: the search goes on to the next file. */
  const canResumeAfter = (file: FoundFile) => hasName(root, file.absolute);
  const answer = (stopped: GrepAnswer['stopped'], resume: GrepAnswer['resume']): GrepAnswer => ({
    matches,
    stopped,
    resume,
    skipped_large_files: largeFiles,
  });

  for (const file of filesFrom(root, start, afterPath)) {
    const isResumed = file.path === afterPath;
    // A negative afterLine means that this file is finished. Otherwise it is read again, and
    // afterLine is handed to the text search.
    if (isResumed && afterLine < 0) continue;
    // Looked at only once another file has turned up: with max_files 2 and exactly two files, the
    // loop ends by itself and stopped is null.
    if (filesRead >= limits.max_files && (!lastRead || canResumeAfter(lastRead))) {
      return answer('files', { after_path: lastRead?.path ?? null });
    }
    // The first candidate of a call is exempt, so even a budget of 0 gets to one file.
    if (lastConsidered && pattern.now() >= deadline && canResumeAfter(lastConsidered)) {
      return answer('time', { after_path: lastConsidered.path });
    }
    lastConsidered = file;
    if (hasGlobs && !pattern.timed(() => included(file))) continue;
    if (!file.isPlain && !isFileInside(root, file.absolute)) continue;

    const result = reader.read(file.absolute, ({ bytes, isStillThere }) => {
      const room = limits.max_results - matches.length;
      const found = text.search(file.path, bytes, isResumed ? afterLine : 0, room);
      // Only what is told of a file must be certain to come from it.
      return (found.matches.length === 0 && !found.stop) || isStillThere() ? found : 'replaced';
    });
    // A large file neither uses up max_files nor becomes lastRead. One that could not be read
    // still counts as large if its size is above the limit.
    if (result === 'large' || (result === 'unreadable' && isLarge(file.absolute, limits.max_file_bytes))) {
      largeFiles++;
      continue;
    }
    // Unreadable and replaced files count towards max_files too, though they add no matches.
    filesRead++;
    lastRead = file;
    if (typeof result === 'string') continue;
    for (const match of result.matches) matches.push(match);
    if (result.stop) {
      return answer(result.stop.why, { after_path: file.path, after_line: result.stop.afterLine });
    }
  }
  return answer(null, null);
}

interface FoundFile {
  absolute: string;
  /** From the root, as it is answered. */
  path: string;
  name: string;
  /** An ordinary file by its folder's listing; a link, say, must be looked at first. */
  isPlain: boolean;
}

function* filesFrom(root: SearchRoot, start: string, afterPath: string): Generator<FoundFile> {
  if (statusOf(start)?.isFile()) {
    const name = basename(start);
    const ahead = aheadIn(root.relative(dirname(start)), afterPath);
    if (ahead.file(name)) yield { absolute: start, path: root.relative(start), name, isPlain: true };
    return;
  }
  for (const walked of pyWalk(start)) {
    const folder = root.relative(walked.path);
    const ahead = aheadIn(folder, afterPath);
    // The walk reads this property after the yield, so assigning it decides which folders are
    // entered and in what order. The files below are yielded before anything from the sub-folders.
    walked.folders = walked.folders
      .filter(({ name }) => !SKIP_DIRS.has(name) && ahead.folder(name))
      .sort(byName);
    const files = walked.others.filter(({ name }) => ahead.file(name)).sort(byName);
    // The root itself is "." here; without this case its files would be answered as "./a.txt"
    // instead of "a.txt".
    const prefix = folder === '.' ? '' : `${folder}/`;
    for (const entry of files) {
      const { name } = entry;
      yield { absolute: pathIn(walked.path, name), path: prefix + name, name, isPlain: entry.isFile() };
    }
  }
}

function byName(a: { name: string }, b: { name: string }): number {
  return comparePy(a.name, b.name);
}

/** A glob with a slash is tested on the whole path, another on the name. */
function fileFilter({ include = [], exclude = [] }: GrepOptions): (file: FoundFile) => boolean {
  const anyOf = (globs: readonly string[]) => {
    const tests = globs.map(glob => ({ regex: pathGlobRegex(glob), onPath: glob.includes('/') }));
    return ({ path, name }: FoundFile) => tests.some(({ regex, onPath }) => regex.test(onPath ? path : name));
  };
  const groups = include.map(anyOf);
  const excluded = anyOf(exclude);
  return file => !excluded(file) && groups.every(matches => matches(file));
}

function isFileInside(root: SearchRoot, path: string): boolean {
  return root.holds(resolvedOrNull(path)) && statusOf(path)?.isFile() === true;
}

function isLarge(path: string, maxBytes: number): boolean {
  return Number(statusOf(path)?.size ?? 0) > maxBytes;
}
