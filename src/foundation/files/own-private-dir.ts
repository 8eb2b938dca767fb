import { chmodSync, lstatSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '../text/failures.ts';

/**
 * Whether the path is, or has just been made, a folder of this user that no other account can enter. Temporary
 * folders are shared, so another account may have put a folder or a link there first.
 */
export function ownPrivateDir(path: string, platform = process.platform): boolean {
  try {
    mkdirSync(dirname(path), { recursive: true });
    makeFolder(path);
    const status = lstatSync(path);
    if (!status.isDirectory()) return false;
    const user = process.getuid?.();
    if (platform === 'win32' || user === undefined) return true;
    if (status.uid !== user) return false;
    if ((status.mode & 0o077) !== 0) chmodSync(path, 0o700);
    return true;
  } catch {
    return false;
  }
}

function makeFolder(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (failure) {
    if (errorCode(failure) !== 'EEXIST') throw failure;
  }
}
