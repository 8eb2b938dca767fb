/*
 * Answers a page's request to list or search a granted folder. The grant is checked first, then
 * the path is resolved and its present state noted, and only then is the files server asked. When
 * the answer is back, the path and the grant are checked again, because either may have changed
 * during the wait. What remains goes through shapeContent, which makes paths relative to the
 * folder or leaves them out, in error texts too.
 */
import path from 'node:path';
import {
  type DesktopFilesTool,
  type FilesCallRequest,
  type FilesCallResult,
  type FilesContentBlock,
  refusal,
} from '../../../bridge/files/contract.ts';
import { statInPlace } from '../../../foundation/files/pinned-path.ts';
import { parsedUrl } from '../../../foundation/http/parsed-url.ts';
import { probe, Uninspectable } from '../../../foundation/paths/file-probes.ts';
import { type PathRules, toGrantRelative } from '../../../foundation/paths/path-keys.ts';
import { withControlCharactersShown } from '../../../foundation/text/text.ts';
import { isRecord } from '../../../foundation/text/value-guards.ts';
import { NOT_FOUND, resolveInGrant, stillNames } from '../../../policy/path-verdict.ts';
import type { FolderGrant, FolderGrantRecords } from '../folder-grant-records.ts';
import type { FilesChild } from './files-child.ts';

/** The page's tools and those of the files server behind them. */
const UPSTREAM: Record<DesktopFilesTool, string> = {
  desktop_list_directory: 'list_directory',
  desktop_search_files: 'search_files',
};

const REVOKED = refusal('REVOKED', 'That folder is no longer granted. Ask the person to grant it again.');
const REVOKED_MEANWHILE = refusal(
  'REVOKED',
  'That folder was revoked while it was being read, so nothing was returned.',
);
const NO_GRANT = refusal('NO_GRANT', 'That folder has not been granted for this conversation.');
const NOT_CHECKED = refusal(
  'TOOL_ERROR',
  'The desktop app could not check that path (it may not have permission to open it), so nothing was read.',
);
const NOT_RESPONDING = refusal(
  'HOST_UNAVAILABLE',
  'The desktop file host is not responding. Try again shortly.',
);
const STOPPED = refusal('HOST_UNAVAILABLE', 'The desktop file host stopped before it answered. Try again.');

export interface LocalFileToolsDeps {
  grants: Pick<FolderGrantRecords, 'get' | 'holds' | 'wasRevoked'>;
  ensureChild(): Promise<FilesChild | null>;
}

/** Answers the page's local-file tools from the files server. Each path is judged before and after it was read. */
export function createLocalFileTools({ grants, ensureChild }: LocalFileToolsDeps) {
  return async (owner: number, request: FilesCallRequest): Promise<FilesCallResult> => {
    const grant = grants.get(request.grantId);
    // A missing grant fails here as well, since undefined is never equal to the owner's number. A
    // grant of another owner or session gets the same refusals as one that does not exist.
    if (grant?.ownerId !== owner || grant.sessionId !== request.sessionId) {
      return grants.wasRevoked(request.grantId) ? REVOKED : NO_GRANT;
    }
    try {
      // Awaited here so that an Uninspectable thrown inside read reaches the catch.
      return await read(grant, request);
    } catch (failure) {
      if (failure instanceof Uninspectable) return NOT_CHECKED;
      throw failure;
    }
  };

  async function read(grant: FolderGrant, { name, args }: FilesCallRequest): Promise<FilesCallResult> {
    const verdict = await resolveInGrant(grant.root, args.path);
    if (!verdict.ok) return verdict;
    // Remembers what the path names now; stillNames compares this with what is there after the
    // read.
    const seen = await probe(statInPlace, verdict.absolute);
    if (!seen) return NOT_FOUND;

    const child = await ensureChild();
    // No child may also mean that the last folder was withdrawn, so the grant decides which reason
    // the page gets.
    if (!child) return grants.holds(grant) ? NOT_RESPONDING : REVOKED_MEANWHILE;
    // The path comes after the spread and replaces the page's own: the server is given exactly the
    // path that was judged. A rejected call becomes null, to be explained below.
    const answer = await child
      .callTool(UPSTREAM[name], { ...args, path: verdict.absolute })
      .catch(() => null);
    if (!answer) return grants.holds(grant) ? STOPPED : REVOKED_MEANWHILE;

    const after = await stillNames(grant.root, args.path, verdict.absolute, seen, statInPlace);
    if (!after.ok) return after;
    // Comes after the last await. From here to the return nothing else can run, so a grant cannot
    // be withdrawn between this check and the answer.
    if (!grants.holds(grant)) return REVOKED_MEANWHILE;
    const content = shapeContent(name, grant.root, answer.content);
    return answer.isError ? refusal('TOOL_ERROR', errorText(content)) : { ok: true, content };
  }
}

