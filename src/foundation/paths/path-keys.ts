import path, { type PlatformPath } from 'node:path';

/** `path.win32` or `path.posix`: the rules of the system whose paths are judged, not of the one that judges. */
export type PathRules = PlatformPath;

export function pathRulesOf(platform: NodeJS.Platform): PathRules {
  return platform === 'win32' ? path.win32 : path.posix;
}

// ── Comparing under chosen rules ────────────────────────────────────────────────────────────────────────

/** Two paths name the same place when their keys are equal texts. Windows looks past letter case. */
export const keyOn = (rules: PathRules) => (place: string) => {
  const absolute = rules.resolve(place);
  return rules.sep === '\\' ? absolute.toLowerCase() : absolute;
};

export const isSamePathOn = (rules: PathRules) => {
  const key = keyOn(rules);
  return (a: string, b: string) => key(a) === key(b);
};

/** The candidate is the root itself or lies below it. */
export const isWithinOn = (rules: PathRules) => {
  const key = keyOn(rules);
  return (root: string, candidate: string) => isKeyWithin(rules, key(root), key(candidate));
};

/** The candidate is one of the roots or lies below one. */
export const withinAnyOn = (rules: PathRules) => (roots: Iterable<string>) => {
  const key = keyOn(rules);
  const keys = new Set(Array.from(roots, key));
  return (candidate: string) => {
    for (let at = key(candidate); ; at = rules.dirname(at)) {
      if (keys.has(at)) return true;
      if (rules.dirname(at) === at) return false;
    }
  };
};

/** The folders of a search-path value. A relative one would mean another folder for every process. */
export const pathEntriesOn = (rules: PathRules) => (value: string | null | undefined) =>
  (value ?? '').split(rules.delimiter).filter(entry => rules.isAbsolute(entry));

export const withinOn = (platform: NodeJS.Platform) => isWithinOn(pathRulesOf(platform));

export const strictlyWithinOn = (platform: NodeJS.Platform) => {
  const within = withinOn(platform);
  return (root: string, candidate: string) => within(root, candidate) && !within(candidate, root);
};

export const pathsOverlapOn = (platform: NodeJS.Platform) => overlap(withinOn(platform));

// ── Comparing paths of this computer ────────────────────────────────────────────────────────────────────

export const pathKey = keyOn(path);
export const isSamePath = isSamePathOn(path);
export const isWithin = isWithinOn(path);
export const pathsOverlap = overlap(isWithin);

/** Some folder of one list overlaps one of the other. */
export const anyOverlap = (some: readonly string[], others: readonly string[]) =>
  some.some(folder => others.some(other => pathsOverlap(folder, other)));

// ── Paths as they are shown and walked ──────────────────────────────────────────────────────────────────

/** The path inside the root with "/" separators, "." for the root itself, null outside it. */
export function toGrantRelative(root: string, absolute: string, rules: PathRules = path): string | null {
  if (!isWithinOn(rules)(root, absolute)) return null;
  return rules.relative(root, absolute).replaceAll(rules.sep, '/') || '.';
}

export function shownPath(root: string, place: string, rules: PathRules = path): string {
  return toGrantRelative(root, place, rules) ?? place.replaceAll(rules.sep, '/');
}

/**
 * Every entry from below the root down to the last name, one at a time: most callers stop at the first that is missing,
 * and a path from outside may name thousands below it.
 */
export function* entriesOnWay(
  root: string,
  names: readonly string[],
  rules: PathRules = path,
): Generator<string> {
  let at = root;
  for (const name of names) {
    if (name === '') continue;
    at = rules.join(at, name);
    yield at;
  }
}

// ── Places that are not ordinary folders of this computer ───────────────────────────────────────────────

/** A network path or a device namespace. Looking at one can already send the person's password hash away. */
export function reachesAnotherComputer(place: string): boolean {
  return /^[\\/]{2}|^[\\/](?:\?\?|device|global\?\?|dosdevices)[\\/]/i.test(place) || place.includes('\0');
}

export function withoutLongPathPrefix(place: string): string {
  if (/^\\\\\?\\unc\\/i.test(place)) return `\\\\${place.slice(8)}`;
  return /^\\\\\?\\[a-z]:/i.test(place) ? place.slice(4) : place;
}

/** The home folder itself, what lies above it, and the hidden and system folders that programs run things from. */
export function inHomeSettings(place: string, home: string, platform = process.platform): boolean {
  const within = withinOn(platform);
  if (within(place, home)) return true;
  if (!within(home, place)) return false;
  const names = pathRulesOf(platform)
    .relative(home, place)
    .split(/[\\/]/)
    .map(name => name.toLowerCase());
  if (platform === 'darwin' && isCloudDrive(names)) return false;
  const [first = ''] = names;
  return first.startsWith('.') || first === 'library' || first === 'appdata';
}

/** macOS mounts cloud drives below Library, where they hold the person's ordinary files. */
function isCloudDrive([first, second, third]: string[]): boolean {
  if (first !== 'library' || third === undefined) return false;
  return second === 'cloudstorage' || (second === 'mobile documents' && third === 'com~apple~clouddocs');
}

function overlap(within: (root: string, candidate: string) => boolean) {
  return (a: string, b: string) => within(a, b) || within(b, a);
}

function isKeyWithin(rules: PathRules, root: string, candidate: string): boolean {
  if (!candidate.startsWith(root)) return false;
  // Only the top of a file system, a drive or a share ends in a separator.
  return candidate.length === root.length || root.endsWith(rules.sep) || candidate[root.length] === rules.sep;
}
