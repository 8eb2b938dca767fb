import { win32 } from 'node:path';
import { realOf } from '../foundation/paths/local-real-path.ts';
import { outsideRealOf } from '../foundation/paths/outside-real.ts';
import { personExecTarget } from '../policy/person/git-install.ts';
import { gitForWindows } from './git-for-windows.ts';
import { isRunnable, type ProgramDisk, resolveGit } from './outside-grants.ts';

type Exists = (path: string) => boolean;

/** The shell that every account of this computer has: on Windows the one that comes with Git. */
export function machineShell(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  exists: Exists = path => isRunnable(platform, path),
): string | null {
  const places = platform === 'win32' ? gitForWindows(env, 'bin', 'bash.exe') : ['/bin/bash'];
  return places.find(exists) ?? null;
}

/** The shell that this person has: the computer's, on Windows else the one of their own Git outside the roots. */
export function resolvePersonShell(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  roots: readonly string[],
  { exists = path => isRunnable(platform, path), real = realOf }: ProgramDisk = {},
): string | null {
  const shell = machineShell(platform, env, exists);
  if (shell !== null || platform !== 'win32') return shell;
  const git = resolveGit(platform, env, roots, { exists, real });
  const install = git === null ? null : personExecTarget(platform, git, exists);
  if (!install?.walk) return null;
  const own = win32.join(install.path, 'bin', 'bash.exe');
  return exists(own) && outsideRealOf(roots, real, win32)(own) !== null ? own : null;
}
