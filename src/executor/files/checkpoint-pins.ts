import { lstat, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { removeOwn } from '../../foundation/files/atomic-write.ts';
import { listDir } from '../../foundation/files/list-dir.ts';
import { probe } from '../../foundation/paths/file-probes.ts';
import { grantPath } from '../../policy/path-verdict.ts';
import { refuse } from '../contract/envelope.ts';
import {
  CHECKPOINT_TURN_DIR,
  type CheckpointMeasure,
  MAX_PERSON_CHECKPOINT_BYTES,
  MAX_PERSON_CHECKPOINT_ENTRIES,
  MAX_TREE_ENTRIES,
  measureConversation,
} from './checkpoint-area.ts';

/**
 * A rewind that is not finished keeps its pending copies in the area, and pins the area so that pruning leaves it alone.
 * Whatever cannot be inspected may be such a rewind: nothing is removed then.
 */
export const REWIND_PENDING = 'rewind-pending.json';
export const REWIND_PIN = '{"version":1}';

/** What a pinned area may hold, and what it counts for in the person's budget. */
export const REWIND_PIN_BYTES = 50 * 1024 * 1024;
export const REWIND_PIN_ENTRIES = 12_000;

const REWIND_INTENT = /^[0-9a-f]{64}\.json$/;
const REWIND_UNINSPECTED = 'The unfinished rewinds could not be inspected.';
const RETRYABLE = { retryable: true } as const;

/** Whether a rewind in the area is unfinished; null when that cannot be told. */
export async function pendingRewind(area: string): Promise<boolean | null> {
  const pin = join(area, REWIND_PENDING);
  try {
    const there = await probe(lstat, pin);
    if (!there?.isFile() || there.size !== REWIND_PIN.length) return false;
    return (await readFile(pin, 'utf8')) === REWIND_PIN && (await hasRewindIntent(area));
  } catch {
    return null;
  }
}

/** Whether the area, or the one turn in it, holds copies that a rewind still has to make; null when that cannot be told. */
export async function hasRewindIntent(area: string, onlyTurn?: string): Promise<boolean | null> {
  const turns = await foldersIn(join(area, 'turns'));
  if (turns === null) return null;
  for (const turn of turns) {
    if (!CHECKPOINT_TURN_DIR.test(turn) || (onlyTurn !== undefined && turn !== onlyTurn)) continue;
    const entries = await entriesIn(join(area, 'turns', turn, 'rewind'));
    if (entries === null) return null;
    if (entries.some(entry => entry.isFile() && REWIND_INTENT.test(entry.name))) return true;
  }
  return false;
}

// ── What the assistant may do beside an unfinished rewind ───────────────────────────────────────────────

export function isRewindPin(area: string, path: string): boolean {
  return namesIn(area, path).join('/') === REWIND_PENDING;
}

/** Refuses a pin that would promise more room than the person has. */
export async function admitRewindPin(area: string): Promise<void> {
  if (!(await hasRewindIntent(area))) {
    refuse("The rewind's pending copies must be saved before its retention pin.");
  }
  const pinned = (await pendingRewind(area)) ?? refuse(REWIND_UNINSPECTED, RETRYABLE);
  if (pinned) return;

  const person = dirname(area);
  const areas =
    (await foldersIn(person)) ?? refuse('The checkpoint budget could not be inspected.', RETRYABLE);
  let pins = 1;
  for (const name of areas) {
    const pending = await pendingRewind(join(person, name));
    if (pending ?? refuse(REWIND_UNINSPECTED, RETRYABLE)) pins++;
  }
  const measure = await measureConversation(area, MAX_TREE_ENTRIES);
  const fits =
    measure !== null &&
    rewindReservationHolds(measure, REWIND_PIN.length, 1) &&
    pins * REWIND_PIN_BYTES <= MAX_PERSON_CHECKPOINT_BYTES &&
    pins * REWIND_PIN_ENTRIES <= MAX_PERSON_CHECKPOINT_ENTRIES;
  if (!fits) {
    refuse(
      'Unfinished rewinds fill the checkpoint budget. Finish an earlier rewind, then try again.',
      RETRYABLE,
    );
  }
}

/** Before any other file is written: a pinned area keeps to its room, and a pin without a rewind goes. */
export async function admitBesideRewind(area: string, path: string, bytes: number): Promise<void> {
  const pending = (await pendingRewind(area)) ?? refuse(REWIND_UNINSPECTED, RETRYABLE);
  if (!pending) {
    if (await probe(lstat, join(area, REWIND_PENDING))) await removeOwn(join(area, REWIND_PENDING));
    return;
  }
  const measure = await measureConversation(area, MAX_TREE_ENTRIES);
  if (!measure || !rewindReservationHolds(measure, bytes, namesIn(area, path).length)) {
    refuse('This unfinished rewind fills its checkpoint budget. Finish it, then try again.', RETRYABLE);
  }
}

/** Keeps the pin, and the record of a turn whose copies are still to be made. */
export async function admitCheckpointRemoval(area: string, path: string): Promise<void> {
  const names = namesIn(area, path);
  const isPin = isRewindPin(area, path);
  const turn = isTurnRecord(names) ? names[1] : undefined;
  if (!isPin && turn === undefined) return;
  const pending = await pendingRewind(area);
  if (pending === false) return;
  if (pending === null || isPin || (await hasRewindIntent(area, turn)) !== false) {
    refuse(
      'This checkpoint still holds unfinished Library copies. Retry its rewind before removing it.',
      RETRYABLE,
    );
  }
}

export function rewindReservationHolds(
  { size, entries }: CheckpointMeasure,
  bytes: number,
  moreEntries: number,
): boolean {
  return size + bytes <= REWIND_PIN_BYTES && entries + moreEntries <= REWIND_PIN_ENTRIES;
}

function isTurnRecord([turns, turn = '', file, ...below]: readonly string[]): boolean {
  return turns === 'turns' && CHECKPOINT_TURN_DIR.test(turn) && file === 'meta.json' && below.length === 0;
}

/** The names from the area down to the path, however it is written: "./a/../b" is b. */
function namesIn(area: string, path: string): string[] {
  const written = grantPath(area, path);
  return written.ok ? written.inside : [];
}

/** None for a missing folder or a link, null when it cannot be read. */
async function entriesIn(folder: string) {
  const there = await probe(lstat, folder).catch(() => undefined);
  if (there === undefined) return null;
  return there?.isDirectory() ? listDir(folder) : [];
}

async function foldersIn(folder: string): Promise<string[] | null> {
  const entries = await entriesIn(folder);
  return entries === null ? null : entries.filter(entry => entry.isDirectory()).map(({ name }) => name);
}
