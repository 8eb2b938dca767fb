import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { isSamePathOn, pathRulesOf, pathsOverlapOn } from '../../foundation/paths/path-keys.ts';

/** A folder that must be out of a sandboxed command's reach; a walked one with every folder inside it. */
export interface ExecTarget {
  path: string;
  walk: boolean;
}

/** The folders of a Git for Windows installation that hold its programs, each in a `bin` folder. */
export const GIT_FOR_WINDOWS_ENVIRONMENTS = [
  'mingw64',
  'ucrt64',
  'clangarm64',
  'clang64',
  'mingw32',
] as const;

type Exists = (path: string) => boolean;

/**
 * What has to be safe before a program runs as the person: its folder, or the whole Git for Windows installation
 * it belongs to, whose programs run each other.
 */
export function personExecTarget(
  platform: NodeJS.Platform,
  program: string,
  exists: Exists = existsSync,
): ExecTarget {
  const { dirname } = pathRulesOf(platform);
  const own = dirname(program);
  if (platform === 'win32') {
    for (let folder = own; ; folder = dirname(folder)) {
      if (exists(win32.join(folder, 'usr', 'bin', 'bash.exe'))) return { path: folder, walk: true };
      if (dirname(folder) === folder) break;
    }
  }
  return { path: own, walk: false };
}

export interface GitInstallTools {
  cp: string;
  mkdir: string;
  find: string;
}

/** The file tools that come with the given git, when it is a Git for Windows installation's own. */
export function gitInstallTools(
  platform: NodeJS.Platform,
  git: string,
  grantFolders: readonly string[],
  exists: Exists = existsSync,
): GitInstallTools | null {
  if (platform !== 'win32') return null;
  const { path: install, walk } = personExecTarget(platform, git, exists);
  if (!walk || win32.dirname(install) === install) return null;
  const ownGits = [...GIT_FOR_WINDOWS_ENVIRONMENTS.map(name => win32.join(name, 'bin')), 'cmd'];
  const isSame = isSamePathOn(win32);
  if (!ownGits.some(folder => isSame(git, win32.join(install, folder, 'git.exe')))) return null;
  const overlap = pathsOverlapOn(platform);
  if (grantFolders.some(folder => overlap(folder, install))) return null;
  const tool = (name: string) => win32.join(install, 'usr', 'bin', name);
  const tools = { cp: tool('cp.exe'), mkdir: tool('mkdir.exe'), find: tool('find.exe') };
  return Object.values(tools).every(exists) ? tools : null;
}
