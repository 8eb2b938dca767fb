import { isSubAgentSessionOf } from '../../bridge/files/contract.ts';
import { isSamePath } from '../../foundation/paths/path-keys.ts';
import type { FolderMove } from './files-host-contract.ts';
import type { FolderGrant, FolderGrantRecords } from './folder-grant-records.ts';

export interface FolderMoveAndShareDeps {
  grants: FolderGrantRecords;
  /** The folder's real path; null when it is no folder or may not be shared. */
  grantableRoot(folder: string): Promise<string | null>;
  /** Settles when everything around the grants follows the new ones. */
  stored(added: readonly FolderGrant[], changed: readonly FolderGrant[]): Promise<void>;
  recordPrimary(grant: FolderGrant): void;
  remember(principal: string, sessionId: string): void;
}

/**
 * Puts a separate copy in the place of a conversation's folder, or gives it to a sub-agent's conversation. Both answer
 * the grants of the new folder, or none when nothing changed.
 */
export function createFolderMoveAndShare(deps: FolderMoveAndShareDeps) {
  const { grants, grantableRoot, stored, recordPrimary, remember } = deps;

  function move(principal: string, sessionId: string, folders: FolderMove): Promise<FolderGrant[]> {
    return give(principal, sessionId, sessionId, folders);
  }

  async function share(
    principal: string,
    sessionId: string,
    subAgentSessionId: string,
    folders: FolderMove,
  ): Promise<FolderGrant[]> {
    if (!isSubAgentSessionOf(sessionId, subAgentSessionId)) return [];
    return give(principal, sessionId, subAgentSessionId, folders);
  }

  async function give(
    principal: string,
    sessionId: string,
    heir: string,
    { from, to, linkedGit, signal }: FolderMove,
  ): Promise<FolderGrant[]> {
    const moving = grants
      .ofConversation(principal, sessionId)
      .filter(grant => grant.root === from && !grant.filesOnly);
    if (moving.length === 0) return [];
    const root = await grantableRoot(to);
    if (root === null || !isSamePath(root, to) || signal?.aborted) return [];
    if (!moving.every(grants.holds)) return [];

    const isMove = heir === sessionId;
    const windows = new Set(moving.map(grant => grant.ownerId));
    const present = grants
      .ofConversation(principal, heir)
      .filter(grant => grant.root === root && !grant.filesOnly && windows.has(grant.ownerId));
    // A window has the new folder once: a share leaves it as it is there, a move puts it in the moved one's place.
    const kept = isMove ? [] : present;
    const given = moving.filter(grant => !kept.some(({ ownerId }) => ownerId === grant.ownerId));
    if (given.length === 0) return kept;

    if (isMove) grants.remove([...moving, ...present]);
    const added = given.map(({ ownerId, epoch }) =>
      grants.add({
        ownerId,
        principal,
        sessionId: heir,
        root,
        filesOnly: false,
        linkedGit,
        ...(isMove && { epoch }),
      }),
    );
    await stored(added, isMove ? [...added, ...moving, ...present] : added);

    const standing = added.filter(grants.holds);
    // Whoever took them away meanwhile has remembered what should come back.
    if (standing.length === 0) return kept.filter(grants.holds);
    const primary = grants.primaryOf(principal, heir);
    const first = standing.find(grant => grant.epoch === primary?.epoch);
    if (first) recordPrimary(first);
    remember(principal, heir);
    return [...kept, ...standing].filter(grants.holds);
  }

  return { move, share };
}
