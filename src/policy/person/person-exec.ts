import { existsSync } from 'node:fs';
import { realOf } from '../../foundation/paths/local-real-path.ts';
import { outsideRealOf } from '../../foundation/paths/outside-real.ts';
import { keyOn, pathEntriesOn, pathRulesOf, pathsOverlapOn } from '../../foundation/paths/path-keys.ts';
import { type ExecTarget, personExecTarget } from './git-install.ts';
import type { MayChange } from './sandbox-account.ts';

export interface PersonExecGateDeps {
  platform: NodeJS.Platform;
  /** Folders that sandboxed commands may write in. */
  execRoots: readonly string[];
  /** What else they could have changed; without it, nothing. */
  mayChange?: MayChange | undefined;
  signal?: AbortSignal | undefined;
  exists?: ((path: string) => boolean) | undefined;
  real?: ((path: string) => string | null) | undefined;
  /** Verdicts of an earlier gate of the same operation. */
  cache?: Map<string, Promise<boolean>> | undefined;
}

export interface PersonExecGate {
  /** The program itself, false when a sandboxed command could have changed it, null when none was found. */
  program(found: string | null | undefined): Promise<string | false | null>;
  /** A search path without the folders that fail; empty when none is left. */
  path(value: string | null | undefined): Promise<string>;
  /** A copy of the environment that searches for programs only in folders that pass. */
  env(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv>;
  /** The same gate with more folders that sandboxed commands may write in. */
  within(moreRoots: readonly string[]): PersonExecGate;
}

/**
 * Keeps programs that a sandboxed command could have planted or replaced from running with the person's rights.
 * A gate serves one operation; every doubt refuses, nothing throws.
 */
export function createPersonExecGate(deps: PersonExecGateDeps): PersonExecGate {
  const { platform, execRoots, mayChange, signal, exists = existsSync, real = realOf } = deps;
  const { cache = new Map<string, Promise<boolean>>() } = deps;
  const rules = pathRulesOf(platform);
  const outsideReal = outsideRealOf(execRoots, real, rules);
  const overlap = pathsOverlapOn(platform);

  async function program(found: string | null | undefined): Promise<string | false | null> {
    if (!found) return null;
    if (outsideReal(found) === null) return false;
    const target = personExecTarget(platform, found, exists);
    if (target.walk && execRoots.some(root => overlap(root, target.path))) return false;
    const [clean] = await clear([target]);
    return clean ? found : false;
  }

  async function path(value: string | null | undefined): Promise<string> {
    const folders = pathEntriesOn(rules)(value).filter(folder => outsideReal(folder) !== null);
    const clean = await clear(folders.map(folder => ({ path: folder, walk: false })));
    return folders.filter((_, at) => clean[at]).join(rules.delimiter);
  }

  async function env(environment: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
    const names = Object.keys(environment).filter(name => name.toUpperCase() === 'PATH');
    const gated = { ...environment };
    // Two spellings may stand side by side, and which one a program reads is not ours to say.
    for (const name of names.length > 0 ? names : ['PATH']) {
      gated[name] = (await path(environment[name])) || NO_PROGRAMS[platform === 'win32' ? 'win32' : 'posix'];
    }
    return gated;
  }

  async function clear(targets: readonly ExecTarget[]): Promise<boolean[]> {
    const keyOf = ({ path, walk }: ExecTarget) => `${walk ? 'W' : 'C'}|${keyOn(rules)(path)}`;
    const fresh = new Map<string, ExecTarget>();
    for (const target of targets) if (!cache.has(keyOf(target))) fresh.set(keyOf(target), target);
    if (fresh.size > 0) {
      const changeable = askMayChange([...fresh.values()]);
      for (const [key, { path }] of fresh) {
        cache.set(
          key,
          changeable.then(
            paths => !paths.has(path),
            () => false,
          ),
        );
      }
    }
    return Promise.all(targets.map(target => cache.get(keyOf(target)) ?? false));
  }

  async function askMayChange(targets: ExecTarget[]): Promise<Set<string>> {
    return mayChange ? mayChange(targets, signal) : new Set();
  }

  const gate: PersonExecGate = {
    program,
    path,
    env,
    within: moreRoots =>
      moreRoots.length === 0
        ? gate
        : createPersonExecGate({ ...deps, cache, execRoots: [...execRoots, ...moreRoots] }),
  };
  return gate;
}

/**
 * Stands in for a search path without any folder. Shells and the system read an empty one as the current folder,
 * which is just where a sandboxed command writes.
 */
const NO_PROGRAMS = { posix: '/dev/null', win32: '\\\\.\\nul' };

export interface PersonRoots {
  /** The folders of the call and every folder ever granted. */
  configRoots: string[];
  /** The same, and the home folder when some granted folder may be missing from the list. */
  execRoots: string[];
}

/** The folders whose programs must never run as the person. */
export function personRoots(
  callFolders: readonly string[],
  everGranted: readonly string[] | null | undefined,
  home: string,
  complete = everGranted !== null && everGranted !== undefined,
): PersonRoots {
  const configRoots = [...callFolders, ...(everGranted ?? [])];
  return { configRoots, execRoots: complete ? configRoots : [...configRoots, home] };
}
