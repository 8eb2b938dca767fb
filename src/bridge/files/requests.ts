/*
 * Rebuilds raw input for tool calls and for opening documents into new objects that hold checked
 * fields alone. For a call, the ids and the tool name are checked first, then rebuildCallArgs
 * returns either the arguments or a sentence, which becomes the message of a refusal. Opening has
 * a single way to fail, null, and leaves the wording to its caller.
 */
import { allRebuilt, entriesOf, membersOf, wellFormed } from '../plain-data.ts';
import {
  type DesktopFilesTool,
  type FilesCallArgs,
  type FilesCallRequest,
  type FilesOpenRequest,
  type FilesRefusal,
  isBridgePath,
  isTool,
  MAX_BRIDGE_PATH_CHARS,
  MAX_EXCLUDE_PATTERNS,
  MAX_PATTERN_CHARS,
  parseGrantId,
  parseSessionId,
  refusal,
} from './contract.ts';

/** The only documents that a page may open, by extension, and the kind of app that shows them. */
export const OPENABLE_IN_DEFAULT_APP = { docx: 'word', pptx: 'powerpoint', xlsx: 'excel' } as const;

export function isOpenableInDefaultApp(name: string): boolean {
  // Cuts at whichever separator comes last, so "a.docx/notes" is judged by "notes" and has no
  // extension.
  const fileName = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1);
  const dot = fileName.lastIndexOf('.');
  // A dot at 0 is a bare ".docx" and -1 is no dot at all; neither counts. Object.hasOwn keeps
  // inherited keys such as "constructor" from passing as extensions.
  return dot > 0 && Object.hasOwn(OPENABLE_IN_DEFAULT_APP, fileName.slice(dot + 1).toLowerCase());
}

export function rebuildOpenRequest(rawSessionId: unknown, rawPath: unknown): FilesOpenRequest | null {
  const sessionId = parseSessionId(rawSessionId);
  const path = shortText(rawPath, MAX_BRIDGE_PATH_CHARS);
  return sessionId !== null && path !== null && isOpenableInDefaultApp(path) ? { sessionId, path } : null;
}

/** A tool call made of its checked fields alone, or the refusal that answers it. */
export function rebuildCallRequest(
  rawSessionId: unknown,
  rawGrantId: unknown,
  name: unknown,
  rawArgs: unknown,
): FilesCallRequest | FilesRefusal {
  const sessionId = parseSessionId(rawSessionId);
  if (sessionId === null) return refusal('INVALID_ARGUMENTS', 'That conversation id is not valid.');
  if (!isTool(name)) return refusal('UNKNOWN_TOOL', 'That is not a local-file tool this app offers.');
  // An absent grant gets its own code, apart from a malformed one, because the person can cure it
  // by choosing a folder.
  if (rawGrantId === null || rawGrantId === undefined)
    return refusal('NO_GRANT', 'Choose one of the folders you granted for this conversation.');
  const grantId = parseGrantId(rawGrantId);
  if (grantId === null) return refusal('INVALID_ARGUMENTS', 'That folder id is not valid.');
  const args = rebuildCallArgs(name, rawArgs);
  // Arguments are an object, so a string can only be the sentence about what was wrong.
  if (typeof args === 'string') return refusal('INVALID_ARGUMENTS', args);
  return { sessionId, grantId, name, args };
}

/** The tool's known arguments alone, or the sentence that says what was wrong with them. */
export function rebuildCallArgs(name: DesktopFilesTool, rawArgs: unknown): FilesCallArgs | string {
  const { pattern, path, excludePatterns } = membersOf(rawArgs, 'pattern', 'path', 'excludePatterns') ?? {};
  const args: FilesCallArgs = {};
  // Only the search tool needs a pattern. For another tool a given pattern is left out without
  // complaint.
  if (name === 'desktop_search_files') {
    const glob = shortText(pattern, MAX_PATTERN_CHARS);
    if (glob === null) return 'pattern must be a short glob pattern, for example **/*.pdf.';
    args.pattern = glob;
  }
  // An empty path means the same as none and is left out; null does not, and goes on to the check.
  if (path !== undefined && path !== '') {
    if (!isBridgePath(path)) return 'The path must be a short text path inside the granted folder.';
    args.path = path;
  }
  if (name === 'desktop_search_files' && excludePatterns !== undefined) {
    const patterns = patternList(excludePatterns);
    if (!patterns) return 'excludePatterns must be a short list of short glob patterns.';
    args.excludePatterns = patterns;
  }
  return args;
}

function patternList(value: unknown): string[] | null {
  // Asks for one entry beyond the limit, so that a list that is too long shows by its length and
  // is refused, not quietly shortened.
  const patterns = entriesOf(value, MAX_EXCLUDE_PATTERNS + 1);
  if (!patterns || patterns.length > MAX_EXCLUDE_PATTERNS) return null;
  return allRebuilt(patterns, pattern => shortText(pattern, MAX_PATTERN_CHARS));
}

function shortText(value: unknown, max: number): string | null {
  // Text over the limit is refused and not cut, since a shortened path or glob would name
  // something else. Exactly `max` units still pass.
  if (typeof value !== 'string' || value === '' || value.length > max || value.includes('\0')) return null;
  return wellFormed(value);
}
