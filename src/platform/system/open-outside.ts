import { spawn } from 'node:child_process';
import { posix, win32 } from 'node:path';
import { failureMessage } from '../../foundation/text/failures.ts';
import { requiredSystem32Program } from '../../foundation/windows/windows-folder.ts';
import type { PlatformName } from '../contract.ts';

export interface OpenOutsideDeps {
  platform: PlatformName;
  env: NodeJS.ProcessEnv;
  /** How long the opener may run before it counts as having opened the thing. */
  settledMs?: number;
}

/** Where no desktop runs, the opener becomes the browser itself and ends only with it; refusals come at once. */
const SETTLED_MS = 5_000;

/** Hands URLs and files to the programs that the person uses for them. */
export function createOpenOutside({ platform, env, settledMs = SETTLED_MS }: OpenOutsideDeps) {
  const { isAbsolute } = platform === 'win32' ? win32 : posix;

  /** Null when it was opened, else why not. */
  function open(target: string): Promise<string | null> {
    return new Promise(resolve => {
      const [program, ...args] = openerOf(platform);
      // Alive without us: what it started goes on when the app ends.
      const child = spawn(program, [...args, target], { env, stdio: 'ignore', detached: true });
      child.unref();
      const timer = setTimeout(resolve, settledMs, null);
      const settle = (failure: string | null) => {
        clearTimeout(timer);
        resolve(failure);
      };
      child.on('error', () => settle('This computer has no program that opens files and links.'));
      child.on('exit', code => settle(code === 0 ? null : refusalOf(code)));
    });
  }

  return {
    async openExternal(url: string): Promise<void> {
      // The parsed form begins with a scheme, so it cannot be read as an option.
      const failure = await open(new URL(url).href);
      if (failure !== null) throw new Error(failure);
    },
    async openPath(path: string): Promise<string> {
      if (!isAbsolute(path)) return 'Only a full path can be opened.';
      try {
        return (await open(path)) ?? '';
      } catch (error) {
        return failureMessage(error, 'The file could not be opened.');
      }
    },
  };
}

function openerOf(platform: PlatformName): [string, ...string[]] {
  switch (platform) {
    case 'linux':
      return ['xdg-open'];
    case 'darwin':
      return ['/usr/bin/open'];
    case 'win32':
      return [requiredSystem32Program('rundll32.exe'), 'url.dll,FileProtocolHandler'];
  }
}

function refusalOf(code: number | null): string {
  switch (code) {
    case 2:
      return 'The file does not exist.';
    case 3:
      return 'This computer has no program for it.';
    default:
      return 'The system could not open it.';
  }
}
