import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { readBoundedBytes } from '../../foundation/files/bounded-read.ts';
import { isTempBesideName } from '../../foundation/files/temp-names.ts';
import { walkTree } from '../../foundation/files/walk-tree.ts';
import { probe } from '../../foundation/paths/file-probes.ts';
import { toGrantRelative } from '../../foundation/paths/path-keys.ts';
import { fail, refuse } from '../contract/envelope.ts';
import type { Operation, OperationServices } from '../operation.ts';
import { MAX_TREE_ENTRIES } from './checkpoint-area.ts';

/** The service reads many small records at once: those up to this size come with the listing. */
const TREE_INLINE_BYTES = 8 * 1024;
const TREE_INLINE_TOTAL = 4 * 1024 * 1024;
const TREE_RESULT_BYTES = 8 * 1024 * 1024;

interface TreeFile {
  rel_path: string | null;
  size: number;
  mtime_ms: number;
  b64?: string;
}

export function createCheckpointListing({ folders, turns }: Pick<OperationServices, 'folders' | 'turns'>) {
  const fs_list_tree: Operation = async (ctx, sessionId, args) => {
    if (args.area !== 'checkpoints') refuse('only the checkpoint area is listed whole');
    const area = await folders.base(ctx, sessionId, args.area, args.folder);
    const { files, full, verdict } = await turns.inWriteTurn('checkpoints', () => listTree(area, ctx.signal));
    if (verdict === 'aborted') return fail('the call was cancelled', { cancelled: true });
    if (verdict === 'unreadable') {
      return fail('the checkpoints folder could not be read whole', { retryable: true });
    }
    return { ok: true, files, truncated: full || verdict === 'exhausted' };
  };

  return { fs_list_tree };
}

async function listTree(area: string, signal?: AbortSignal) {
  const files: TreeFile[] = [];
  let resultBytes = 2;
  let inlineBytes = 0;
  let full = false;
  let uninspected = false;

  const verdict = await walkTree(area, { entries: MAX_TREE_ENTRIES, signal }, async (folder, entries) => {
    const named = entries.filter(entry => entry.isFile() && !isTempBesideName(entry.name));
    for (const { name } of named) {
      const path = join(folder, name);
      const there = await probe(at => lstat(at), path).catch(() => undefined);
      if (there === undefined) {
        uninspected = true;
        return true;
      }
      if (!there?.isFile()) continue;

      const { size, mtimeMs } = there;
      const file: TreeFile = { rel_path: toGrantRelative(area, path), size, mtime_ms: Math.floor(mtimeMs) };
      if (name.endsWith('.json') && size <= TREE_INLINE_BYTES && inlineBytes + size <= TREE_INLINE_TOTAL) {
        const read = await readBoundedBytes(path, TREE_INLINE_BYTES, { noFollow: true }).catch(() => null);
        if (read) {
          file.b64 = read.bytes.toString('base64');
          inlineBytes += read.bytes.length;
        }
      }
      resultBytes += Buffer.byteLength(JSON.stringify(file), 'utf8') + 1;
      if (resultBytes > TREE_RESULT_BYTES) {
        full = true;
        return true;
      }
      files.push(file);
    }
    return false;
  });
  return { files, full, verdict: uninspected ? 'unreadable' : verdict };
}
