import { MAX_ADDED_FOLDERS } from '../../bridge/files/contract.ts';
import { HOLD_ID, SESSION_KEY, type WriteHold } from '../../executor/contract/messages.ts';
import { anyOverlap } from '../../foundation/paths/path-keys.ts';
import { isRecord, isStringArray } from '../../foundation/text/value-guards.ts';

/** Folders in which a command runs or a file is written. */
export interface Hold {
  readonly id: string;
  readonly kind: 'command' | 'write';
  readonly folders: readonly string[];
  /** The key of the conversation that it works for. */
  readonly session?: string;
  readonly outside?: boolean;
  /** Only Bypass let the command run outside the sandbox. */
  readonly byBypass?: boolean;
}

export interface HoldsDeps {
  /** The app itself writes in a folder that overlaps this one. */
  writingIn(root: string): boolean;
  onReleased(holds: readonly Hold[]): void;
}

/**
 * Keeps commands and writes of all executors apart: a write has its folder for itself, commands share theirs with
 * other commands.
 */
export function createHolds<Holder>({ writingIn, onReleased }: HoldsDeps) {
  const held = new Map<string, { hold: Hold; holder: Holder }>();

  function isFree({ id, kind, folders }: Hold): boolean {
    if (held.has(id) || folders.some(writingIn)) return false;
    return ![...held.values()].some(
      ({ hold }) => (kind === 'write' || hold.kind === 'write') && anyOverlap(hold.folders, folders),
    );
  }

  function release(ids: readonly string[]): void {
    const released = ids.map(id => held.get(id)!.hold);
    for (const id of ids) held.delete(id);
    if (released.length > 0) onReleased(released);
  }

  const of = (holder: Holder) =>
    [...held.values()].filter(entry => entry.holder === holder).map(({ hold }) => hold);

  return {
    isFree,
    take: (holder: Holder, hold: Hold) => void held.set(hold.id, { hold, holder }),
    of,
    release(holder: Holder, id: string): void {
      if (held.get(id)?.holder === holder) release([id]);
    },
    releaseAll(holder: Holder, kind: Hold['kind']): void {
      release(
        of(holder)
          .filter(hold => hold.kind === kind)
          .map(({ id }) => id),
      );
    },
    anyIn: (root: string) => [...held.values()].some(({ hold }) => anyOverlap(hold.folders, [root])),
    sessions: () => [...held.values()].flatMap(({ hold }) => hold.session ?? []),
  };
}

export type Holds<Holder> = ReturnType<typeof createHolds<Holder>>;

/** What a command asks to have for itself, or null when it names no folder properly. */
export function commandHoldFrom(value: unknown): Hold | null {
  if (!isHold(value)) return null;
  const added: unknown = Array.isArray(value.added) ? value.added : [];
  if (!isStringArray(added) || added.length > MAX_ADDED_FOLDERS) return null;
  const { id, root, session, outside, local, by } = value;
  return {
    id,
    kind: 'command',
    folders: [root, ...added],
    ...(typeof session === 'string' && SESSION_KEY.test(session) && { session }),
    outside: outside === true,
    byBypass: outside === true && local !== true && by === 'bypass',
  };
}

export function writeHoldFrom(value: unknown): Hold | null {
  return isHold(value) ? { id: value.id, kind: 'write', folders: [value.root] } : null;
}

function isHold(value: unknown): value is WriteHold & Record<string, unknown> {
  if (!isRecord(value)) return false;
  const { id, root } = value;
  return typeof id === 'string' && HOLD_ID.test(id) && typeof root === 'string';
}
