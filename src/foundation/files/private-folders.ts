import { renameSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { randomHex } from '../text/random-hex.ts';

/**
 * A whole folder is removed in two steps: moved aside in one, then deleted at leisure. Nobody meets half of it, and
 * what an ended process leaves is known by its name.
 */

const PRUNING = '.pruning-';
const SET_ASIDE_BYTES = 8;

/** Moves the entry to a fresh name in the same folder; its new path, or null when it could not be moved. */
export function setAside(parent: string, name: string): string | null {
  const aside = join(parent, PRUNING + randomHex(SET_ASIDE_BYTES));
  try {
    renameSync(join(parent, name), aside);
    return aside;
  } catch {
    return null;
  }
}

/** Removes what was set aside; what cannot be removed now keeps its name for the next time. */
export async function removeSetAside(paths: readonly string[]): Promise<void> {
  await Promise.allSettled(paths.map(path => rm(path, { recursive: true, force: true })));
}

export function isSetAside(name: string): boolean {
  return /^\.pruning-[0-9a-f]{16}$/.test(name);
}
