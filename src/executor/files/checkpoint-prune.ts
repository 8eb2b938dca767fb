/*
 * Removes the checkpoint areas of one person that have expired or no longer fit the budget. A pass
 * sorts the person's folders into leftovers already set aside, expired areas and areas to keep,
 * and the budget then picks more victims from the kept ones. Victims are set aside first and
 * deleted together with the leftovers at the end. The pass runs in the 'checkpoints' write turn,
 * which changes to checkpoint files also wait for.
 */
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { listDir } from '../../foundation/files/list-dir.ts';
import { ownPrivateDir } from '../../foundation/files/own-private-dir.ts';
import { isSetAside, removeSetAside, setAside } from '../../foundation/files/private-folders.ts';
import type { OperationServices } from '../operation.ts';
import { CHECKPOINTS_DIR } from '../own-areas.ts';
import {
  type CheckpointMeasure,
  MAX_PERSON_CHECKPOINT_BYTES,
  MAX_PERSON_CHECKPOINT_ENTRIES,
  MAX_TREE_ENTRIES,
  measureConversation,
} from './checkpoint-area.ts';
import { pendingRewind, REWIND_PIN_BYTES, REWIND_PIN_ENTRIES } from './checkpoint-pins.ts';

const CHECKPOINT_RETENTION_MS = 30 * 24 * 60 * 60 * 1000;

export interface CheckpointBounds {
  bytes: number;
  entries: number;
  /** The most entries read of one area. */
  areaEntries: number;
}

const PERSON_BOUNDS: CheckpointBounds = {
  bytes: MAX_PERSON_CHECKPOINT_BYTES,
  entries: MAX_PERSON_CHECKPOINT_ENTRIES,
  areaEntries: MAX_TREE_ENTRIES,
};

export type CheckpointPruningServices = Pick<OperationServices, 'turns' | 'userData' | 'checkpointOwner'>;

/** Removes the person's checkpoints that are old or too many, while no operation works in them. */
export function createCheckpointPruning({ turns, userData, checkpointOwner }: CheckpointPruningServices) {
  return async function pruneCheckpoints(now: number): Promise<void> {
    const top = join(userData, CHECKPOINTS_DIR);
    const person = join(top, checkpointOwner);
    if (!ownPrivateDir(top) || !ownPrivateDir(person)) return;
    await turns.inWriteTurn('checkpoints', () => pruneCheckpointDirs(person, now));
  };
}

interface KeptArea extends CheckpointMeasure {
  name: string;
  pinned: boolean;
}

/** What cannot be inspected is left alone, and so is what cannot be removed: the next time tries again. */
export async function pruneCheckpointDirs(
  person: string,
  now: number,
  bounds = PERSON_BOUNDS,
): Promise<void> {
  const there = await lstat(person).catch(() => null);
  if (!there?.isDirectory()) return;

  const aside: string[] = [];
  const kept: KeptArea[] = [];
  const removed: string[] = [];
  for (const entry of (await listDir(person)) ?? []) {
    if (!entry.isDirectory()) continue;
    const { name } = entry;
    if (isSetAside(name)) {
      aside.push(join(person, name));
      continue;
    }
    const measure = await measureConversation(join(person, name), bounds.areaEntries);
    const pinned = measure && (await pendingRewind(join(person, name)));
    // Null from either one means unknown: such an area is neither removed nor counted in the
    // budget.
    if (measure === null || pinned === null) continue;
    if (!pinned && now - measure.changed > CHECKPOINT_RETENTION_MS) removed.push(name);
    else kept.push({ name, pinned, ...measure });
  }
  // Expired areas are no longer in `kept`, so they take no room from the others when the budget is
  // worked out.
  for (const name of [...removed, ...overBudget(kept, bounds)]) {
    const path = setAside(person, name);
    if (path !== null) aside.push(path);
  }
  await removeSetAside(aside);
}

/** The oldest areas that no longer fit. A pinned one keeps its room, however little it fills. */
function overBudget(kept: readonly KeptArea[], bounds: CheckpointBounds): string[] {
  const newestFirst = [...kept].sort((a, b) => b.changed - a.changed);
  const pins = kept.filter(({ pinned }) => pinned).length;
  // Pins are charged their full reservation up front, so two pins take 100 MiB and 24,000 entries
  // before the first unpinned area is added.
  let bytes = pins * REWIND_PIN_BYTES;
  let entries = pins * REWIND_PIN_ENTRIES;
  return newestFirst
    .filter((area, index) => {
      if (area.pinned) return false;
      bytes += area.size;
      entries += area.entries;
      // The totals also include areas already rejected, so once a bound is crossed all older
      // unpinned areas go. With a bound of 1000 and sizes 600, 500 and 1, newest first, the totals
      // are 600, 1100 and 1101, and the last two go. Index 0 spares the newest area, even one too
      // large by itself.
      return index > 0 && (bytes > bounds.bytes || entries > bounds.entries);
    })
    .map(({ name }) => name);
}