function errorText(content: readonly FilesContentBlock[]): string {
  const texts = content.flatMap(block => (block.type === 'text' ? [block.text] : []));
  // Also covers an error answer with no text or only blanks, so the refusal has a sentence.
  return texts.join('\n').trim() || 'The file host could not complete that request.';
}

// ── What the page sees of an answer: no path of this computer ───────────────────────────────────────────

export function shapeContent(
  name: DesktopFilesTool,
  root: string,
  content: readonly unknown[],
  rules: PathRules = path,
): FilesContentBlock[] {
  // Search answers hold one path per line and can be judged line by line; a listing holds names
  // and free text, where only the folder's own path is replaced.
  const shapeText = name === 'desktop_search_files' ? relativizeLines : scrubRoot;
  return content.flatMap((block): FilesContentBlock[] => {
    // An empty array makes flatMap drop the block, so only the kinds handled below get through.
    if (!isRecord(block)) return [];
    const { type, text, data, mimeType, resource } = block;
    if (type === 'text' && typeof text === 'string') return [{ type, text: shapeText(root, text, rules) }];
    if ((type === 'image' || type === 'audio') && typeof data === 'string') {
      return [{ type, data, mimeType: typeof mimeType === 'string' ? mimeType : 'application/octet-stream' }];
    }
    return type === 'resource' && isRecord(resource) ? shapeResource(root, resource, rules) : [];
  });
}

function shapeResource(
  root: string,
  { uri, blob, mimeType }: Record<string, unknown>,
  rules: PathRules,
): FilesContentBlock[] {
  if (typeof blob !== 'string') return [];
  // A URI that is no file, or lies outside the folder, is shown as "." while its blob is kept.
  const shown = `file-grant:${relativeOfFileUrl(root, uri, rules) ?? '.'}`;
  return [
    { type: 'resource', resource: { uri: shown, blob, ...(typeof mimeType === 'string' && { mimeType }) } },
  ];
}

function relativeOfFileUrl(root: string, uri: unknown, rules: PathRules): string | null {
  const url = typeof uri === 'string' ? parsedUrl(uri) : null;
  if (url?.protocol !== 'file:') return null;
  try {
    // A Windows file URL has a slash before the drive: "/C:/Users/Ada/app/x" loses it and then
    // becomes "x" for the root "C:\Users\Ada\app".
    return toGrantRelative(root, decodeURIComponent(url.pathname).replace(/^\/(?=[a-z]:)/i, ''), rules);
  } catch {
    // decodeURIComponent throws on a broken escape such as "%zz"; the caller then shows ".".
    return null;
  }
}

/**
 * Each line that is a path of the folder becomes relative to it; a path outside it is left out. The files server shows
 * control characters, so that also a folder with a line break in its name stands in one line.
 */
function relativizeLines(root: string, text: string, rules: PathRules): string {
  // The root has to be written as the server writes it, or a folder with a line break in its name
  // would match none of its own lines.
  const folder = withControlCharactersShown(root);
  return text
    .split(/\r?\n/)
    .map(line =>
      rules.isAbsolute(line) ? toGrantRelative(folder, line, rules) : scrubRoot(folder, line, rules),
    )
    .filter(line => line !== null)
    .join('\n');
}

/** The folder's own path reads as "."; on Windows in any letter case. */
function scrubRoot(root: string, text: string, rules: PathRules = path): string {
  // Windows paths may come with either slash, so both spellings are looked for.
  const written = [root, root.replaceAll('\\', '/')];
  // POSIX names are replaced literally and with their letter case, since "App" and "app" can be
  // two folders there.
  if (rules.sep === '/') return written.reduce((rest, folder) => rest.replaceAll(folder, '.'), text);
  // Escaped because a folder name may hold pattern characters: unescaped, the brackets in "app
  // (1)" would form a group and the name would not be found.
  const anyCase = written.map(folder => folder.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|');
  return text.replace(new RegExp(anyCase, 'gi'), '.');
}
