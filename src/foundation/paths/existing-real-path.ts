import { lstat, readlink, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { entriesOnWay, type PathRules, reachesAnotherComputer } from './path-keys.ts';
import {
  followLink,
  LinkLoop,
  resolveWithin,
  type Walk,
  type WalkBudget,
  walkNames,
} from './real-path-walk.ts';

/** Runs one look at the file system; its own failure (out of time, say) ends the whole question. */
export type LookRunner = <T>(look: () => Promise<T>) => Promise<T>;

const unbounded: LookRunner = look => look();

/**
 * The real path of a path that exists whole on this computer, or null. Every look goes through `read`, because a
 * single one can hang for minutes on a sleeping drive.
 */
export async function existingLocalRealpath(
  candidate: string,
  read: LookRunner = unbounded,
  rules: PathRules = path,
): Promise<string | null> {
  if (reachesAnotherComputer(candidate)) return null;
  const budget: WalkBudget = { followed: 0 };
  const posix = rules.sep === '/';
  /** Links written with a slash at the end, which may lead to a folder only. */
  const folderLinks: string[] = [];
  let file: string | null = null;

  async function drive(walk: Walk): Promise<string | null> {
    let step = walk.next();
    while (!step.done) {
      // Nothing lies below a file.
      if (step.value.ask === 'link' || file !== null) return null;
      const real = await realOfExisting(step.value.path);
      if (real === null) return null;
      step = walk.next(real);
    }
    return step.value;
  }

  async function realOfExisting(asked: string): Promise<string | null> {
    const { root } = rules.parse(asked);
    const names = asked.slice(root.length).split(rules.sep).filter(Boolean);
    let isFolder = true;
    let below = 0;
    for (const entry of entriesOnWay(root, names, rules)) {
      below++;
      if (!isFolder) return null;
      const status = await look(() => lstat(entry));
      if (status === null) return null;
      if (status.isSymbolicLink()) return throughLink(entry, names.slice(below));
      isFolder = status.isDirectory();
    }
    const real = await look(() => realpath(asked));
    if (!isFolder) file = real;
    return real;
  }

  async function throughLink(link: string, rest: string[]): Promise<string | null> {
    const text = await look(() => readlink(link));
    if (text === null || reachesAnotherComputer(text)) return null;
    if (posix && namesFolder(text)) folderLinks.push(link);
    const led = await drive(followLink(link, text, rules, budget));
    return led === null ? null : drive(walkNames(led, rest, rules, budget));
  }

  /** What cannot be looked at is as good as missing here; only a failure of `read` itself passes. */
  function look<T>(work: () => Promise<T>): Promise<T | null> {
    return read(() => work().catch(() => null));
  }

  try {
    const real = await drive(resolveWithin(candidate, rules, budget));
    if (real === null || reachesAnotherComputer(real)) return null;
    if (file !== null && (real !== file || (posix && namesFolder(candidate)))) return null;
    for (const link of folderLinks) {
      if (!(await look(() => stat(link)))?.isDirectory()) return null;
    }
    return real;
  } catch (failure) {
    if (failure instanceof LinkLoop) return null;
    throw failure;
  }
}

function namesFolder(text: string): boolean {
  return /\/\.?$/.test(text);
}
