import { constants } from 'node:buffer';
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { realPathOfOpened } from '../../foundation/files/pinned-path.ts';
import { READ_NONBLOCKING, sameFile } from '../../foundation/paths/file-probes.ts';
import { resolvedOrNull, type SearchRoot, statusOf } from './search-root.ts';

/** Most files fit, and are read into the same memory one after another. */
const SHARED_BYTES = 256 * 1024;

export interface OpenedFile {
  /** Good until the next file is read. */
  bytes: Buffer;
  /** Whether the path still names this very file, a regular one inside the root. */
  isStillThere(): boolean;
}

/** Reads whole files of at most `maxBytes`, and hands each over while it is open. */
export function createFileReader(root: SearchRoot, maxBytes: number) {
  const shared = Buffer.allocUnsafeSlow(SHARED_BYTES);
  // No text holds more.
  const cap = Math.floor(Math.min(maxBytes, constants.MAX_STRING_LENGTH));

  function read<T>(path: string, use: (file: OpenedFile) => T): T | 'large' | 'unreadable' {
    const opened = openOrNull(path);
    if (opened === null) return 'unreadable';
    try {
      const bytes = bytesOf(opened);
      return typeof bytes === 'string'
        ? bytes
        : use({ bytes, isStillThere: () => isStillThere(opened, path) });
    } finally {
      closeSync(opened);
    }
  }

  function bytesOf(opened: number): Buffer | 'large' | 'unreadable' {
    try {
      return wholeFile(opened) ?? 'large';
    } catch {
      return 'unreadable';
    }
  }

  /** Null above the cap. The size is asked only of files that do not fit the shared memory. */
  function wholeFile(opened: number): Buffer | null {
    let buffer = shared;
    let length = 0;
    for (;;) {
      // One byte beyond the cap tells that there is more.
      const read = readSync(opened, buffer, length, Math.min(buffer.length, cap + 1) - length, length);
      if (read === 0) return buffer.subarray(0, length);
      length += read;
      if (length > cap) return null;
      if (length === buffer.length) {
        const { size } = fstatSync(opened);
        if (size > cap) return null;
        buffer = Buffer.concat([buffer], Math.max(size + 1, 2 * length));
      }
    }
  }

  function isStillThere(opened: number, path: string): boolean {
    if (!root.holds(realPathOfOpened(opened) ?? resolvedOrNull(path))) return false;
    const status = fstatSync(opened, { bigint: true });
    const named = statusOf(path);
    return status.isFile() && named !== null && sameFile(status, named);
  }

  return { read };
}

function openOrNull(path: string): number | null {
  try {
    return openSync(path, READ_NONBLOCKING);
  } catch {
    return null;
  }
}
