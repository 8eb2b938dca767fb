/*
 * Serves three reading tools over the protocol, limited to the folders that the client names as
 * its roots. The roots are asked for after the handshake and after each change notice, and every
 * call that needs them waits for the newest request. A path passes two gates: allowedFolder
 * compares its text with the roots, and entriesInPlace refuses it when the place turns out not to
 * be where the path says. Listing and searching both read through that second gate. Failures
 * become answers marked as errors, so the asker gets a sentence.
 */
import type { Dirent } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  RootsListChangedNotificationSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';
import picomatch from 'picomatch';
import { timeLimit } from '../../../foundation/async/time-limit.ts';
import { listDirStrict } from '../../../foundation/files/list-dir.ts';
import { withPinned } from '../../../foundation/files/pinned-path.ts';
import { withinAnyOn } from '../../../foundation/paths/path-keys.ts';
import { errorCode } from '../../../foundation/text/failures.ts';
import { withControlCharactersShown } from '../../../foundation/text/text.ts';
import { isStringArray } from '../../../foundation/text/value-guards.ts';

const MAX_LISTED_ENTRIES = 5_000;
const MAX_FOUND_PATHS = 1_000;
/** The app gives a call twice as long before it takes the server for stuck. */
const MAX_SEARCH_MS = 60_000;

const textField = { type: 'string' } as const;
/**
 * The schemas only tell the client what to send; run checks the arguments itself.
 */
const TOOLS: Tool[] = [
  {
    name: 'list_allowed_directories',
    description: 'Lists the folders that this server may read.',
    inputSchema: { type: 'object' },
  },
  {
    name: 'list_directory',
    description: 'Lists the files and folders in a folder.',
    inputSchema: { type: 'object', properties: { path: textField }, required: ['path'] },
  },
  {
    name: 'search_files',
    description: 'Finds files and folders below a folder by a glob pattern over their path in it.',
    inputSchema: {
      type: 'object',
      properties: {
        path: textField,
        pattern: textField,
        excludePatterns: { type: 'array', items: textField },
      },
      required: ['path', 'pattern'],
    },
  },
];

/** A refusal that the asker reads. */
class Refusal extends Error {}
/**
 * Both gates use this sentence, so the asker does not learn whether a path was a link or simply
 * elsewhere.
 */
const OUTSIDE = 'That path is outside the allowed folders.';

/** Reads for the app what lies in the folders that the app lists as its roots, and in no other. */
export function createFilesServer(version: string): Server {
  const server = new Server({ name: 'larkpin-files', version }, { capabilities: { tools: {} } });
  // Empty until the handshake is done, so a path asked for earlier is refused.
  let allowed: Promise<string[]> = Promise.resolve([]);

  // Swaps the promise at once, without waiting: a call that comes after the notice waits for the
  // new list and cannot use the old one. When the client fails to answer, the list is empty and
  // every path is refused.
  function readRoots(): void {
    allowed = server.listRoots().then(
      ({ roots }) => roots.map(({ uri }) => fileURLToPath(uri)),
      () => [],
    );
  }
  server.oninitialized = readRoots;
  server.setNotificationHandler(RootsListChangedNotificationSchema, readRoots);
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: TOOLS }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    try {
      // Awaited inside the try, or a rejected run would pass the catch by.
      return answer(await run(params.name, params.arguments ?? {}, signal));
    } catch (failure) {
      return { ...answer(sentenceOf(failure)), isError: true };
    }
  });

  async function run(tool: string, args: Record<string, unknown>, signal: AbortSignal): Promise<string> {
    if (tool === 'list_allowed_directories') return ['Allowed folders:', ...(await allowed)].join('\n');
    if (tool === 'list_directory') return listing(await allowedFolder(args.path));
    if (tool !== 'search_files') throw new Refusal(`There is no tool "${tool}".`);
    const { pattern, excludePatterns = [] } = args;
    if (typeof pattern !== 'string' || !isStringArray(excludePatterns)) {
      throw new Refusal('A search needs a glob pattern.');
    }
    // Made before the wait for the folder list, so that wait is not left out of the limit.
    const until = timeLimit(MAX_SEARCH_MS, signal);
    return search(await allowedFolder(args.path), pattern, excludePatterns, until);
  }

  async function allowedFolder(folder: unknown): Promise<string> {
    if (typeof folder !== 'string') throw new Refusal('A path is needed.');
    // Compares text only and follows no link; that is left to entriesInPlace.
    if (!withinAnyOn(path)(await allowed)(folder)) throw new Refusal(OUTSIDE);
    return folder;
  }

  return server;
}

