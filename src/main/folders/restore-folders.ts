/*
 * Turns the remembered folders of a conversation into live grants again. A request starts a flow,
 * waits for the first policy read and takes its turn among the person's picks; then the folders go
 * one by one through the checks on disk, copies and other conversations before a grant is made.
 * When the policy cannot be read, the same work is registered to run after the next successful
 * read. Two maps, keyed by person and conversation, carry what one attempt leaves for the next:
 * roots still to be checked, and roots held until the policy became unreadable.
 */
import { realpath } from 'node:fs/promises';
import { isNotAbsent } from '../../foundation/paths/file-probes.ts';
import { isSamePath } from '../../foundation/paths/path-keys.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import { folderPolicyDecision } from '../../policy/folder-decisions.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import { logWarning } from '../log.ts';
import type { ConversationFolderStore, RememberedFolder } from './conversation-folder-store.ts';
import type { FilesHost } from './files-host-contract.ts';
import { type FolderFlow, startFolderFlow } from './folder-flow.ts';
import type { FolderFlows, StepGates } from './folder-flows-contract.ts';
import { holdsAllCopies, type SeparateCopies } from './separate-copies.ts';

export interface RestoreFoldersDeps {
  files: FilesHost;
  gates: StepGates;
  copies: SeparateCopies;
  remembered: Pick<ConversationFolderStore, 'granted' | 'rememberGranted'>;
  policy: Pick<PolicyWatch, 'current' | 'firstRead' | 'onceRead'>;
}

/** "unchecked": could not be looked at now, so that the next restore tries it again. */
type GivenBack = 'granted' | 'refused' | 'unchecked';

