import { constants, lstat as lstatWithCallback } from 'node:fs';
import { access, lstat, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { isAbsence, isNotAbsent, probe, sameFile } from '../foundation/paths/file-probes.ts';
import { inHomeSettings, isSamePath, isWithin, toGrantRelative } from '../foundation/paths/path-keys.ts';
import {
  deviceRefusal,
  type IdentifiedStat,
  locateInGrant,
  type PathRefusal,
  PROTECTED_WRITE,
  refused,
} from './path-verdict.ts';
import { gitNameKey, hasGitDirectoryShape } from './secret-names.ts';

/** What may be at the path for the operation to make sense. A "kept" file is left untouched. */
export type WantedState = 'absent-or-file' | 'absent-or-kept-file' | 'absent-or-dir';

export type WriteAdmission = { ok: true; absolute: string; there: IdentifiedStat | null } | PathRefusal;

/**
 * Whether a file tool may create, replace, delete or make what the path names. Asked once before the work and
 * again just before it takes effect. Throws `Uninspectable` when what is there cannot be looked at.
 *
 * `ownArea` is the app's own folder that the write belongs to, when that is the root.
 */
export async function admitWritePath(
  root: string,
  relativePath: string,
  wanted: WantedState,
  statOf: (path: string) => Promise<IdentifiedStat>,
  appDataFolder: string | null = null,
  ownArea: string | null = null,
): Promise<WriteAdmission> {
  const appData = appDataFolder === null ? null : begun(realOrAbsolute(appDataFolder));
  const home = begun(realOrAbsolute(homedir()));
  const located = await locateInGrant(root, relativePath, 'write');
  if (!located.ok) return located;
  const { absolute, joined } = located;

  // One look after another would take longer than a small write itself.
  const lastName = begun(probe(lstat, joined));
  const inGit = begun(gitDirectoryRefusal(absolute));
  const found = begun(probe(statOf, absolute));

  const refusal =
    // The app's data folder is named first, even where the names would be refused for another reason.
    appDataRefusal(absolute, root, await appData, ownArea) ??
    nameRefusal(root, absolute, joined) ??
    homeSettingsRefusal(root, absolute, [homedir(), await home]) ??
    (isSamePath(root, absolute) ? NAMES_ROOT : null) ??
    // Links in the folders on the way are followed; a link as the last name would be changed itself.
    ((await lastName)?.isSymbolicLink() ? linkRefusal(root, absolute) : null) ??
    (await inGit);
  if (refusal) return refusal;

  const there = await found;
  const unfit = misfit(wanted, there);
  if (unfit) return unfit;
  const admitted = { ok: true, absolute, there } as const;
  if (wanted === 'absent-or-kept-file') return admitted;
  if (there?.isFile() && there.links > 1) return HARD_LINKED;
  return (wanted === 'absent-or-file' ? await readOnlyRefusal(absolute, there) : null) ?? admitted;
}

/** Started early, asked when its turn comes: until then a failure is nobody's. */
function begun<T>(look: Promise<T>): Promise<T> {
  look.catch(() => {});
  return look;
}

/** Both name the same entry in the same state; a folder's size and time do not count. */
export function sameState(a: IdentifiedStat, b: IdentifiedStat): boolean {
  return (
    sameFile(a, b) &&
    a.isFile() === b.isFile() &&
    a.isDirectory() === b.isDirectory() &&
    (!a.isFile() || (a.size === b.size && a.modifiedNs === b.modifiedNs))
  );
}

// ── Places that are never written ───────────────────────────────────────────────────────────────────────

function appDataRefusal(
  target: string,
  root: string,
  appData: string | null,
  ownArea: string | null,
): PathRefusal | null {
  if (appData === null) return null;
  const inOwnArea = ownArea !== null && isSamePath(root, ownArea);
  const touches = isWithin(target, appData) || (isWithin(appData, target) && !inOwnArea);
  return touches ? IN_APP_DATA : null;
}

function nameRefusal(root: string, absolute: string, joined: string): PathRefusal | null {
  const reason = deviceRefusal('write', root, absolute, joined);
  return reason === null ? null : refused('SECRET_PATH', reason);
}

/** Only for a grant that holds the home folder, by either path: a project below it never meets this. */
function homeSettingsRefusal(root: string, target: string, homes: readonly string[]): PathRefusal | null {
  const inSettings = homes.some(home => isWithin(root, home) && inHomeSettings(target, home));
  return inSettings ? IN_HOME_SETTINGS : null;
}

function linkRefusal(root: string, target: string): PathRefusal {
  const shown = toGrantRelative(root, target);
  return refused(
    'INVALID_ARGUMENTS',
    `That name is a shortcut (a link) to ${shown}, and a link itself is not changed. Name ${shown} instead; nothing was changed.`,
  );
}

// ── Git directories ─────────────────────────────────────────────────────────────────────────────────────

export async function gitDirectoryRefusal(absolute: string): Promise<PathRefusal | null> {
  return (await makesOrEntersGitDirectory(absolute)) ? IN_GIT_DIRECTORY : null;
}

/** Looks up to the top of the file system: git would find a directory above the granted folder too. */
export async function makesOrEntersGitDirectory(absolute: string): Promise<boolean> {
  const looks = [isGitDirectory(absolute)];
  for (let entry = absolute; path.dirname(entry) !== entry; entry = path.dirname(entry)) {
    looks.push(isGitDirectory(path.dirname(entry), path.basename(entry)));
  }
  return (await Promise.all(looks)).includes(true);
}

/** `entering` is about to be there: the write creates it. */
async function isGitDirectory(folder: string, entering?: string): Promise<boolean> {
  const present = new Set<string>();
  for (const name of ['HEAD', 'commondir', 'objects', 'refs']) {
    const created = entering !== undefined && gitNameKey(entering) === gitNameKey(name);
    if (created || (await mayBeThere(path.join(folder, name)))) present.add(name);
    // Nearly every folder is done after this one look.
    else if (name === 'HEAD') return false;
  }
  return hasGitDirectoryShape(name => present.has(name));
}

/** With a callback: nearly every look finds nothing, and a rejected promise costs more than the look itself. */
function mayBeThere(entry: string): Promise<boolean> {
  return new Promise(resolve =>
    lstatWithCallback(entry, failure => resolve(!failure || isNotAbsent(failure))),
  );
}

// ── What is there now ───────────────────────────────────────────────────────────────────────────────────

export function misfit(wanted: WantedState, there: IdentifiedStat | null): PathRefusal | null {
  if (there === null) return null;
  if (wanted === 'absent-or-dir') return there.isDirectory() ? null : FILE_HAS_NAME;
  return there.isFile() ? null : IS_FOLDER;
}

export async function readOnlyRefusal(
  absolute: string,
  there: IdentifiedStat | null,
): Promise<PathRefusal | null> {
  if (!there?.isFile()) return null;
  const writable = await access(absolute, constants.W_OK).then(() => true, isAbsence);
  return writable ? null : READ_ONLY;
}

async function realOrAbsolute(folder: string): Promise<string> {
  return realpath(folder).catch(() => path.resolve(folder));
}

// ── Refusals ────────────────────────────────────────────────────────────────────────────────────────────

const IN_APP_DATA = refused(
  'SECRET_PATH',
  "That is inside this desktop app's own data folder, which is never written: it holds the app's settings and its device key. Nothing was changed.",
);
const IN_HOME_SETTINGS = refused(
  'SECRET_PATH',
  PROTECTED_WRITE(
    "That is in your home folder's own settings (a hidden file or folder, Library or AppData), which your computer runs things from when you sign in or open a terminal.",
  ),
);
const IN_GIT_DIRECTORY = refused(
  'SECRET_PATH',
  "That is in a git directory, holds one, or would make one, and git's files are never written, because git runs their hooks and reads their settings outside any sandbox. Nothing was changed.",
);
const NAMES_ROOT = refused(
  'INVALID_ARGUMENTS',
  'That names the granted folder itself. Name a file or folder inside it; nothing was changed.',
);
const IS_FOLDER = refused('INVALID_ARGUMENTS', 'That path is a folder, not a file, so nothing was written.');
const FILE_HAS_NAME = refused(
  'INVALID_ARGUMENTS',
  'A file already has that name, so the folder was not created.',
);
const HARD_LINKED = refused(
  'INVALID_ARGUMENTS',
  'That file has another name elsewhere on this computer (a hard link), so changing it here would change it there too. Nothing was changed.',
);
const READ_ONLY = refused(
  'INVALID_ARGUMENTS',
  'That file is read-only on this computer, so nothing was written.',
);
