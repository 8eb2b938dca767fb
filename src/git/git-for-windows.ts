import { win32 } from 'node:path';
import { keyOn } from '../foundation/paths/path-keys.ts';
import { environmentReader } from '../policy/person/person-environment.ts';

/** The folders that programs for every account of a Windows computer are installed in. */
export function programFilesRoots(env: NodeJS.ProcessEnv): string[] {
  const read = environmentReader(env, { caseInsensitive: true });
  const roots = new Map<string, string>();
  for (const name of ['ProgramFiles', 'ProgramW6432', 'ProgramFiles(x86)']) {
    const root = read(name) ?? '';
    const key = keyOn(win32)(root);
    if (win32.isAbsolute(root) && !roots.has(key)) roots.set(key, root);
  }
  return [...roots.values()];
}

/** Where a file of Git for Windows lies when it is installed for every account. */
export const gitForWindows = (env: NodeJS.ProcessEnv, ...parts: string[]): string[] =>
  programFilesRoots(env).map(root => win32.join(root, 'Git', ...parts));

/** Where it lies when the person installed it for their own account. */
export function personGitForWindows(env: NodeJS.ProcessEnv, ...parts: string[]): string[] {
  const local = environmentReader(env, { caseInsensitive: true })('LOCALAPPDATA') ?? '';
  return win32.isAbsolute(local) ? [win32.join(local, 'Programs', 'Git', ...parts)] : [];
}
