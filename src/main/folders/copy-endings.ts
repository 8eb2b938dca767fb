import { visibleFileName } from '../../bridge/visible-text.ts';
import { oneAtATime } from '../../foundation/async/one-at-a-time.ts';
import { pause } from '../../foundation/async/timers.ts';
import { failureMessage } from '../../foundation/text/failures.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import { bypassRecorded } from '../../policy/policy-views.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import { logWarning } from '../log.ts';
import { copyLabel, describeCopy, holdersOf, losesNothing } from './copy-description.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { StepGates } from './folder-flows-contract.ts';
import type { FolderAsk, FolderQuestions } from './folder-questions.ts';
import {
  type CopyRecord,
  type CopyState,
  type CopyStep,
  type SeparateCopies,
  WORKTREE_AREA,
} from './separate-copies.ts';

export const COPY_RETRY_MS = 5_000;

export interface CopyEndingsDeps {
  files: Pick<FilesHost, 'principalOf' | 'rootGranted'>;
  gates: Pick<StepGates, 'held' | 'foldersBusy' | 'conversationEnded' | 'allEndedOf'>;
  copies: SeparateCopies;
  questions: FolderQuestions;
  policy: Pick<PolicyWatch, 'current'>;
  bypass: Pick<BypassRecord, 'on'>;
}

export interface CopyEnding {
  /** As it was recorded when the ending was asked for. */
  copy: CopyRecord;
  /** The window in which the person is asked, and the conversation in it. */
  owner: number;
  askIn: string;
}

/** "busy": something still runs in the copy or its original. "unfinished": the person was not reached. */
type Outcome = 'done' | 'busy' | 'unfinished';

/** Deleted conversations that had the copy. */
interface GoneHolders {
  holders: readonly string[];
  toldBusy: boolean;
}

/**
 * Ends separate copies that no conversation works in any more: one without work is removed, the person decides about
 * any other. One ending of a person runs at a time, its question included.
 */
export function createCopyEndings({ files, gates, copies, questions, policy, bypass }: CopyEndingsDeps) {
  const inTurn = oneAtATime();
  const pending = new Map<string, number>();
  /** Conversations that no longer have the copy, although the list of copies could not be saved without them. */
  const unsavedReleases = new Map<string, Set<string>>();

  /** For a folder that is no longer shared while its conversation lives on. */
  async function endShared(ending: CopyEnding): Promise<void> {
    await queued(ending.copy, () => endCopy(ending));
  }

  /** For deleted conversations: asks again once whatever runs in the copy has ended. */
  async function endDeleted(ending: CopyEnding, holders: readonly string[]): Promise<void> {
    for (let toldBusy = false; ; toldBusy = true) {
      const outcome = await queued(ending.copy, () => endForGone(ending, { holders, toldBusy }));
      if (outcome !== 'busy' || !(await atRest(ending))) return;
    }
  }

  async function queued(copy: CopyRecord, step: () => Promise<Outcome>): Promise<Outcome> {
    const key = endingKey(copy);
    pending.set(key, (pending.get(key) ?? 0) + 1);
    try {
      return await inTurn(copy.principal, step);
    } catch (error) {
      logWarning("a separate copy's ending failed: ", failureMessage(error, 'unknown'));
      return 'unfinished';
    } finally {
      const left = pending.get(key)! - 1;
      if (left > 0) pending.set(key, left);
      else pending.delete(key);
    }
  }

  /** False when the ending no longer matters. Waits outside the queue, and through a quit that may be cancelled. */
  async function atRest({ copy, owner }: CopyEnding): Promise<boolean> {
    do {
      await pause(COPY_RETRY_MS);
      if (files.principalOf(owner) !== copy.principal || !recorded(copy)) return false;
    } while (gates.foldersBusy([copy.root, copy.origin]));
    return true;
  }

  async function endForGone(ending: CopyEnding, { holders, toldBusy }: GoneHolders): Promise<Outcome> {
    const { copy } = ending;
    const gone = holdersNow(copy).filter(holder => holders.includes(holder));
    if (gone.length === 0) return 'done';
    const outcome = await endCopy(ending, { holders: gone, toldBusy });
    if (outcome === 'done') {
      const others = holdersNow(copy).filter(holder => isDeleted(copy.principal, holder));
      releaseHolders(copy, new Set([...gone, ...others]));
    }
    return outcome;
  }

  async function endCopy(ending: CopyEnding, gone?: GoneHolders): Promise<Outcome> {
    const { copy, owner, askIn } = ending;
    const { principal, root, origin } = copy;
    releaseHolders(copy, unsavedReleases.get(endingKey(copy)) ?? []);
    if (files.rootGranted(root) || !recorded(copy)) return 'done';

    const stillTheirs = () => files.principalOf(owner) === principal;

    /** A conversation that was not deleted has the copy too, and it stays for that one. */
    function isShared(record: CopyRecord): boolean {
      const released = unsavedReleases.get(endingKey(copy));
      return holdersOf(record).some(
        holder =>
          holder !== askIn &&
          !isDeleted(principal, holder) &&
          !gone?.holders.includes(holder) &&
          !released?.has(holder),
      );
    }

    /** Works on the copy as it is recorded by then, unless there is nothing left to do. */
    function onCopy<T extends object>(work: (record: CopyRecord) => Promise<T | Outcome>) {
      return gates.held(principal, [root, origin], (): Promise<T | Outcome> | Outcome => {
        if (!stillTheirs()) return 'unfinished';
        const record = recorded(copy);
        return record && !files.rootGranted(root) ? work(record) : 'done';
      });
    }

    async function tell(message: string, detail: string): Promise<Outcome> {
      if (!stillTheirs()) return 'unfinished';
      const dismissed = await questions.tellAboutFolder(owner, askIn, message, detail, { ending: true });
      return dismissed ? 'done' : 'unfinished';
    }

    async function report(result: CopyStep | Outcome, failure: string): Promise<Outcome> {
      if (result === 'busy') {
        if (!gone?.toldBusy) await tell(failure, gone ? BUSY_ASKS_AGAIN : BUSY);
        return result;
      }
      if (typeof result === 'string') return result;
      if (!result.ok) return tell(failure, result.error);
      return result.kept === undefined ? 'done' : tell('Part of the copy was kept', result.kept);
    }

    const looked = await onCopy(async record => {
      const state = await copies.state(record);
      const shared = isShared(record);
      const removed = losesNothing(state) && !shared ? await copies.remove(record) : null;
      return { record, state, shared, removed };
    });
    if (typeof looked === 'string') return report(looked, 'The copy was kept');
    const { record, state, shared, removed } = looked;
    if (removed) return report(removed, 'The copy was kept');
    if (!stillTheirs()) return 'unfinished';
    if (losesNothing(state)) return 'done';

    const bypassOn = bypassRecorded(policy.current(), bypass, principal);
    const question = keptCopyQuestion(record, state, { shared, bypassOn });
    const answer = await questions.askFolder(owner, askIn, question);
    if (answer === null) return 'unfinished';
    if (answer !== 'merge') return 'done';
    // The person may have taken days to answer, and another conversation may have the copy by now.
    const merged = await onCopy(async now => (isShared(now) ? SHARED_MEANWHILE : copies.merge(now)));
    return report(merged, 'The copy was not merged');
  }

  /** The conversations no longer have the copy. */
  function releaseHolders(copy: CopyRecord, sessionIds: Iterable<string>): void {
    const key = endingKey(copy);
    const unsaved = new Set(unsavedReleases.get(key));
    for (const sessionId of [...sessionIds]) {
      if (copies.release(copy.principal, copy.root, sessionId)) unsaved.delete(sessionId);
      else unsaved.add(sessionId);
    }
    if (unsaved.size > 0) unsavedReleases.set(key, unsaved);
    else unsavedReleases.delete(key);
  }

  function recorded({ principal, root }: CopyRecord): CopyRecord | null {
    return copies.recordAt(principal, root);
  }

  function holdersNow(copy: CopyRecord): string[] {
    const record = recorded(copy);
    return record ? holdersOf(record) : [];
  }

  function isDeleted(principal: string, sessionId: string): boolean {
    return gates.conversationEnded(principal, sessionId, gates.allEndedOf(principal));
  }

  return {
    endShared,
    endDeleted,
    releaseHolders,
    /** An ending of the copy waits or runs. */
    isPending: (copy: CopyRecord) => pending.has(endingKey(copy)),
  };
}

