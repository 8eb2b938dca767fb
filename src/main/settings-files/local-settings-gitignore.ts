import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { createExclusively, replaceAtomically } from '../../foundation/files/atomic-write.ts';
import { readBoundedBytes } from '../../foundation/files/bounded-read.ts';
import { namesLink } from '../../policy/path-verdict.ts';

const SETTINGS_FOLDER = '.larkpin';
export const LOCAL_SETTINGS_GITIGNORE = '.larkpin/.gitignore';
const ENTRY = 'settings.local.json';
const MAX_GITIGNORE_BYTES = 1_048_576;

/**
 * Keeps a folder's personal settings out of its repository; they may hold secrets. `wrote` tells whether the ignore file
 * was made or changed.
 */
export async function ensureLocalSettingsIgnored(folder: string): Promise<{ ok: boolean; wrote: boolean }> {
  try {
    return { ok: true, wrote: await writeEntry(folder) };
  } catch {
    return { ok: false, wrote: false };
  }
}

async function writeEntry(folder: string): Promise<boolean> {
  const file = join(folder, LOCAL_SETTINGS_GITIGNORE);
  const check = () => refuseLink(folder, LOCAL_SETTINGS_GITIGNORE);
  await refuseLink(folder, SETTINGS_FOLDER);
  await mkdir(join(folder, SETTINGS_FOLDER), { recursive: true });
  if (await createExclusively(file, `${ENTRY}\n`, check, 0o644)) return true;

  await check();
  const { bytes } = await readBoundedBytes(file, MAX_GITIGNORE_BYTES, { noFollow: true });
  // One character per byte: the file may be in any encoding, and keeps it.
  const text = bytes.toString('latin1');
  if (isIgnored(text)) return false;
  const lineEnd = text.includes('\r\n') ? '\r\n' : '\n';
  const gap = text === '' || text.endsWith('\n') ? '' : lineEnd;
  await replaceAtomically(file, Buffer.concat([bytes, Buffer.from(gap + ENTRY + lineEnd)]), check);
  return true;
}

/**
 * Only the last rule counts for certain: a later one may take the file back in. A blank at a rule's beginning belongs to
 * it, one at its end does not.
 */
function isIgnored(text: string): boolean {
  const rules = text.split('\n').filter(line => !/^(?:#| *\r?$)/.test(line));
  return /^\/?settings\.local\.json *\r?$/.test(rules.at(-1) ?? '');
}

async function refuseLink(folder: string, relative: string): Promise<void> {
  if (await namesLink(folder, relative)) throw new Error(`${relative} leads through a link`);
}
