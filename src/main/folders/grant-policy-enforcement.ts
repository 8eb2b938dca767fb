import type { DevicePolicy } from '../../policy/device-policy.ts';
import { folderPolicyDecision } from '../../policy/folder-decisions.ts';
import { policyHeld } from '../../policy/policy-views.ts';
import type { SetAside } from './files-host-contract.ts';
import { byEpoch, type FolderGrant, type FolderGrantRecords } from './folder-grant-records.ts';

export interface GrantPolicyEnforcementDeps {
  grants: FolderGrantRecords;
  /** Remembers the conversation's present folders, and these with them. */
  remember(principal: string, sessionId: string, others?: readonly FolderGrant[]): void;
}

/**
 * Judges every grant again when the organization's policy changes. While the policy cannot be read, the grants are set
 * aside rather than lost: what is remembered for a restore then stays as it is.
 */
export function createGrantPolicyEnforcement({ grants, remember }: GrantPolicyEnforcementDeps) {
  let held: FolderGrant[] = [];
  /** Grants that were set aside before their folder was remembered, with the conversation's folders at that time. */
  const heldAdditions = new Map<FolderGrant, FolderGrant[]>();
  const beingAdded = new Set<FolderGrant>();

  /** Runs without a wait, so that it sees one state of the grants. */
  function enforce(policy: DevicePolicy): { removed: FolderGrant[]; setAside: SetAside[] } {
    if (!policyHeld(policy)) settleHeld(policy);
    const removed: FolderGrant[] = [];
    const setAside = new Map<string, SetAside>();
    for (const folders of byConversation(grants.all())) {
      const { action, drop } = folderPolicyDecision(policy, folders);
      if (action === 'keep') continue;
      const gone = action === 'wait' ? folders : drop;
      grants.remove(gone);
      removed.push(...gone);
      if (action !== 'wait') {
        const { principal, sessionId } = folders[0]!;
        remember(principal, sessionId);
        continue;
      }
      held.push(...folders);
      const roots = folders.map(({ root }) => root);
      for (const grant of folders) {
        if (beingAdded.has(grant)) heldAdditions.set(grant, folders);
        const { ownerId: owner, sessionId } = grant;
        setAside.set(JSON.stringify([owner, sessionId]), { owner, sessionId, roots });
      }
    }
    return { removed, setAside: [...setAside.values()] };
  }

  /** Folders that the policy refuses now that it is read are not offered to a restore. */
  function settleHeld(policy: DevicePolicy): void {
    for (const [grant, folders] of heldAdditions) {
      heldAdditions.set(grant, folderPolicyDecision(policy, folders).keep);
    }
    const conversations = byConversation(held);
    held = [];
    for (const folders of conversations) {
      const { action, keep } = folderPolicyDecision(policy, folders);
      const { principal, sessionId } = folders[0]!;
      if (action !== 'keep') remember(principal, sessionId, keep);
    }
  }

  /** Runs what follows the storing of a new grant; answers the folders that were set aside with it meanwhile. */
  async function whileAdding(grant: FolderGrant, follow: () => Promise<void>): Promise<FolderGrant[] | null> {
    beingAdded.add(grant);
    try {
      await follow();
      return heldAdditions.get(grant) ?? null;
    } finally {
      beingAdded.delete(grant);
      heldAdditions.delete(grant);
    }
  }

  function forgetHeld(principal: string, sessionId: string | null): void {
    const isForgotten = (grant: FolderGrant) =>
      grant.principal === principal && (sessionId === null || grant.sessionId === sessionId);
    held = held.filter(grant => !isForgotten(grant));
    for (const grant of heldAdditions.keys()) if (isForgotten(grant)) heldAdditions.delete(grant);
  }

  return { enforce, whileAdding, forgetHeld };
}

/** Each conversation's grants, its primary folder first. */
function byConversation(grants: readonly FolderGrant[]): FolderGrant[][] {
  const conversations = new Map<string, FolderGrant[]>();
  for (const grant of [...grants].sort(byEpoch)) {
    const key = JSON.stringify([grant.principal, grant.sessionId]);
    const folders = conversations.get(key);
    if (folders) folders.push(grant);
    else conversations.set(key, [grant]);
  }
  return [...conversations.values()];
}
