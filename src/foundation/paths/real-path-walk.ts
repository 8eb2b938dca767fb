import path from 'node:path';
import { isWithinOn, type PathRules } from './path-keys.ts';

/**
 * Resolves a path one link at a time, so that each link's target can be judged before it is followed. The walk
 * only asks questions; its drivers answer them from the disk, blocking or not.
 */
export type Walk = Generator<WalkQuestion, string, string | null>;

type MaybeWalk = Generator<WalkQuestion, string | null, string | null>;

export interface WalkQuestion {
  /**
   * "real": the real path of this whole path, when it can be told safely.
   * "link": the text of this entry when it is a symbolic link.
   */
  ask: 'real' | 'link';
  path: string;
}

export const MAX_LINKS = 40;

export class LinkLoop extends Error {
  override readonly name = 'LinkLoop';

  constructor() {
    super('too many levels of links');
  }
}

/** Thrown to end a walk: it would reach another computer, or leave what the caller allows. */
export class WalkVerdict extends Error {
  override readonly name = 'WalkVerdict';
  readonly verdict: 'remote' | 'inside';

  constructor(verdict: 'remote' | 'inside') {
    super(verdict);
    this.verdict = verdict;
  }
}

/** Shared by every step of one walk. */
export interface WalkBudget {
  /** Links followed so far. */
  followed: number;
  /** A step to a path that fails this test ends the walk as "inside". */
  steppable?: (next: string) => boolean;
}

export function nonStrictRealpath(place: string, rules: PathRules = path): Walk {
  return resolveWithin(place, rules, { followed: 0 });
}

/** The real path as far as the path exists, followed by the missing names as written. */
export function* resolveWithin(place: string, rules: PathRules, budget: WalkBudget): Walk {
  const below: string[] = [];
  for (let at = rules.resolve(place); ; at = rules.dirname(at)) {
    const known = yield* stepInto(at, rules, budget);
    // What a driver could not tell below a link, it can where the link leads.
    if (known !== null) return yield* walkNames(known, below.reverse(), rules, budget);
    if (rules.dirname(at) === at) return rules.join(at, ...below.reverse());
    below.push(rules.basename(at));
  }
}

/** Counts the link and resolves where it leads. */
export function followLink(link: string, text: string, rules: PathRules, budget: WalkBudget): Walk {
  budget.followed++;
  if (budget.followed > MAX_LINKS) throw new LinkLoop();
  return linkTarget(link, text, rules, budget);
}

export function* linkTarget(link: string, text: string, rules: PathRules, budget: WalkBudget): Walk {
  const folder = rules.dirname(link);
  if (rules.sep === '\\') return yield* resolveWithin(rules.resolve(folder, text), rules, budget);
  // POSIX takes each ".." of the text from the real folder reached so far.
  const start = rules.isAbsolute(text) ? '/' : yield* resolveWithin(folder, rules, budget);
  return yield* walkNames(start, text.split('/'), rules, budget);
}

/** Where the names lead from a start that is already a real path. */
export function* walkNames(
  start: string,
  names: readonly string[],
  rules: PathRules,
  budget: WalkBudget,
): Walk {
  let at = start;
  /** The names since the last entry that is there. Nothing lies below a missing one, so that nothing is asked. */
  const missing: string[] = [];
  for (const name of names) {
    if (name === '' || name === '.') continue;
    if (missing.length > 0) {
      if (name === '..') missing.pop();
      else missing.push(name);
      continue;
    }
    const next = name === '..' ? rules.dirname(at) : rules.join(at, name);
    if (budget.steppable && !budget.steppable(next)) throw new WalkVerdict('inside');
    const reached = name === '..' ? next : yield* stepInto(next, rules, budget);
    if (reached === null) missing.push(name);
    else at = reached;
  }
  return rules.join(at, missing.join(rules.sep));
}

/** Where an entry of a real folder leads, or null when nothing is there. */
function* stepInto(entry: string, rules: PathRules, budget: WalkBudget): MaybeWalk {
  return (yield { ask: 'real', path: entry }) ?? (yield* throughLink(entry, rules, budget));
}

/** Walks a relative path from the real top folder; it may climb above the top and back, never step sideways. */
export function realpathBelow(top: string, relative: string, rules: PathRules = path): Walk {
  const within = isWithinOn(rules);
  const steppable = (next: string) => within(top, next) || within(next, top);
  return walkNames(top, relative.split(rules.sep === '\\' ? /[\\/]/ : '/'), rules, {
    followed: 0,
    steppable,
  });
}

/** Runs a walk whose questions can be answered at once. */
export function driveRealpath(walk: Walk, answer: (question: WalkQuestion) => string | null): string {
  let step = walk.next();
  while (!step.done) step = walk.next(answer(step.value));
  return step.value;
}

function* throughLink(place: string, rules: PathRules, budget: WalkBudget): MaybeWalk {
  const text = yield { ask: 'link', path: place };
  return text === null ? null : yield* followLink(place, text, rules, budget);
}
