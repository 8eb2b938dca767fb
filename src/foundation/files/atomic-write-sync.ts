import {
  closeSync,
  fchmodSync,
  fsyncSync,
  linkSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '../text/failures.ts';
import type { FileData } from './atomic-write.ts';
import { mayPassSoon, renameWaitMs } from './rename-refusals.ts';
import { tempBeside } from './temp-names.ts';

/** The blocking form of the atomic writes, for small records that must be on disk before the next line runs. */

export interface RenameSystemSync {
  platform: NodeJS.Platform;
  rename(from: string, to: string): void;
}

/** Fewer than the waiting form has: this one holds up its whole thread, 2.15 s at most. */
const RENAME_ATTEMPTS_SYNC = 25;
const thisSystem: RenameSystemSync = { platform: process.platform, rename: renameSync };

/** Replaces or creates the file with exactly this mode. */
export function writeFileAtomicallySync(
  target: string,
  data: FileData,
  mode: number,
  system = thisSystem,
): void {
  const temp = tempBeside(target);
  writeTempBesideSync(temp, data, mode);
  try {
    renameOverSync(temp, target, system);
  } catch (failure) {
    dropTempSync(temp);
    throw failure;
  }
  flushFolderSync(target);
}

/** Creates the file complete or not at all; false when something already stands there. */
export function createFileAtomicallySync(target: string, data: FileData, mode: number): boolean {
  const temp = tempBeside(target);
  writeTempBesideSync(temp, data, mode);
  try {
    linkSync(temp, target);
    return true;
  } catch (failure) {
    if (errorCode(failure) === 'EEXIST') return false;
    throw failure;
  } finally {
    dropTempSync(temp);
    flushFolderSync(target);
  }
}

/** Writes a new file through to the disk; removes what it made when that fails. */
export function writeTempBesideSync(temp: string, data: FileData, mode: number): void {
  const descriptor = openSync(temp, 'wx', mode);
  try {
    try {
      // The process's file-creation mask may have narrowed the mode.
      fchmodSync(descriptor, mode);
      writeFileSync(descriptor, data);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
  } catch (failure) {
    dropTempSync(temp);
    throw failure;
  }
}

export function renameOverSync(temp: string, target: string, system = thisSystem): void {
  for (let attempt = 0; ; attempt++) {
    try {
      system.rename(temp, target);
      return;
    } catch (failure) {
      const last = attempt + 1 >= RENAME_ATTEMPTS_SYNC;
      if (last || !mayPassSoon(failure, system.platform) || !isFileOrAbsent(target)) throw failure;
    }
    sleepSync(renameWaitMs(attempt));
  }
}

export function dropTempSync(temp: string): void {
  try {
    rmSync(temp, { force: true });
  } catch {
    // Its name says what it is, so a leftover is recognised.
  }
}

export function flushFolderSync(path: string): void {
  if (process.platform === 'win32') return;
  try {
    const folder = openSync(dirname(path), 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  } catch {
    // Some file systems cannot flush a folder.
  }
}

function isFileOrAbsent(target: string): boolean {
  try {
    return statSync(target).isFile();
  } catch (failure) {
    return errorCode(failure) === 'ENOENT';
  }
}

function sleepSync(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
