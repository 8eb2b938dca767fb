/*
 * Computes digests, identities and write stamps for the files named in one call. A first pass
 * resolves each path, records defaults and adds up the sizes, so that too large a request is
 * refused before anything is hashed. A second pass hashes the queued files one after another under
 * a shared byte budget. A refusal in either pass is returned as its envelope, and any other
 * failure is reported with the path being handled at the time.
 */
import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { probe, READ_NONBLOCKING, Uninspectable } from '../../foundation/paths/file-probes.ts';
import { toGrantRelative } from '../../foundation/paths/path-keys.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { fail, Refusal, refuse } from '../contract/envelope.ts';
import type { CallArgs, Operation, OperationServices } from '../operation.ts';
import { type PathToRead, pathToRead, unchanged } from './named-path.ts';

export const MAX_FINGERPRINT_FILE_BYTES = 100 * 1024 * 1024;
const MAX_FINGERPRINT_TOTAL_BYTES = 250 * 1024 * 1024;
const HASH_CHUNK = 1024 * 1024;

interface NamedFile extends PathToRead {
  /** As the service wrote it, which is how the answer names it. */
  path: string;
}

export function createFingerprintOperation({
  folders,
  platform,
}: Pick<OperationServices, 'folders' | 'platform'>) {
  const fingerprint_files: Operation = async (ctx, sessionId, args) => {
    const { paths } = args;
    if (!Array.isArray(paths)) return refuse('paths must be a list');
    // Anything that is not a record becomes an empty one, which the loop then refuses for lacking
    // a string path.
    const entries = paths.map((entry: unknown): CallArgs => (isRecord(entry) ? entry : {}));
    // A missing `folder` counts as a value of its own, so one entry without it and one naming a
    // folder already make two.
    const folderNames = new Set(entries.filter(({ area }) => area === 'root').map(({ folder }) => folder));
    if (folderNames.size > 1) refuse('one device call cannot reach two folders');

    const fingerprints = new Map<string, string | null>();
    const identities = new Map<string, string | null>();
    const exists = new Map<string, boolean>();
    const writeStamps = new Map<string, string>();
    const files: NamedFile[] = [];
    let handled = '?';
    try {
      let total = 0;
      for (const entry of entries) {
        const { path } = entry;
        if (typeof path !== 'string') return refuse('each path must be a string');
        handled = path;
        const named = await pathToRead(folders, ctx, sessionId, entry, path, { asWritten: true });
        const there = await probe(bigintStat, named.absolute);
        const place = toGrantRelative(named.root, named.absolute);
        if (place === null) return refuse(`output '${path}' is outside the folder`);

        exists.set(path, there !== null);
        // Stays null for a missing path, for anything but a regular file, and when only identities
        // are asked for.
        fingerprints.set(path, null);
        // A missing file has no file number, so its place within the folder identifies it, in
        // lower case on Windows, where names differing only in case usually mean the same file.
        identities.set(path, platform === 'win32' ? place.toLowerCase() : place);
        writeStamps.delete(path);
        if (!there?.isFile()) continue;
        if (args.identities_only === true) {
          await unchanged(named, there);
          identities.set(path, await physicalIdentity(named.root, there));
          continue;
        }
        total += Number(there.size);
        // Three files of 90 MiB each pass the single limit, but the third brings the total to 270
        // MiB and the call is refused.
        if (there.size > MAX_FINGERPRINT_FILE_BYTES || total > MAX_FINGERPRINT_TOTAL_BYTES) tooLarge(path);
        files.push({ ...named, path });
      }

      const budget = { left: MAX_FINGERPRINT_TOTAL_BYTES };
      for (const file of files) {
        handled = file.path;
        ctx.signal?.throwIfAborted();
        const { hex, opened, stamp } = await hashUnchanged(file.path, file.absolute, budget);
        // Passes the status of the handle that was hashed, not that of the first pass, so the
        // check concerns the file whose bytes were read.
        await unchanged(file, opened);
        fingerprints.set(file.path, hex);
        writeStamps.set(file.path, stamp);
        identities.set(file.path, await physicalIdentity(file.root, opened));
      }
    } catch (failure) {
      return failure instanceof Refusal ? failure.envelope : couldNotRead(handled, failure);
    }

    const answer = { ok: true, retryable: false, fingerprints: Object.fromEntries(fingerprints) };
    // A disk without file numbers cannot tell two names of one file from two files.
    if ([...identities.values()].includes(null)) return answer;
    return {
      ...answer,
      identities: Object.fromEntries(identities),
      exists: Object.fromEntries(exists),
      ...(writeStamps.size > 0 && { write_stamps: Object.fromEntries(writeStamps) }),
    };
  };

  return { fingerprint_files };
}

