import { lstatSync, readlinkSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { isAbsence } from './file-probes.ts';
import {
  entriesOnWay,
  isWithinOn,
  type PathRules,
  pathRulesOf,
  reachesAnotherComputer,
} from './path-keys.ts';
import {
  driveRealpath,
  nonStrictRealpath,
  realpathBelow,
  type Walk,
  type WalkQuestion,
  WalkVerdict,
} from './real-path-walk.ts';

/**
 * Where a path really leads on this computer; "remote" when it reaches another one, "inside" when it leaves what the
 * caller allows, null when it cannot be told (a loop of links, a folder that may not be looked into).
 */
export type LocalAnswer = { path: string } | 'remote' | 'inside' | null;

/** Judges the target of a link before it is followed: true refuses it. */
export type RefusedTarget = (target: string) => boolean;

/** The real path of a path that need not exist whole, or null. The usual way to ask. */
export function realOf(place: string): string | null {
  return localPathOf(localRealpath(place));
}

export function localRealpath(
  place: string,
  refused: RefusedTarget = () => false,
  rules: PathRules = path,
): LocalAnswer {
  if (reachesAnotherComputer(place)) return 'remote';
  return driveLocal(nonStrictRealpath(place, rules), refused, rules);
}

export function localPathOf(answer: LocalAnswer): string | null {
  return typeof answer === 'object' && answer !== null ? answer.path : null;
}

/** The real path of a relative path inside the real top folder; null when a link leads out of it. */
export function localRealpathBelow(top: string, relative: string, rules: PathRules = path): string | null {
  const within = isWithinOn(rules);
  const leaves = (target: string) => !within(top, target);
  const end = localPathOf(driveLocal(realpathBelow(top, relative, rules), leaves, rules));
  return end !== null && within(top, end) ? end : null;
}

/** Answers a walk from the disk of this computer. */
export function driveLocal(walk: Walk, refused: RefusedTarget, rules: PathRules = path): LocalAnswer {
  const answer = ({ ask, path: asked }: WalkQuestion) => {
    if (ask === 'real') {
      if (reachesAnotherComputer(asked)) throw new WalkVerdict('remote');
      // The system's own call follows links unseen, so it is trusted only where there are none.
      return linkFree(asked, rules) ? realOfLinkFree(asked, rules) : null;
    }
    const text = readLink(asked);
    if (text === null) return null;
    const target = rules.resolve(rules.dirname(asked), text);
    if (reachesAnotherComputer(text) || reachesAnotherComputer(target)) throw new WalkVerdict('remote');
    if (refused(target)) throw new WalkVerdict('inside');
    return text;
  };

  try {
    const end = driveRealpath(walk, answer);
    return reachesAnotherComputer(end) ? 'remote' : { path: end };
  } catch (failure) {
    return failure instanceof WalkVerdict ? failure.verdict : null;
  }
}

/** Every entry from the top of the file system down to the path exists, and none is a link. */
export function linkFree(place: string, rules: PathRules = path): boolean {
  const absolute = rules.resolve(place);
  const { root } = rules.parse(absolute);
  try {
    for (const entry of entriesOnWay(root, absolute.slice(root.length).split(rules.sep), rules)) {
      if (lstatSync(entry, { throwIfNoEntry: false })?.isSymbolicLink() !== false) return false;
    }
    return true;
  } catch (failure) {
    if (isAbsence(failure)) return false;
    throw failure;
  }
}

/** Some drives and locked files tell the system no real path: then the name as written, below what it can tell. */
function realOfLinkFree(place: string, rules: PathRules): string {
  const folder = rules.dirname(place);
  const written = () =>
    folder === place ? place : rules.join(realOfLinkFree(folder, rules), rules.basename(place));
  return strictRealpath(place) ?? written();
}

/** The system's real path of an existing path, or null on any failure. */
export function strictRealpath(place: string): string | null {
  try {
    return realpathSync.native(place);
  } catch {
    return null;
  }
}

export function readLink(place: string): string | null {
  try {
    return readlinkSync(place);
  } catch {
    return null;
  }
}

/** On Windows, whether the two paths lie on different drives or shares. */
export function onAnotherDrive(place: string, reference: string, platform = process.platform): boolean {
  if (platform !== 'win32') return false;
  const rules = pathRulesOf(platform);
  const driveOf = (of: string) => rules.parse(rules.resolve(of)).root.toLowerCase();
  return driveOf(place) !== driveOf(reference);
}

/** On Windows, whether the path lies on another drive than every reference. */
export function onNoDriveOf(
  place: string,
  references: readonly string[],
  platform = process.platform,
): boolean {
  return platform === 'win32' && references.every(reference => onAnotherDrive(place, reference, platform));
}
