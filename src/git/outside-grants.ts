import { accessSync, constants, statSync } from 'node:fs';
import { realOf } from '../foundation/paths/local-real-path.ts';
import { outsideRealOf } from '../foundation/paths/outside-real.ts';
import { pathEntriesOn, pathRulesOf } from '../foundation/paths/path-keys.ts';
import { environmentReader } from '../policy/person/person-environment.ts';
import { gitForWindows, personGitForWindows } from './git-for-windows.ts';

/** What a search for programs asks the disk. */
export interface ProgramDisk {
  /** A program lies there that this process may run. */
  exists?: ((path: string) => boolean) | undefined;
  real?: ((path: string) => string | null) | undefined;
}

/** A regular file, links followed, that this process may execute. */
export function isRunnable(platform: NodeJS.Platform, path: string): boolean {
  try {
    if (!statSync(path).isFile()) return false;
    if (platform !== 'win32') accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * The git that runs with the person's rights. It never comes out of the roots, the folders that the assistant writes
 * in, not even through a link.
 */
export function resolveGit(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  roots: readonly string[],
  { windowsParts = ['cmd'], ...disk }: ProgramDisk & { windowsParts?: readonly string[] } = {},
): string | null {
  if (platform !== 'win32') return resolveProgram(platform, env, roots, 'git', disk);
  const parts = [...windowsParts, 'git.exe'];
  const first = [...gitForWindows(env, ...parts), ...personGitForWindows(env, ...parts)];
  return resolveProgram(platform, env, roots, 'git.exe', { ...disk, first });
}

/** The real path of a program outside the roots: one of the first places', else one on the search path. */
export function resolveProgram(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  roots: readonly string[],
  name: string,
  {
    exists = path => isRunnable(platform, path),
    real = realOf,
    first = [],
  }: ProgramDisk & { first?: readonly string[] } = {},
): string | null {
  const rules = pathRulesOf(platform);
  const outsideReal = outsideRealOf(roots, real, rules);
  const onPath = searchDirs(platform, env, roots, real).map(folder => rules.join(folder, name));
  for (const candidate of [...first, ...onPath]) {
    const program = exists(candidate) ? outsideReal(candidate) : null;
    if (program !== null) return program;
  }
  return null;
}

/** The search path with nothing on it that leads into the roots. */
export function gitSearchPath(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  roots: readonly string[],
  real = realOf,
): string {
  const { delimiter } = pathRulesOf(platform);
  // A link may lead to a folder whose name would be read as two.
  const folders = searchDirs(platform, env, roots, real).filter(folder => !folder.includes(delimiter));
  return folders.join(delimiter);
}

/** The real folders of the search path that lie outside the roots. */
export function searchDirs(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  roots: readonly string[],
  real = realOf,
): string[] {
  const rules = pathRulesOf(platform);
  const searchPath = environmentReader(env, { caseInsensitive: platform === 'win32' })('PATH');
  return pathEntriesOn(rules)(searchPath)
    .map(outsideRealOf(roots, real, rules))
    .filter(folder => folder !== null);
}
