/*
 * Takes folders from conversations, either all of one or of every conversation at once, or a
 * single grant, and then decides what becomes of the separate copies involved. Grants and entries
 * go first, without a wait, so the later question whether a copy is still in use is answered from
 * what remains. A copy that others use only loses the departed holders; the rest go to `endings`,
 * which carries on after the caller has returned.
 */
import { isWithin } from '../../foundation/paths/path-keys.ts';
import type { ConversationFolderStore } from './conversation-folder-store.ts';
import { holdersOf } from './copy-description.ts';
import type { CopyEndings } from './copy-endings.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { FolderFlows, StepGates } from './folder-flows-contract.ts';
import { entryHeldBy, type SeparateCopies } from './separate-copies.ts';

export interface EndConversationDeps {
  files: FilesHost;
  gates: Pick<StepGates, 'noteEnded'>;
  copies: SeparateCopies;
  remembered: Pick<ConversationFolderStore, 'forgetGranted'>;
  endings: CopyEndings;
}

/** Takes folders away from a conversation, and ends the separate copies that nobody works in afterwards. */
export function createEndConversation({
  files,
  gates,
  copies,
  remembered,
  endings,
}: EndConversationDeps): Pick<FolderFlows, 'endConversation' | 'revokeGrant'> {
  /** Runs without a wait up to the endings, so that no flow sees half of a deletion. */
  function endConversation(owner: number, sessionId: string | null): void {
    const principal = files.principalOf(owner);
    if (principal === null) return;
    gates.noteEnded(principal, sessionId);
    remembered.forgetGranted(principal, sessionId);
    files.forgetHeld(principal, sessionId);

    const had = copies.recordsOf(principal, sessionId);
    const lostFolders = files.revokeSessionGrants(principal, sessionId);
    // For each copy, the holders that go: with A and B in it, ending A gives [A], while null gives
    // both.
    const holders = new Map(had.map(copy => [copy, sessionId === null ? holdersOf(copy) : [sessionId]]));
    for (const copy of had) {
      const moved = sessionId === null ? (copy.entries ?? []).map(entry => entry.sessionId) : [sessionId];
      for (const session of moved) copies.forgetEntry(principal, copy.root, session);
    }
    if (sessionId === null) {
      // With null the conversations are known by name only now, from the revoked grants and the
      // copies' holders; the set keeps one that is in both from being noted twice.
      for (const ended of new Set([...lostFolders, ...[...holders.values()].flat()])) {
        gates.noteEnded(principal, ended);
      }
    }
    for (const [copy, gone] of holders) {
      // This person's grants are already revoked here, so a hit means that someone else's grant
      // still touches the copy.
      if (files.rootGranted(copy.root)) endings.releaseHolders(copy, gone);
      else void endings.endDeleted({ copy, owner, askIn: sessionId ?? copy.sessionId }, gone);
    }
  }

  function revokeGrant(owner: number, grantId: string): void {
    const principal = files.principalOf(owner);
    // Found before the revocation, since afterwards the id no longer leads to a conversation or a
    // root.
    const [sessionId, grant] = grantIn(files.sessionGrants(owner), grantId) ?? [];
    files.revokeGrant(owner, grantId);
    const copy = principal !== null && grant && copies.recordAt(principal, grant.root);
    if (!copy || !sessionId) return;

    if (entryHeldBy(copies.entryOf(principal, sessionId, copy.root), [grantId])) {
      copies.forgetEntry(principal, copy.root, sessionId);
    }
    const folders = files.sessionGrants(owner).get(sessionId) ?? [];
    // Another grant of the conversation inside the copy, say on `/copy/src`, keeps it a holder. A
    // sole holder is not released here either, but left to `endShared`.
    const staysInCopy = folders.some(({ root }) => isWithin(copy.root, root));
    if (!staysInCopy && holdersOf(copy).some(holder => holder !== sessionId)) {
      endings.releaseHolders(copy, [sessionId]);
    }
    void endings.endShared({ copy, owner, askIn: sessionId });
  }

  return { endConversation, revokeGrant };
}

function grantIn(sessions: ReturnType<FilesHost['sessionGrants']>, grantId: string) {
  for (const [sessionId, grants] of sessions) {
    const grant = grants.find(({ id }) => id === grantId);
    if (grant) return [sessionId, grant] as const;
  }
  return null;
}
