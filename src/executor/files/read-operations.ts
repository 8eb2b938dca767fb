import { stat } from 'node:fs/promises';
import { readRange, readTextPrefix } from '../../foundation/files/bounded-read.ts';
import { statIdentified } from '../../policy/path-verdict.ts';
import { resolvedInFolder } from '../../policy/resolved-in-folder.ts';
import { refuse } from '../contract/envelope.ts';
import type { Operation, OperationServices } from '../operation.ts';
import { ANY_BYTES, mimeTypeOf } from './mime-type.ts';
import { pathToRead, resolvedPath, unchanged } from './named-path.ts';

/** In code points. */
const MAX_TEXT_CHARS = 16_000_000;
/** Base64 makes a third more of it, which still has to fit one result. */
const MAX_READ_BYTES = 12 * 1024 * 1024 - 64 * 1024;
const CUT_MARK = '\n...<truncated>...';

export function createReadOperations({ folders }: Pick<OperationServices, 'folders'>) {
  const fs_read_text: Operation = async (ctx, sessionId, args) => {
    const maxChars = countOf(args.max_chars, 'max_chars');
    if (maxChars > MAX_TEXT_CHARS) {
      refuse(`max_chars is larger than one read allows (at most ${MAX_TEXT_CHARS})`);
    }
    const file = await pathToRead(folders, ctx, sessionId, args, args.rel_path);
    await mustBeFile(file.absolute, args.rel_path);
    const { text, truncated, opened } = await readTextPrefix(file.absolute, maxChars);
    await unchanged(file, opened);
    return {
      ok: true,
      path: args.rel_path,
      resolved_path: resolvedPath(file),
      text: truncated ? text + CUT_MARK : text,
      truncated,
    };
  };

  const fs_read_bytes_b64_range: Operation = async (ctx, sessionId, args) => {
    const maxBytes = countOf(args.max_bytes, 'max_bytes');
    const offset = countOf(args.offset, 'offset');
    if (maxBytes > MAX_READ_BYTES) {
      refuse(
        `max_bytes is larger than the person's computer can send in one read (at most ${MAX_READ_BYTES}); read a smaller range`,
      );
    }
    const file = await pathToRead(folders, ctx, sessionId, args, args.rel_path);
    await mustBeFile(file.absolute, args.rel_path);
    // One byte more tells whether the file goes on.
    const { data, opened } = await readRange(file.absolute, offset, maxBytes + 1);
    await unchanged(file, opened);
    const sent = data.subarray(0, maxBytes);
    return {
      ok: true,
      path: args.rel_path,
      resolved_path: resolvedPath(file),
      mime: mimeTypeOf(file.absolute) ?? ANY_BYTES,
      b64: sent.toString('base64'),
      truncated: data.length > maxBytes,
      bytes_returned: sent.length,
    };
  };

  const resolve_path: Operation = async (ctx, sessionId, args) => {
    const { rel_path: path, area, folder } = args;
    if (typeof path !== 'string' || path.includes('\0')) return refuse('rel_path must be a string');
    const root = await folders.base(ctx, sessionId, area, folder);
    return { ok: true, path, resolved_path: resolvedInFolder(root, path) };
  };

  const verify_file_exists: Operation = async (ctx, sessionId, args) => {
    const named = await pathToRead(folders, ctx, sessionId, args, args.path, { asWritten: true });
    const there = await statIdentified(named.absolute).catch(() => null);
    if (there) await unchanged(named, there);
    return { ok: there !== null, retryable: false, path: args.path };
  };

  const resolve_workspace_dir: Operation = async (ctx, sessionId, args) => {
    if (args.area !== 'skills') refuse(`unknown area: ${args.area}`);
    const path = args.rel_path ?? '.';
    const { absolute } = await pathToRead(folders, ctx, sessionId, args, path);
    const there = await stat(absolute).catch(() => null);
    if (!there?.isDirectory()) refuse(`dir not found: ${path}`);
    return { ok: true, path: absolute };
  };

  return { fs_read_text, fs_read_bytes_b64_range, resolve_path, verify_file_exists, resolve_workspace_dir };
}

function countOf(value: unknown, name: string): number {
  return Number.isSafeInteger(value) && Number(value) >= 0
    ? Number(value)
    : refuse(`${name} must be a non-negative integer`);
}

async function mustBeFile(absolute: string, path: unknown): Promise<void> {
  const there = await stat(absolute).catch(() => null);
  if (!there?.isFile()) refuse(`file not found: ${path}`);
}
