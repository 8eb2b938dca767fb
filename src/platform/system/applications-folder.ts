import { spawn } from 'node:child_process';
import { cpSync, existsSync, renameSync, rmSync } from 'node:fs';
import { posix } from 'node:path';
import { runSync } from '../../foundation/processes/run-program.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import type { AppProcess, PlatformName } from '../contract.ts';

export interface ApplicationsFolderDeps {
  platform: PlatformName;
  executablePath: string;
  home: string;
  applications?: string;
  /** Starts the moved app once this process has ended. */
  relaunch?(bundle: string): void;
}

/** Where macOS apps belong. After a successful move the caller ends the app, which then starts from there. */
export function createApplicationsFolder({
  platform,
  executablePath,
  home,
  applications = '/Applications',
  relaunch = relaunchAfterEnd,
}: ApplicationsFolderDeps): Pick<AppProcess, 'inApplicationsFolder' | 'moveToApplicationsFolder'> {
  const bundle = /^.*?\.app(?=\/)/.exec(executablePath)?.[0];

  return {
    inApplicationsFolder: () =>
      platform === 'darwin' &&
      [applications, posix.join(home, 'Applications')].some(folder =>
        executablePath.startsWith(`${folder}/`),
      ),
    moveToApplicationsFolder(onConflict) {
      if (platform !== 'darwin' || !bundle) return false;
      const target = posix.join(applications, posix.basename(bundle));
      if (existsSync(target)) {
        if (!onConflict(isRunning(target) ? 'existsAndRunning' : 'exists')) return false;
        const trashed = `${posix.basename(bundle, '.app')} ${Date.now()}.app`;
        renameSync(target, posix.join(home, '.Trash', trashed));
      }
      moveBundle(bundle, target);
      relaunch(target);
      return true;
    },
  };
}

function moveBundle(bundle: string, target: string): void {
  try {
    return renameSync(bundle, target);
  } catch (error) {
    // From a disk image, which is another volume and cannot be written.
    if (!['EXDEV', 'EROFS', 'EACCES', 'EPERM'].includes(errorCode(error) ?? '')) throw error;
  }
  try {
    cpSync(bundle, target, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true });
  } catch (error) {
    rmSync(target, { recursive: true, force: true });
    throw error;
  }
}

function isRunning(bundle: string): boolean {
  return runSync('/usr/bin/pgrep', ['-f', `${bundle}/Contents/MacOS/`], { timeout: 5_000 }).status === 0;
}

/** A start while this process lives would only hand its arguments over and end. */
function relaunchAfterEnd(bundle: string): void {
  const script = 'while kill -0 "$1" 2>/dev/null; do sleep 0.1; done; exec /usr/bin/open "$2"';
  const args = ['-c', script, 'sh', String(process.pid), bundle];
  spawn('/bin/sh', args, { detached: true, stdio: 'ignore' }).unref();
}