/** Gives conversations the folders that they had before a restart, as far as they may still have them. */
export function createRestoreFolders({
  files,
  gates,
  copies,
  remembered,
  policy,
}: RestoreFoldersDeps): Pick<FolderFlows, 'restoreFolders' | 'restoreOnceRead'> {
  /** By person and conversation, the folders that its last restore left unchecked. */
  const unchecked = new Map<string, ReadonlySet<string>>();
  /** The same for the folders that were taken from it when the policy could not be read. */
  const hadUntilUnread = new Map<string, ReadonlySet<string>>();

  /** True when the conversation has its folders, all of which were checked. */
  async function restoreFolders(owner: number, sessionId: string, allEndedBefore?: number): Promise<boolean> {
    // The flow starts before anything is awaited, so it stands for the page and person that asked.
    // A delayed restore passes the mark it took when it was registered.
    const flow = startFolderFlow({ files, gates }, owner, sessionId, allEndedBefore);
    if (!flow) return false;
    await policy.firstRead();
    // The check runs inside the queue, because the page or person may have changed while this call
    // waited for its turn.
    return gates.onePickAtATime(flow.principal, () => flow.stands() && restore(flow));
  }

  async function restore(flow: FolderFlow): Promise<boolean> {
    const { owner, sessionId, principal } = flow;
    const conversation = conversationKey(principal, sessionId);
    const hasFolders = () => files.conversationGrants(principal, sessionId).length > 0;
    const hadFolders = hasFolders();
    const left = unchecked.get(conversation);
    // With folders and nothing left over there is no work. With folders and leftovers, the loop
    // below tries just the leftovers.
    if (hadFolders && !left) return true;
    if (flow.conversationEnded()) return forget();

    const had = remembered.granted(principal, sessionId);
    const { action, keep, drop } = folderPolicyDecision(policy.current(), had);
    if (action === 'wait') {
      restoreOnceRead(owner, sessionId);
      return false;
    }
    // Writes the refusal down, so a later, more generous policy does not bring these folders back.
    if (drop.length > 0) remembered.rememberGranted(principal, sessionId, keep);

    const nowUnchecked = new Set<string>();
    // The first remembered folder decides for the others: if it does not come back, the loop
    // stops. With app, more/app and docs remembered and app moved, none is granted.
    let isPrimary = !hadFolders;
    for (const folder of hadFolders ? keep.filter(({ root }) => left?.has(root)) : keep) {
      const given = await giveBack(flow, folder);
      if (flow.conversationEnded()) return forget();
      if (isPrimary && given !== 'granted') {
        // The policy is asked again because it may have become unreadable while the folder was
        // being given back. The restore then gets another chance after the next read.
        if (folderPolicyDecision(policy.current(), [folder]).action === 'wait')
          restoreOnceRead(owner, sessionId);
        return forget();
      }
      isPrimary = false;
      // After a reload the rest is refused; the new page finds the conversation with some of its folders.
      if (given === 'unchecked' || (given === 'refused' && !flow.stands())) nowUnchecked.add(folder.root);
    }
    if (nowUnchecked.size === 0) forget();
    else unchecked.set(conversation, nowUnchecked);
    // Some folders may be back although this is false. If docs timed out after two others were
    // granted, docs is noted as unchecked, and the next call tries it alone.
    return hasFolders() && nowUnchecked.size === 0;

    function forget(): false {
      unchecked.delete(conversation);
      hadUntilUnread.delete(conversation);
      return false;
    }
  }

  async function giveBack(flow: FolderFlow, { root, name, filesOnly }: RememberedFolder): Promise<GivenBack> {
    const { owner, sessionId, principal, asked } = flow;
    const read = gates.boundedFolderRead(owner, asked.principalGeneration, asked.documentGeneration, root);
    try {
      const real = await (read ? read(() => realpath(root)) : realpath(root));
      // It was moved, or a link took its place.
      if (!isSamePath(real, root)) return 'refused';
    } catch (failure) {
      // Just a bounded read can end as unchecked, and then for failures other than absence, such
      // as a timeout. Without one, any failure refuses the folder.
      return read && isNotAbsent(failure) ? 'unchecked' : 'refused';
    }
    const copy = await copies.copyAt(principal, root, read);
    if (copy === 'unknown') return 'unchecked';
    // A folder open in another conversation is normally refused. One that was taken away with the
    // unreadable policy is exempt, or two conversations sharing it could not both get it back.
    const hadIt = hadUntilUnread.get(conversationKey(principal, sessionId))?.has(root);
    if (!hadIt && files.folderOpenElsewhere(owner, sessionId, root)) return 'refused';
    const holdsCopies = copy === null && (await holdsAllCopies(copies, root, read));
    // A known copy skips the look for contained copies and arrives here with false.
    if (holdsCopies !== false) return holdsCopies === 'unknown' ? 'unchecked' : 'refused';

    const grant = await files.addGrant({
      ...asked,
      folder: root,
      filesOnly: filesOnly === true,
      linkedGit: copy?.linkedGit,
      restore: { name },
      read,
    });
    if (!grant) return 'refused';
    // The new grant's id has to be recorded, so the grant is made first and revoked if the
    // conversation has ended or the record was not saved.
    if (!flow.conversationEnded() && recordHolder(flow, root, grant.id)) return 'granted';
    files.revokeGrant(owner, grant.id, { remember: false });
    return 'refused';
  }

  /** A conversation that had moved into the copy is there again, now by this grant. */
  function recordHolder({ principal, sessionId }: FolderFlow, root: string, grantId: string): boolean {
    if (!copies.inherit(principal, root, sessionId)) return false;
    const entry = copies.entryOf(principal, sessionId, root);
    // Without an earlier move there is nothing to record. Otherwise the entry keeps its origin,
    // and the new id replaces those of the former run.
    return entry === null || copies.recordEntry(principal, root, sessionId, entry.from, [grantId]);
  }

  function restoreOnceRead(owner: number, sessionId: string, hadUntilNow?: readonly string[]): void {
    const principal = files.principalOf(owner);
    if (principal === null) return;
    // A call without roots leaves an earlier set in place.
    if (hadUntilNow) hadUntilUnread.set(conversationKey(principal, sessionId), new Set(hadUntilNow));
    // Taken now rather than in the callback, so that the flow can tell a deletion of all
    // conversations that falls into the wait.
    const allEnded = gates.allEndedOf(principal);
    policy.onceRead(JSON.stringify([owner, principal, sessionId]), () => {
      // Someone else may have signed in to this window before the policy was read.
      if (files.principalOf(owner) !== principal) return;
      restoreFolders(owner, sessionId, allEnded).catch(error =>
        logWarning("a conversation's folders did not come back: ", describeUnknownError(error)),
      );
    });
  }

  return { restoreFolders, restoreOnceRead };
}

/**
 * JSON keeps the two parts apart. Joined by colons, "1:1" with "1:x" and "1:1:1" with "x" would
 * both give "1:1:1:x".
 */
const conversationKey = (principal: string, sessionId: string) => JSON.stringify([principal, sessionId]);
