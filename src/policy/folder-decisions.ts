import { isWithin } from '../foundation/paths/path-keys.ts';
import type { DevicePolicy } from './device-policy.ts';
import { policyHeld, policyUnread, policyWords } from './policy-views.ts';

const FOLDERS_OFF = 'Your organization does not allow sharing folders with Dovra on this computer.';
const NOT_AN_ALLOWED_FOLDER =
  'Your organization allows sharing only certain folders with Dovra, and this is not one of them.';
export const FOLDERS_POLICY_UNREAD = policyUnread("it can't share a folder", 'choose the folder again');
export const FOLDERS_RESTORE_UNREAD = policyUnread(
  "it can't give this conversation its folder back",
  'the folder comes back by itself',
);

/** What becomes of a conversation's folders, the first of which is its primary one. */
export interface FolderDecision<Folder> {
  /** "wait": the policy is not read yet; decide again after the next read. */
  action: 'keep' | 'wait' | 'drop-all' | 'drop-added';
  keep: Folder[];
  drop: Folder[];
  /** The refusal of the first folder that has one. */
  message: string | null;
}

export function folderPolicyDecision<Folder extends { root: string }>(
  policy: DevicePolicy,
  folders: readonly Folder[],
): FolderDecision<Folder> {
  const refusals = folders.map(folder => policyFolderRefusal(policy, folder.root));
  const message = refusals.find(refusal => refusal !== null) ?? null;
  if (message === null) return { action: 'keep', keep: [...folders], drop: [], message };
  if (policyHeld(policy)) return { action: 'wait', keep: [...folders], drop: [], message };
  if (refusals[0] !== null) return { action: 'drop-all', keep: [], drop: [...folders], message };
  return {
    action: 'drop-added',
    keep: folders.filter((_, i) => refusals[i] === null),
    drop: folders.filter((_, i) => refusals[i] !== null),
    message,
  };
}

/** The refusal to show for sharing a folder, which says so when the policy is not read yet. */
export const policyFolderRefusal = (policy: DevicePolicy, root: string) =>
  policyWords(policyHeld(policy), organizationFolderRefusal(policy, root), FOLDERS_POLICY_UNREAD);

export function organizationFolderRefusal(policy: DevicePolicy, root: string): string | null {
  if (policy.folders === 'off') return FOLDERS_OFF;
  const everyListAllows = (policy.allowedFolders ?? []).every(list => list.some(top => isWithin(top, root)));
  return everyListAllows ? null : NOT_AN_ALLOWED_FOLDER;
}