export interface HashedFile {
  /** SHA-256, lower-case hex. */
  hex: string;
  /**
   * Taken from the open handle before its first byte is read.
   */
  opened: BigIntStats;
  /** Changes whenever the file is written. */
  stamp: string;
}

/** The file's digest. Refuses when the file is larger than the budget, or changed or was replaced meanwhile. */
export async function hashUnchanged(
  path: string,
  absolute: string,
  budget: { left: number },
): Promise<HashedFile> {
  const hash = createHash('sha256');
  const { opened, closing, read } = await withOpened(absolute, async handle => {
    const opened = await handle.stat({ bigint: true });
    const size = Number(opened.size);
    // Checked again on the open file, which may have grown since the first pass. The budget
    // shrinks before the reading and is shared by the caller's later files.
    if (size > Math.min(MAX_FINGERPRINT_FILE_BYTES, budget.left)) tooLarge(path);
    budget.left -= size;

    // An empty file gets an empty buffer and skips the loop; its digest is that of no bytes.
    const buffer = Buffer.alloc(Math.min(HASH_CHUNK, size));
    let read = 0;
    while (read < size) {
      // A read may return less than asked for, so the position advances by `bytesRead`. A file of
      // 2.5 MiB takes at least three reads.
      const { bytesRead } = await handle.read(buffer, 0, Math.min(buffer.length, size - read), read);
      // The file has become shorter than its first status said. Without this the loop would never
      // end; the length check below then refuses.
      if (bytesRead === 0) break;
      hash.update(buffer.subarray(0, bytesRead));
      read += bytesRead;
    }
    return { opened, closing: await handle.stat({ bigint: true }), read };
  });
  // The old handle keeps showing the old file after another one takes its name, so only a second
  // open by path reveals a replacement. A failure here counts as changed.
  const reopened = await withOpened(absolute, handle => handle.stat({ bigint: true })).catch(() => null);

  const signature = signatureOf(opened);
  const same = reopened && signature === signatureOf(closing) && signature === signatureOf(reopened);
  if (!same || BigInt(read) < opened.size) refuse(`output '${path}' changed while fingerprinting`);
  return {
    hex: hash.digest('hex'),
    opened,
    stamp: `${opened.mtimeNs.toString(16)}:${opened.ctimeNs.toString(16)}`,
  };
}

async function withOpened<T>(absolute: string, use: (handle: FileHandle) => Promise<T>): Promise<T> {
  const handle = await open(absolute, READ_NONBLOCKING);
  try {
    // The `await` keeps the handle open until `use` has finished; returning the bare promise would
    // close it too early.
    return await use(handle);
  } finally {
    // A failed close must not replace the result or the error of `use`.
    await handle.close().catch(() => {});
  }
}

/**
 * The change time is included because a program can set the modification time back after writing,
 * but not the change time.
 */
function signatureOf({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join(':');
}

/** One text for one file, whatever its names; null on a disk that gives files no numbers. */
async function physicalIdentity(root: string, file: BigIntStats): Promise<string | null> {
  const folder = await bigintStat(root);
  // One null is enough to leave identities, `exists` and write stamps out of the whole answer.
  if (folder.ino <= 0n || file.ino <= 0n) return null;
  return `file::${[folder.dev, folder.ino, file.dev, file.ino].map(id => id.toString(16)).join(':')}`;
}

function bigintStat(path: string): Promise<BigIntStats> {
  return stat(path, { bigint: true });
}

function tooLarge(path: string): never {
  return refuse(`output '${path}' exceeds the fingerprint size limit`);
}

function couldNotRead(path: string, failure: unknown) {
  const reason = failure instanceof Uninspectable ? failure.message : errorCode(failure);
  return fail(`output '${path}' could not be read${reason === undefined ? '' : ` (${reason})`}`);
}
