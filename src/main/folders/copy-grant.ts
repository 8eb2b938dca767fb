/*
 * Gives conversation `to` the folder that `from` holds, as a second grant on the same root, and
 * then has `copies.inherit` accept `to` there. Each wait is followed by a fresh check, because the
 * window, the source's grants or the new conversation may have changed meanwhile. When a check
 * fails after the grant was added, the grant is taken back, and a separate copy that nobody has
 * any longer is sent to its ending.
 */
import type { FilesGrantView } from '../../bridge/files/contract.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import type { CopyEndings } from './copy-endings.ts';
import type { FilesHost } from './files-host-contract.ts';
import { startFolderFlow } from './folder-flow.ts';
import type { FolderFlows, StepGates } from './folder-flows-contract.ts';
import type { SeparateCopies } from './separate-copies.ts';

export interface CopyGrantDeps {
  files: FilesHost;
  gates: StepGates;
  copies: Pick<SeparateCopies, 'inherit' | 'recordAt'>;
  policy: Pick<PolicyWatch, 'firstRead'>;
  endings: Pick<CopyEndings, 'endShared' | 'isPending'>;
}

/** Gives a conversation that continues another one the folder of that one, without a dialog. */
export function createCopyGrant({
  files,
  gates,
  copies,
  policy,
  endings,
}: CopyGrantDeps): Pick<FolderFlows, 'copyGrant'> {
  async function copyGrant(owner: number, from: string, to: string): Promise<FilesGrantView | null> {
    const flow = startFolderFlow({ files, gates }, owner, to);
    if (!flow || from === to) return null;
    await policy.firstRead();
    if (!flow.stands()) return null;

    const { principal, asked } = flow;
    const grantsOf = (sessionId: string) => files.conversationGrants(principal, sessionId);
    const [source, ...others] = grantsOf(from);
    // Several grants of the source are fine while they share one root: `/a` and `/a` pass, `/a`
    // and `/b` give null. A target that already has a folder gets nothing.
    if (!source || others.some(({ root }) => root !== source.root) || grantsOf(to).length > 0) return null;
    const { root, linkedGit } = source;
    // One files-only grant among the source's is enough to make the new one files-only, so the new
    // conversation gets no wider access than the narrowest of them.
    const grant = await files.addGrant({
      ...asked,
      folder: root,
      filesOnly: [source, ...others].some(({ filesOnly }) => filesOnly),
      linkedGit,
      read: gates.boundedFolderRead(owner, asked.principalGeneration, asked.documentGeneration, root),
    });
    if (!grant) return null;

    // Looked up again by id because `addGrant` waited. A folder revoked and shared anew meanwhile
    // has a new id and counts as gone.
    const stillShared = grantsOf(from).some(({ id }) => id === source.id);
    if (stillShared && !flow.conversationEnded() && copies.inherit(principal, root, to)) return grant;
    // Revoked before the copy is looked at; otherwise `rootGranted` would still find this grant
    // and the copy would stay.
    files.revokeGrant(owner, grant.id);
    endLeftCopy(owner, principal, from, root);
    return null;
  }

  /** While it was copied, the grant kept the copy of its source from ending. */
  function endLeftCopy(owner: number, principal: string, askIn: string, root: string): void {
    const copy = copies.recordAt(principal, root);
    if (!copy || files.rootGranted(copy.root) || endings.isPending(copy)) return;
    void endings.endShared({ copy, owner, askIn });
  }

  return { copyGrant };
}
