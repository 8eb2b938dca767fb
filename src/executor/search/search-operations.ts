/*
 * Turns the untyped arguments of a glob or grep call into a typed request for the runner, and the
 * runner's answer into the reply. Arguments are checked before a folder is asked for, so a
 * malformed call costs no folder lookup. Grep also compiles its pattern before that, and has the
 * search path judged once the folder is known. The guards below give null for bad limits or
 * options, which the operation turns into one general refusal.
 */
import { isFiniteNumber, isRecord, isStringArray } from '../../foundation/text/value-guards.ts';
import { grantPath } from '../../policy/path-verdict.ts';
import { fail, refuse } from '../contract/envelope.ts';
import type { Operation, OperationServices } from '../operation.ts';
import { compilePythonRegex } from './python-regex.ts';
import type { GrepLimits, GrepOptions } from './search-request.ts';
import type { SearchRunner } from './search-runner.ts';

/**
 * Searching in a shared folder. A search is not stopped with its call: it ends by its answer or by its limits.
 */
export function createSearchOperations(
  { folders }: Pick<OperationServices, 'folders'>,
  runner: SearchRunner,
) {
  const fs_glob: Operation = async (ctx, sessionId, args) => {
    const { pattern, after_path: afterPath, max_results: maxResults } = args;
    if (typeof pattern !== 'string' || typeof afterPath !== 'string' || !isCount(maxResults)) {
      return refuse('invalid glob arguments');
    }
    const ws = await folders.base(ctx, sessionId, args.area, args.folder);
    const answer = await runner.glob({ kind: 'glob', ws, pattern, afterPath, maxResults });
    return 'error' in answer ? fail(answer.error) : { ok: true, ...answer };
  };

  const fs_grep: Operation = async (ctx, sessionId, args) => {
    const { search_path, pattern, after_path: afterPath, after_line: afterLine } = args;
    const limits = limitsOf(args.limits);
    // Undefined means that no options were sent, null that they were bad; only null is refused.
    const opts = args.options === undefined ? undefined : grepOptionsOf(args.options);
    if (
      typeof search_path !== 'string' ||
      typeof pattern !== 'string' ||
      typeof afterPath !== 'string' ||
      !Number.isInteger(afterLine) ||
      limits === null ||
      opts === null
    ) {
      return refuse('invalid grep arguments');
    }
    // Only the error is used here. The request carries the pattern as text, and scan compiles it
    // again where the search runs.
    const compiled = compilePythonRegex(pattern);
    if ('error' in compiled) return { ok: false, error: compiled.error };

    const ws = await folders.base(ctx, sessionId, args.area, args.folder);
    // An empty search path stands for the shared folder itself.
    const searchPath = search_path || '.';
    const named = grantPath(ws, searchPath);
    // The search itself tells whether a path leaves the folder.
    if (!named.ok && named.code === 'INVALID_ARGUMENTS') return folders.refusalOf(named);

    const answer = await runner.grep({
      kind: 'grep',
      ws,
      searchPath,
      pattern,
      afterPath,
      afterLine: Number(afterLine),
      limits,
      ...(opts && { opts }),
    });
    if ('error' in answer) return { ok: false, error: answer.error };
    return { ok: true, ...answer, ...(opts && { options_applied: true }) };
  };

  return { fs_glob, fs_grep };
}

/**
 * The type check proves that each name is a limit, not that none is missing. A limit added to
 * GrepLimits must be added here too, or the cast in limitsOf hides its absence.
 */
const LIMITS = [
  'max_results',
  'max_files',
  'max_file_bytes',
  'line_chars',
  'budget_s',
  'search_timeout_s',
] as const satisfies (keyof GrepLimits)[];

/** All six limits, or null: the service sends every one. */
export function limitsOf(value: unknown): GrepLimits | null {
  if (!isRecord(value)) return null;
  const limits: Partial<GrepLimits> = {};
  for (const name of LIMITS) {
    const limit = value[name];
    // Zero and fractions pass. A missing limit reads as undefined and makes the whole result null.
    if (!isFiniteNumber(limit) || limit < 0) return null;
    limits[name] = limit;
  }
  return limits as GrepLimits;
}

const MAX_CONTEXT_LINES = 1000;
const MAX_GLOB_GROUPS = 8;
/**
 * Counted for each list: 8 include groups of 256 allow 2048 globs, beside 256 in exclude.
 */
const MAX_GLOBS = 256;

/** A guard for each option there is. */
const OPTIONS: Record<keyof GrepOptions, (value: unknown) => boolean> = {
  include: value => Array.isArray(value) && value.length <= MAX_GLOB_GROUPS && value.every(isGlobList),
  exclude: isGlobList,
  before: isContext,
  after: isContext,
  multiline: value => typeof value === 'boolean',
};

/** The options unchanged, or null when any of them is unknown or out of range. */
export function grepOptionsOf(value: unknown): GrepOptions | null {
  if (!isRecord(value)) return null;
  // Object.hasOwn keeps inherited names such as constructor from being taken for guards. A known
  // option that is present but undefined is refused as well, since its guard sees undefined.
  const good = Object.entries(value).every(
    ([name, option]) => Object.hasOwn(OPTIONS, name) && OPTIONS[name as keyof GrepOptions](option),
  );
  return good ? value : null;
}

/**
 * An empty list is refused: a file must match a glob of every group, which no file could do for a
 * group without globs.
 */
function isGlobList(value: unknown): boolean {
  return isStringArray(value) && value.length > 0 && value.length <= MAX_GLOBS && !value.includes('');
}

function isContext(value: unknown): boolean {
  return isCount(value) && value <= MAX_CONTEXT_LINES;
}

/**
 * Number.isInteger does not narrow the type, hence the Number call; it is false for numeric
 * strings.
 */
function isCount(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 0;
}
