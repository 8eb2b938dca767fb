import type { Stats } from 'node:fs';
import { lstat, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isTempBesideName } from '../../foundation/files/temp-names.ts';
import { walkTree } from '../../foundation/files/walk-tree.ts';
import { probe } from '../../foundation/paths/file-probes.ts';

/**
 * The service keeps, in an area for each conversation and folder, what it needs to put files back as they were before a
 * turn. The app reads none of it but the names below, and bounds what one person keeps.
 */
export const CHECKPOINT_TURN_DIR = /^[A-Za-z0-9_-]+-\d+$/;

export const MAX_PERSON_CHECKPOINT_BYTES = 1024 ** 3;
export const MAX_PERSON_CHECKPOINT_ENTRIES = 100_000;
/** The most entries read of one area. */
export const MAX_TREE_ENTRIES = 20_000;

export interface CheckpointMeasure {
  /** Bytes of all files. */
  size: number;
  /** Files and folders, the area's own folder included. */
  entries: number;
  /** When anything in it changed last, in epoch milliseconds. */
  changed: number;
}

/** How much one area holds, or null when that cannot be told. Removes what a killed write has left there. */
export async function measureConversation(
  area: string,
  maxEntries: number,
): Promise<CheckpointMeasure | null> {
  const own = await lstat(area).catch(() => null);
  const measure: CheckpointMeasure = { size: 0, entries: 1, changed: own?.mtimeMs ?? 0 };

  const verdict = await walkTree(area, { entries: maxEntries }, async (folder, entries) => {
    const looks = entries.map(async entry => {
      const path = join(folder, entry.name);
      if (entry.isFile() && isTempBesideName(entry.name)) {
        await rm(path, { force: true }).catch(() => {});
        return null;
      }
      return entry.isFile() || entry.isDirectory() ? probe(at => lstat(at), path) : null;
    });
    const statuses = await Promise.all(looks).catch(() => null);
    for (const status of statuses ?? []) if (status) add(measure, status);
    return statuses === null;
  });
  return verdict === 'clear' ? measure : null;
}

function add(measure: CheckpointMeasure, status: Stats): void {
  measure.entries++;
  measure.changed = Math.max(measure.changed, status.mtimeMs);
  if (status.isFile()) measure.size += status.size;
}