async function listing(folder: string): Promise<string> {
  // One entry more than is shown tells a cut listing from a full one: 5,000 entries give no
  // remark, 5,001 give 5,000 lines and the remark.
  const entries = await entriesInPlace(folder, MAX_LISTED_ENTRIES + 1);
  if (entries.length === 0) return 'The folder is empty.';
  // Cut before sorting, so a very large folder shows the first entries read, not the first by
  // name.
  const shown = entries.slice(0, MAX_LISTED_ENTRIES).sort((a, b) => (a.name < b.name ? -1 : 1));
  const lines = shown.map(
    entry => `${entry.isDirectory() ? '[DIR]' : '[FILE]'} ${withControlCharactersShown(entry.name)}`,
  );
  if (entries.length > MAX_LISTED_ENTRIES) lines.push(`(Only ${MAX_LISTED_ENTRIES} entries are shown.)`);
  return lines.join('\n');
}

/** Links are named but never followed; an excluded folder is not entered, and an unreadable one is passed over. */
async function search(
  top: string,
  pattern: string,
  excludePatterns: string[],
  until: AbortSignal,
): Promise<string> {
  const matches = picomatch(pattern, { dot: true });
  // With basename, a pattern without a slash is held against the last part of the path, so
  // "node_modules" also excludes "packages/a/node_modules".
  const isExcluded = picomatch(excludePatterns, { dot: true, basename: true });
  const found: string[] = [];
  // Grows while the loop runs over it, which walks the tree level by level without recursion. The
  // empty string is the top folder.
  const folders = [''];
  for (const folder of folders) {
    // Looked at once per folder: a folder being read is finished first, and what was found so far
    // is still returned.
    if (until.aborted) return shownPaths(found, 'The search took too long and was stopped.');
    const entries = await entriesInPlace(path.join(top, folder)).catch(failure => {
      // Only the top folder's failure reaches the asker; one closed folder further down must not
      // spoil the whole search.
      if (folder === '') throw failure;
      return [];
    });
    for (const entry of entries) {
      // Joined with "/" on every system, because glob patterns use it.
      const relative = folder === '' ? entry.name : `${folder}/${entry.name}`;
      if (isExcluded(relative)) continue;
      if (entry.isDirectory()) folders.push(relative);
      if (!matches(relative)) continue;
      // Met only by match 1,001, so exactly 1,000 matches come back without a remark.
      if (found.length === MAX_FOUND_PATHS) {
        return shownPaths(found, `Only the first ${MAX_FOUND_PATHS} matches are shown.`);
      }
      found.push(withControlCharactersShown(path.join(top, relative)));
    }
  }
  return found.length === 0 ? 'No matches found.' : shownPaths(found);
}

/**
 * The app names folders by their real paths. A link in such a place, even one that came only now, may lead into a folder
 * that another person shares.
 */
function entriesInPlace(folder: string, max?: number): Promise<Dirent[]> {
  return withPinned(folder, async ({ path: place, isInPlace }) => {
    const entries = await listDirStrict(place, max);
    // Asked after the read, so a link put there meanwhile makes the entries be thrown away.
    if (!(await isInPlace())) throw new Refusal(OUTSIDE);
    return entries;
  });
}

function shownPaths(found: string[], remark?: string): string {
  return [...found, ...(remark ? [`(${remark} Narrow the pattern or the folder.)`] : [])].join('\n');
}

function answer(text: string): CallToolResult {
  return { content: [{ type: 'text', text }] };
}

function sentenceOf(failure: unknown): string {
  if (failure instanceof Refusal) return failure.message;
  // Other failures may carry full paths in their message, so only the code is passed on, as in
  // "That folder could not be read (EACCES)."
  const code = errorCode(failure);
  if (code === 'ENOTDIR') return 'That path is a file, not a folder.';
  return `That folder could not be read${code ? ` (${code})` : ''}.`;
}
