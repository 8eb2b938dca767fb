import path from 'node:path';
import { isWithinOn, type PathRules } from './path-keys.ts';

/**
 * Resolves a path one link at a time, so that each link's target can be judged before it is followed. The walk
 * only asks questions; its drivers answer them from the disk, blocking or not.
 */
export type Walk = Generator<WalkQuestion, string, string | null>;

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
  const absolute = rules.resolve(place);
  const { root } = rules.parse(absolute);
  const top = (yield { ask: 'real', path: root }) ?? root;
  return yield* walkNames(top, absolute.slice(root.length).split(rules.sep), rules, budget);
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
  const left = names.filter(name => name !== '' && name !== '.');
  let at = start;
  for (let next = 0; next < left.length; ) {
    if (left[next] === '..') {
      at = rules.dirname(at);
      mustBeSteppable(at, budget);
      next++;
      continue;
    }
    const up = left.indexOf('..', next);
    const below = left.slice(next, up === -1 ? undefined : up);
    mustBeSteppable(rules.join(at, below.join(rules.sep)), budget);
    const known = yield* longestKnown(at, below, rules);
    at = known.path;
    next += known.names;
    if (known.names === below.length) continue;

    const name = left[next++]!;
    const entry = rules.join(at, name);
    const text = yield { ask: 'link', path: entry };
    if (text !== null) {
      at = yield* followLink(entry, text, rules, budget);
      continue;
    }
    // Nothing lies below a missing name: nothing is asked until the names have led back above it.
    const missing = [name];
    while (missing.length > 0) {
      if (next === left.length) return rules.join(at, missing.join(rules.sep));
      const name = left[next++]!;
      if (name === '..') missing.pop();
      else missing.push(name);
    }
  }
  return at;
}

function mustBeSteppable(place: string, { steppable }: WalkBudget): void {
  if (steppable && !steppable(place)) throw new WalkVerdict('inside');
}

/**
 * The real path of as many of the names as can be told. A driver looks at a path from the top, so that in a deep folder
 * a question for each name would take minutes.
 */
function* longestKnown(
  folder: string,
  names: readonly string[],
  rules: PathRules,
): Generator<WalkQuestion, { path: string; names: number }, string | null> {
  let known = { path: folder, names: 0 };
  let unknown = names.length + 1;
  let count = names.length;
  while (known.names + 1 < unknown) {
    const asked = rules.join(folder, names.slice(0, count).join(rules.sep));
    const path = yield { ask: 'real', path: asked };
    if (path === null) unknown = count;
    else known = { path, names: count };
    // Mostly it is only the last name that is new.
    count = unknown === names.length ? unknown - 1 : (known.names + unknown) >> 1;
  }
  return known;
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