export type CopyEndings = ReturnType<typeof createCopyEndings>;

function endingKey({ principal, root }: CopyRecord): string {
  return `${principal}\0${root}`;
}

// ── What people read ────────────────────────────────────────────────────────────────────────────────────

const BUSY =
  'A command or terminal is still running there, so the copy was kept. Stop it and end the conversation again.';
const SHARED = 'Another of your conversations has it too, so it stays for that one.';
const SHARED_MEANWHILE: CopyStep = { ok: false, error: SHARED };
const BUSY_ASKS_AGAIN =
  'A command or terminal is still running there, so the copy was kept for now. Dovra asks about it again once that stops.';

function keptCopyQuestion(
  copy: CopyRecord,
  state: CopyState,
  { shared, bypassOn }: { shared: boolean; bypassOn: boolean },
): FolderAsk {
  const { root, origin, branch, base } = copy;
  const mergeInto =
    state.kind === 'known' && state.changes === 0 && state.commits > 0 && !shared ? base : null;
  const offersMerge = mergeInto !== null && !bypassOn;
  const area = WORKTREE_AREA.join('/');
  const detail = [
    describeCopy(state, copy),
    `It is the folder "${copyLabel(root)}" in ${area} in your home folder, on the branch ${visibleFileName(branch)}.`,
    shared && SHARED,
    'Dovra never deletes it while it has work; remove it yourself once you no longer need that work.',
    mergeInto !== null && bypassOn && 'Bypass permissions are on, so Dovra did not ask to merge it.',
  ];
  return {
    message: `Dovra kept the separate copy of "${copyLabel(origin)}"`,
    detail: detail.filter(sentence => sentence !== false).join(' '),
    options: [
      { id: 'keep', label: offersMerge ? 'Keep the copy' : 'OK' },
      ...(offersMerge ? [{ id: 'merge', label: `Merge into ${visibleFileName(mergeInto)}` }] : []),
    ],
    dismiss: 'keep',
    ending: true,
  };
}
