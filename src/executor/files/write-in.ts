import { basename, dirname } from 'node:path';
import {
  createAtomically,
  createExclusively,
  replaceAtomically,
} from '../../foundation/files/atomic-write.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import { refuse } from '../contract/envelope.ts';
import { OUTSIDE } from '../contract/refusal-texts.ts';
import { inUnmovedFolder } from '../folder-paths.ts';
import type { CallArgs, FolderAccess, OpContext } from '../operation.ts';
import { admitBesideRewind, admitRewindPin, isRewindPin, REWIND_PIN } from './checkpoint-pins.ts';
import { hashUnchanged, MAX_FINGERPRINT_FILE_BYTES } from './fingerprint.ts';
import type { HeldWrite } from './held-write.ts';
import { namedPath } from './named-path.ts';

const FILE_CHANGED =
  "The file changed on the person's computer since it was read (it was edited, replaced or removed), so nothing was written. Read it again, then write it.";

export interface WriteInDeps {
  folders: FolderAccess;
  held: HeldWrite;
}

export interface WriteInOptions {
  create?: boolean;
  /** Runs when the file is about to be replaced: `target` opens the very file, `absolute` names it. */
  beforeReplace?(target: string, absolute: string): Promise<void>;
}

/**
 * Writes the bytes as `rel_path` of the call's area; false when a file was there and had to be kept. The folder may
 * change at any moment, so everything is asked again just before the file takes its name.
 */
export function createWriteIn({ folders, held }: WriteInDeps) {
  return async function writeIn(
    ctx: OpContext,
    sessionId: string,
    args: CallArgs,
    bytes: Buffer,
    { create = false, beforeReplace }: WriteInOptions = {},
  ): Promise<boolean> {
    const { area } = args;
    const inCheckpoints = area === 'checkpoints';
    const exclusive = create || args.exclusive === true;
    const expected = expectedDigest(args.expected_sha256, exclusive);
    if (args.exclusive === true && !inCheckpoints) refuse('only a checkpoint is written exclusively');
    if (!exclusive && inCheckpoints) refuse('a checkpoint is written exclusively');
    const { root, inside } = await namedPath(folders, ctx, sessionId, args, args.rel_path);
    const admit = () => held.admit(area, root, inside, create ? 'absent-or-kept-file' : 'absent-or-file');

    return held.asWrite(area, root, async () => {
      const isPin = inCheckpoints && isRewindPin(root, inside);
      if (inCheckpoints) await folders.base(ctx, sessionId, area, args.folder);
      if (isPin) {
        if (!bytes.equals(Buffer.from(REWIND_PIN))) refuse('invalid rewind retention pin');
        await admitRewindPin(root);
      }

      const { absolute, there } = await admit();
      const current = () => folders.stillCurrent(ctx, sessionId, args);
      await current();
      if (exclusive && there) return false;
      if (inCheckpoints && !isPin) await admitBesideRewind(root, inside, bytes.length);
      await folders.mkdirChecked(dirname(absolute), current);

      return inUnmovedFolder(dirname(absolute), async (at, unmoved) => {
        const target = at(basename(absolute));
        const commit = async () => {
          await folders.stillGranted(ctx, sessionId);
          if ((await admit()).absolute !== absolute) refuse(OUTSIDE, { code: 'outside_grant' });
          await beforeReplace?.(target, absolute);
          // Nothing slow may come after this look, or what is saved meanwhile would be lost.
          if (expected !== null) await mustHold(expected, target);
          held.refuseStale(args);
          await unmoved();
        };
        if (inCheckpoints) return createAtomically(target, bytes, commit);
        if (create) return createWhole(target, bytes, commit);
        await replaceAtomically(target, bytes, commit);
        return true;
      });
    });
  };
}

function expectedDigest(expected: unknown, exclusive: boolean): string | null {
  if (expected === undefined) return null;
  if (typeof expected !== 'string' || !/^[0-9a-f]{64}$/.test(expected)) {
    return refuse('expected_sha256 must be a sha256 in lowercase hex');
  }
  return exclusive ? refuse('expected_sha256 is for replacing a file') : expected;
}

async function mustHold(expected: string, file: string): Promise<void> {
  const found = await hashUnchanged('', file, { left: MAX_FINGERPRINT_FILE_BYTES }).catch(() => null);
  if (found?.hex !== expected) refuse(FILE_CHANGED, { code: 'file_changed' });
}

/** How a disk without hard links refuses one. */
const NO_HARD_LINKS = new Set(['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EISDIR']);
const NEW_FILE_MODE = 0o666;

/** The file appears complete, or, on a disk that cannot do that, is removed again when it cannot be completed. */
async function createWhole(target: string, bytes: Buffer, commit: () => Promise<void>): Promise<boolean> {
  try {
    return await createAtomically(target, bytes, commit, NEW_FILE_MODE);
  } catch (failure) {
    if (!NO_HARD_LINKS.has(errorCode(failure) ?? '')) throw failure;
    return createExclusively(target, bytes, commit, NEW_FILE_MODE);
  }
}
