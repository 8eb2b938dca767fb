import type { Dirent } from 'node:fs';
import { rm, rmdir, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { forEachEntry } from '../../foundation/files/list-dir.ts';
import { isSamePath, isWithin } from '../../foundation/paths/path-keys.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import { sameState } from '../../policy/write-admission.ts';
import { fail, refuse } from '../contract/envelope.ts';
import { inUnmovedFolder } from '../folder-paths.ts';
import type { Operation, OperationServices } from '../operation.ts';
import { admitCheckpointRemoval } from './checkpoint-pins.ts';
import { createHeldWrite, type HeldWriteServices } from './held-write.ts';
import { namedPath, pathToRead } from './named-path.ts';
import { orFailed } from './write-operations.ts';

const CHANGED_MEANWHILE = 'That file changed while it was being removed, so it was kept.';

export function createRemoveOperations(services: Pick<OperationServices, 'folders'> & HeldWriteServices) {
  const { folders } = services;
  const held = createHeldWrite(services);

  const fs_delete: Operation = async (ctx, sessionId, args) => {
    held.refuseStale(args);
    const { area, rel_path: path } = args;
    if (typeof path !== 'string') refuse('path must be a string');
    if (area !== 'root' && area !== 'checkpoints') refuse(`unknown area: ${area}`);
    const { root, inside } = await namedPath(folders, ctx, sessionId, args, path);
    const current = () => folders.stillCurrent(ctx, sessionId, args);

    const remove = async (): Promise<boolean> => {
      if (area === 'checkpoints') await admitCheckpointRemoval(root, inside);
      const first = await held.admit(area, root, inside, 'absent-or-file');
      await current();
      const { there } = first;
      if (!there) return false;
      const deleted = await inUnmovedFolder(dirname(first.absolute), async (at, unmoved) => {
        // The last look before the removal: nothing slow may come between, or a file saved meanwhile would be lost.
        const now = await held.admit(area, root, inside, 'absent-or-file');
        const same = now.absolute === first.absolute && now.there && sameState(now.there, there);
        if (!same) refuse(CHANGED_MEANWHILE, { retryable: true });
        await unmoved();
        return removeFile(at(basename(first.absolute)));
      });
      if (deleted && area === 'checkpoints') await removeEmptied(dirname(first.absolute), root);
      return deleted;
    };
    return orFailed(
      'fs_delete',
      async () => ({ ok: true, path, deleted: await held.asWrite(area, root, remove) }),
      { path },
    );
  };

  const prune_bytecode_caches: Operation = async (ctx, sessionId, args) => {
    held.refuseStale(args);
    const { area } = args;
    if (area !== 'skills') refuse(`unknown area: ${area}`);
    const { root, absolute } = await pathToRead(folders, ctx, sessionId, args, args.rel_path ?? '.');
    const current = () => folders.stillCurrent(ctx, sessionId, args);
    const { removed, unreadable } = await held.asWrite(area, root, async () => {
      await current();
      return pruneCaches(absolute, current);
    });
    if (unreadable === 0) return { ok: true, removed };
    return fail(`${unreadable} folder(s) could not be read, so their bytecode caches may remain.`, {
      removed,
      unreadable,
    });
  };

  return { fs_delete, prune_bytecode_caches };
}

/** False when it was gone already. */
async function removeFile(file: string): Promise<boolean> {
  try {
    await unlink(file);
    return true;
  } catch (failure) {
    if (errorCode(failure) === 'ENOENT') return false;
    throw failure;
  }
}

/** Removes the folders that a removal has left empty, up to the area's own. */
async function removeEmptied(folder: string, area: string): Promise<void> {
  for (let at = folder; isWithin(area, at) && !isSamePath(area, at); at = dirname(at)) {
    const removed = await rmdir(at).then(
      () => true,
      () => false,
    );
    if (!removed) return;
  }
}

/** Removes what Python keeps of its compiled modules, below the folder. Links are left alone. */
async function pruneCaches(top: string, check: () => Promise<void>) {
  const count = { removed: 0, unreadable: 0 };
  const folders = [top];
  for (const folder of folders) {
    let entered = false;
    const prune = inUnmovedFolder(folder, at => {
      entered = true;
      return forEachEntry(at('.'), async entry => {
        if (entry.isDirectory() && entry.name !== '__pycache__') folders.push(join(folder, entry.name));
        if (!isBytecode(entry)) return;
        await check();
        await rm(at(entry.name), { recursive: true, force: true });
        count.removed++;
      });
    });
    const read = await prune.catch(failure => {
      if (entered) throw failure;
      return false;
    });
    if (!read) count.unreadable++;
  }
  return count;
}

function isBytecode(entry: Dirent): boolean {
  return entry.isDirectory() ? entry.name === '__pycache__' : entry.isFile() && entry.name.endsWith('.pyc');
}
