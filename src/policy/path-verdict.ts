import { lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { type FileIdentity, isAbsence, probe, sameFile } from '../foundation/paths/file-probes.ts';
import {
  entriesOnWay,
  isSamePathOn,
  isWithinOn,
  type PathRules,
  reachesAnotherComputer,
  shownPath,
} from '../foundation/paths/path-keys.ts';
import { isWindowsDeviceName } from '../foundation/text/file-safe-name.ts';
import { isVerudoCodeProtectedPath } from './protected-names.ts';
import { type Access, isGitControlPath, sensitiveFileBlockReason } from './secret-names.ts';

/**
 * Judges a relative path that the assistant or a page names under a granted root. The root must be its own
 * real path. A verdict holds for the moment: who opens the path asks again afterwards (`stillNames`), who
 * writes it asks again just before.
 */
export type PathVerdict = { ok: true; absolute: string } | PathRefusal;

export interface PathRefusal {
  ok: false;
  code: 'OUTSIDE_GRANT' | 'SECRET_PATH' | 'INVALID_ARGUMENTS' | 'NOT_FOUND';
  error: string;
}

/**
 * "host": pages and the app itself, kept from secrets. "device": the assistant's file tools, kept from writing
 * what this computer would run.
 */
export type SecretRules = 'host' | 'device';

/** The file system a path is judged on, and how it writes paths. */
export interface JudgedDisk {
  pathRules: PathRules;
  realpath(path: string): Promise<string>;
  lstat(path: string): Promise<{ isSymbolicLink(): boolean }>;
}

/** At an entry that comes and goes all the time. */
const MOST_LOOKS = 10;

const thisDisk: JudgedDisk = { pathRules: path, realpath, lstat };

export async function resolveInGrant(
  root: string,
  relativePath: string | null | undefined,
  access: Access = 'read',
  rules: SecretRules = 'host',
  disk = thisDisk,
): Promise<PathVerdict> {
  const located = await locateInGrant(root, relativePath, access, disk);
  if (!located.ok) return located;
  const { absolute, joined } = located;
  const secret =
    rules === 'device'
      ? deviceRefusalOn(disk.pathRules)(access, root, absolute, joined)
      : (sensitiveFileBlockReason(absolute, access) ?? sensitiveFileBlockReason(joined, access));
  return secret === null ? { ok: true, absolute } : refused('SECRET_PATH', secret);
}

/** Where the path leads inside the root, before its names are judged. `joined` is the path as written. */
export async function locateInGrant(
  root: string,
  relativePath: string | null | undefined,
  access: Access,
  disk = thisDisk,
): Promise<{ ok: true; absolute: string; joined: string } | PathRefusal> {
  const named = grantPath(root, relativePath, access, disk.pathRules);
  if (!named.ok) return named;
  const absolute = await realPathInside(root, named.joined, disk);
  return absolute === null ? outside(access) : { ok: true, absolute, joined: named.joined };
}

/**
 * The real path of the deepest entry that exists, with the missing names below it. Null when it leaves the root
 * or cannot be told.
 */
async function realPathInside(root: string, joined: string, disk: JudgedDisk): Promise<string | null> {
  const { join, dirname, basename } = disk.pathRules;
  const within = isWithinOn(disk.pathRules);
  const missing: string[] = [];
  let looksLeft = MOST_LOOKS;
  for (let existing = joined; ; ) {
    try {
      const absolute = join(await disk.realpath(existing), ...missing);
      return within(root, absolute) ? absolute : null;
    } catch (error) {
      if (!isAbsence(error)) return null;
    }
    const found = await disk.lstat(existing).catch(error => (isAbsence(error) ? 'nothing' : null));
    // Another program has made it between the two looks.
    if (typeof found === 'object' && found?.isSymbolicLink() === false && looksLeft-- > 0) continue;
    // A link whose target is missing, which a write would create.
    if (found !== 'nothing') return null;
    const folder = dirname(existing);
    if (folder === existing || !within(root, folder)) return null;
    missing.unshift(basename(existing));
    existing = folder;
  }
}

// ── The path as written ─────────────────────────────────────────────────────────────────────────────────

export type GrantPath = { ok: true; joined: string; inside: string[] } | PathRefusal;

/** Judges the text alone: `joined` is the root with the path, `inside` the names from the root down to it. */
export function grantPath(
  root: string,
  relativePath: string | null | undefined,
  access: Access = 'read',
  rules: PathRules = path,
): GrantPath {
  const written = relativePath || '.';
  if (rules.isAbsolute(written) || /^[a-z]:/i.test(written) || reachesAnotherComputer(written)) {
    return outside(access);
  }
  for (const name of written.split(/[/\\]+/)) {
    const reason = name && canonicalComponent(name);
    if (reason) return hostileName(name, reason, access);
  }
  const joined = rules.resolve(root, written);
  if (!isWithinOn(rules)(root, joined)) return outside(access);
  return { ok: true, joined, inside: rules.relative(root, joined).split(rules.sep).filter(Boolean) };
}

/**
 * Why a name is not used, or null. Refused everywhere, not only on Windows: a folder travels between
 * computers, and each of these names would stand for another file there.
 */
export function canonicalComponent(name: string): string | null {
  if (name === '.' || name === '..') return null;
  if (/[ .]$/.test(name)) return 'ends in a space or a period, which Windows drops';
  if (name.includes(':')) return 'contains a colon, which Windows reads as a hidden stream of another file';
  if (isWindowsDeviceName(name)) return 'is a name Windows reserves for a device';
  if (/~\d/.test(name)) return 'looks like a Windows short name, which can stand for another file';
  return null;
}

/** A word of a shell command is a plain relative path that stays inside whatever folder it is used in. */
export function shellPathInside(word: string): boolean {
  if (word === '' || word.startsWith('~') || word.split(/[/\\]/).includes('..')) return false;
  return grantPath(path.resolve('/folder'), word).ok;
}

// ── What the assistant's file tools do not write ────────────────────────────────────────────────────────

/** The end of a refusal that the person can lift. */
export const ASK_TO_ESCALATE =
  'with sandbox_permissions "require_escalated" and a justification, so the person can approve it.';

export function PROTECTED_WRITE(reason: string): string {
  return `${reason} The file tools do not write it unasked, and nothing was changed. To change it, write it with a command run outside the sandbox ${ASK_TO_ESCALATE}`;
}

/** Why the assistant's file tools leave these paths alone: the first reason found, or null. */
export function deviceRefusal(access: Access, root: string, ...absolutes: string[]): string | null {
  return deviceRefusalOn(path)(access, root, ...absolutes);
}

function deviceRefusalOn(rules: PathRules): typeof deviceRefusal {
  return (access, root, ...absolutes) => {
    if (access === 'read') return null;
    for (const absolute of absolutes) {
      if (isGitControlPath(absolute)) return sensitiveFileBlockReason(absolute, 'write');
      if (isVerudoCodeProtectedPath(absolute)) return protectedFile(root, absolute, rules);
    }
    return null;
  };
}

function protectedFile(root: string, absolute: string, rules: PathRules): string {
  const inside = shownPath(root, absolute, rules);
  const where = isVerudoCodeProtectedPath(inside) ? inside : `${inside}, in ${root},`;
  return PROTECTED_WRITE(
    `${where} can change what a package manager, editor or shell runs on this computer.`,
  );
}

// ── After opening ───────────────────────────────────────────────────────────────────────────────────────

export interface IdentifiedStat extends FileIdentity {
  size: number;
  /** Hard links: the names this file has. */
  links: number;
  modifiedNs: bigint;
  isFile(): boolean;
  isDirectory(): boolean;
}

/** Follows links. Ids are exact: as plain numbers, two files of a large disk could look like one. */
export async function statIdentified(path: string): Promise<IdentifiedStat> {
  const stats = await stat(path, { bigint: true });
  return {
    size: Number(stats.size),
    links: Number(stats.nlink),
    dev: stats.dev,
    ino: stats.ino,
    modifiedNs: stats.mtimeNs,
    isFile: () => stats.isFile(),
    isDirectory: () => stats.isDirectory(),
  };
}

/**
 * Whether the path still names the file that was opened under it: asked after reading and before answering.
 * Throws `Uninspectable` when that cannot be told. `statOf` had better be `statInPlace`: a link that comes and goes between
 * two looks would make any file look like this one.
 */
export async function stillNames(
  root: string,
  relativePath: string | null | undefined,
  absolute: string,
  opened: FileIdentity,
  statOf: (path: string) => Promise<FileIdentity>,
  rules: SecretRules = 'host',
  disk = thisDisk,
): Promise<PathVerdict> {
  const verdict = await resolveInGrant(root, relativePath, 'read', rules, disk);
  if (!verdict.ok) return verdict;
  const there = await probe(statOf, verdict.absolute);
  if (!there) return NOT_FOUND;
  if (!isSamePathOn(disk.pathRules)(verdict.absolute, absolute) || !sameFile(there, opened)) {
    return refused('OUTSIDE_GRANT', 'That path changed while it was being read, so nothing was returned.');
  }
  return verdict;
}

/** Whether a link stands on the way from the root to the path. Throws `Uninspectable` when that is unclear. */
export async function namesLink(root: string, relativePath: string | null | undefined): Promise<boolean> {
  const named = grantPath(root, relativePath);
  if (!named.ok) return false;
  for (const entry of entriesOnWay(root, named.inside)) {
    const there = await probe(lstat, entry);
    if (!there) return false;
    if (there.isSymbolicLink()) return true;
  }
  return false;
}

// ── Refusals ────────────────────────────────────────────────────────────────────────────────────────────

export function refused(code: PathRefusal['code'], error: string): PathRefusal {
  return { ok: false, code, error };
}

export function outside(access: Access): PathRefusal {
  const verb = access === 'write' ? 'change' : 'read';
  return refused(
    'OUTSIDE_GRANT',
    `That path is outside the folder you granted. Grant that folder first if you want me to ${verb} it.`,
  );
}

export const NOT_FOUND: PathRefusal = refused('NOT_FOUND', 'That path does not exist in the granted folder.');

function hostileName(name: string, reason: string, access: Access): PathRefusal {
  const verb = access === 'write' ? 'changed' : 'read';
  return refused(
    'INVALID_ARGUMENTS',
    `The name "${name}" ${reason}, so it is not used. Name the file or folder plainly; nothing was ${verb}.`,
  );
}
