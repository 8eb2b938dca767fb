import { mkdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { withPinned } from '../foundation/files/pinned-path.ts';
import { isAbsence } from '../foundation/paths/file-probes.ts';
import { errorCode } from '../foundation/text/failures.ts';
import { type PathRefusal, resolveInGrant } from '../policy/path-verdict.ts';
import { type DeviceEnvelope, fail, Refusal, refuse } from './contract/envelope.ts';
import { OUTSIDE } from './contract/refusal-texts.ts';

/** The absolute path of a relative path inside a root, for reading. */
export async function safeJoin(root: string, relativePath: unknown): Promise<string> {
  if (typeof relativePath !== 'string') return refuse('path must be a string');
  const verdict = await resolveInGrant(root, relativePath, 'read', 'device');
  if (!verdict.ok) throw new Refusal(refusalOf(verdict));
  return verdict.absolute;
}

/** A path's refusal as the service knows it. */
export function refusalOf({ code, error }: PathRefusal): DeviceEnvelope {
  if (code === 'SECRET_PATH') return fail(error, { code: 'secret_path' });
  if (code === 'INVALID_ARGUMENTS') return fail(error, { code: 'invalid_path' });
  return fail(OUTSIDE, { code: 'outside_grant' });
}

/**
 * Works in a folder that must be, and stay, at its real path: a link put in its place meanwhile leads nowhere. `at` gives
 * the path of a name in it; `unmoved` is due just before each change.
 */
export function inUnmovedFolder<T>(
  folder: string,
  work: (at: (name: string) => string, unmoved: () => Promise<void>) => Promise<T>,
): Promise<T> {
  return withPinned(folder, async ({ path, isInPlace }) => {
    const unmoved = async () => {
      if (!(await isInPlace())) refuse(OUTSIDE, { code: 'outside_grant' });
    };
    await unmoved();
    return work(name => join(path, name), unmoved);
  });
}

/** Creates the missing folders down to this one, running the check before each. */
export async function mkdirChecked(folder: string, check: () => Promise<void>): Promise<void> {
  for (const missing of await missingFolders(folder)) {
    await check();
    await inUnmovedFolder(dirname(missing), at => mkdir(at(basename(missing)))).catch(failure => {
      if (errorCode(failure) !== 'EEXIST') throw failure;
    });
  }
  if (!(await stat(folder)).isDirectory()) {
    throw Object.assign(new Error('a file stands where a folder should be'), { code: 'ENOTDIR' });
  }
}

/** Outermost first. */
async function missingFolders(folder: string): Promise<string[]> {
  const missing: string[] = [];
  for (let at = folder; dirname(at) !== at && !(await exists(at)); at = dirname(at)) missing.unshift(at);
  return missing;
}

async function exists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (failure) {
    if (isAbsence(failure)) return false;
    throw failure;
  }
}
