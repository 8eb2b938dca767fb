/*
 * Decides which window, person and conversation may reach which folder, and carries each change to
 * all that depends on it. The grant records are the shared state: the files server, the page's
 * tools, moves and policy enforcement all work from them. A change goes into the records first;
 * the server sync, the pushes to windows and the remembered folders are then derived from what the
 * records hold. Because adding a grant waits several times, it compares generations of person and
 * document, and checks at the end that the grant still stands.
 */
import {
  type FilesGrantView,
  type FilesState,
  isSubAgentSessionOf,
  MAX_ADDED_FOLDERS,
} from '../../bridge/files/contract.ts';
import type { LinkedGit } from '../../executor/contract/messages.ts';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { isWithin, pathsOverlap } from '../../foundation/paths/path-keys.ts';
import { failureClass, failureMessage } from '../../foundation/text/failures.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import type { IdentifiedStat } from '../../policy/path-verdict.ts';
import { policyOrHeld } from '../../policy/policy-views.ts';
import type { RememberedFolder } from './conversation-folder-store.ts';
import { createEverGrantedFolders } from './ever-granted-folders.ts';
import type {
  EverGrantedRoots,
  FilesHost,
  FolderRead,
  GrantWish,
  SessionGrantRef,
} from './files-host-contract.ts';
import type { FilesChildSpawner } from './files-server/files-child.ts';
import { createFilesChildRoots } from './files-server/files-child-roots.ts';
import { createLocalFileTools } from './files-server/local-file-tools.ts';
import { byEpoch, createFolderGrantRecords, type FolderGrant } from './folder-grant-records.ts';
import { folderGrantRefusal } from './folder-grant-refusal.ts';
import { createFolderHolds } from './folder-holds.ts';
import { createFolderMoveAndShare } from './folder-move-and-share.ts';
import { createGrantPolicyEnforcement } from './grant-policy-enforcement.ts';
import { createWindowPeople } from './window-people.ts';

/**
 * In milliseconds. A window that waited this long gets the state as it is, and hears through a
 * push when readiness changes.
 */
const STATE_READ_WAIT_MS = 10_000;

export type BranchReading = { branch: string } | { detached: true };

/** Knows which branch each shared folder is on. */
export interface FolderBranches {
  /** The whole list, each time. */
  track(folders: readonly { root: string; linkedGit?: LinkedGit | undefined }[]): void;
  /**
   * Null and undefined both leave the branch out of a grant's view, since spreading them adds no
   * field.
   */
  of(root: string, linkedGit?: LinkedGit): BranchReading | null | undefined;
  onChange(listener: () => void): void;
}

/** An app that does not follow branches. */
export const noFolderBranches: FolderBranches = { track() {}, of: () => null, onChange() {} };

export interface FilesHostDeps {
  policy(): DevicePolicy;
  /** The folders granted in earlier runs. */
  everGrantedBefore(): EverGrantedRoots;
  /** Answers whether the folder was saved. */
  onEverGranted(root: string): boolean;
  branches: FolderBranches;
  spawn: FilesChildSpawner;
  realpath(path: string): Promise<string>;
  stat(path: string): Promise<IdentifiedStat>;
  randomId(): string;
  pathToFileUrl(path: string): string;
  /** A device command or a device write is at work in a folder that overlaps this one. */
  commandRunningIn(root: string): boolean;
  onPrimaryFolder(principal: string, sessionId: string, root: string): void;
  /**
   * Gets the whole list each time, oldest folder first, and an empty one when the conversation has
   * no folders left.
   */
  onSessionFolders(principal: string, sessionId: string, folders: RememberedFolder[]): void;
  onChange(owner: number, state: FilesState): void;
  log(line: string): void;
}

/** Keeps the grants, and brings everything in line that follows them: the files server, the pages and the memory. */
export function createFilesHost(deps: FilesHostDeps): FilesHost {
  const { branches, realpath, stat, log } = deps;
  // Asked anew at each check, so a policy that changes during a wait counts from the next check
  // on.
  const policy = () => policyOrHeld(deps.policy);
  const people = createWindowPeople();
  /** Windows that have asked for folders: they are told of changes. */
  const served = new Set<number>();
  const grants = createFolderGrantRecords(deps.randomId);
  const holds = createFolderHolds(deps.commandRunningIn);
  const everGranted = createEverGrantedFolders(deps);
  const child = createFilesChildRoots({
    ...deps,
    granted: grants.all,
    onReadyChanged: () => push(served),
  });
  const enforcement = createGrantPolicyEnforcement({ grants, remember });
  const moves = createFolderMoveAndShare({
    grants,
    // The policy is checked after the waits for the disk, so the answer fits the policy in force
    // when the root is returned.
    async grantableRoot(folder) {
      const root = await folderAt(folder);
      return root !== null && folderGrantRefusal(root, policy()) === null ? root : null;
    },
    // Windows are told after the sync, so that a page does not see a folder that the server cannot
    // read yet.
    async stored(added, changed) {
      for (const { root } of added) everGranted.note(root);
      await child.syncRoots();
      push(ownersOf(changed));
    },
    recordPrimary,
    remember,
  });
  const callTool = createLocalFileTools({ grants, ensureChild: child.ensureChild });
  branches.onChange(() => push(served));

  // ── State for pages ───────────────────────────────────────────────────────────────────────────────────

  function push(owners: Iterable<number>): void {
    // The branch list is brought up to date before any state is built, since the views ask it for
    // each folder's branch.
    branches.track(grants.all().map(({ root, linkedGit }) => ({ root, linkedGit })));
    for (const owner of new Set(owners)) if (!people.isClosed(owner)) deps.onChange(owner, stateOf(owner));
  }

  function stateOf(owner: number): FilesState {
    // The last two fields are fixed for this host and do not depend on the grants.
    return {
      ready: child.isReady(),
      grants: grants.ofWindow(owner).map(viewOf),
      filesOnly: true,
      multiFolder: true,
    };
  }

  function viewOf({ id, sessionId, name, filesOnly, root, linkedGit }: FolderGrant): FilesGrantView {
    const branch = branches.of(root, linkedGit);
    return { id, sessionId, name, mode: 'read', ...(filesOnly && { filesOnly }), ...branch };
  }

  async function getState(owner: number): Promise<FilesState> {
    // Comes before the wait, so that the window is already among those told if readiness changes
    // meanwhile. A failed or overlong start is swallowed below, and `ready` then shows it.
    serve(owner);
    await boundedCall(child.settled, STATE_READ_WAIT_MS, 'files host start').catch(() => {});
    return stateOf(owner);
  }

  function serve(owner: number): void {
    // A late call from a closed window must not put it back after `dropOwner` has taken it out.
    if (!people.isClosed(owner)) served.add(owner);
  }

  // ── Granting ──────────────────────────────────────────────────────────────────────────────────────────

  async function addGrant(wish: GrantWish): Promise<FilesGrantView | null> {
    const { owner, sessionId, restore } = wish;
    // Both generations are noted before the first wait. A wish may carry older ones, from when the
    // person was asked; if they differ from the present ones, the wish is void.
    const generation = people.principalGeneration(owner);
    const document = people.documentGeneration(owner);
    if (generation === null || (wish.principalGeneration ?? generation) !== generation) return null;
    if ((wish.documentGeneration ?? document) !== document) return null;
    serve(owner);

    const root = await realRootOf(wish.folder, wish.read);
    if (root === null) return null;
    const stillAsked = () =>
      people.principalGeneration(owner) === generation && people.documentGeneration(owner) === document;
    // The last function has no wait inside: the check of person and document and the storing
    // happen in one go, so neither can change between them.
    const landed = await holds.whenAtRest(
      root,
      () => isFolder(root, wish.read),
      () => (stillAsked() ? land(wish, root) : null),
    );
    // A folder the conversation already had is answered with its existing grant. It was synced,
    // pushed and remembered when it was added, so none of that is repeated.
    if (landed === null || !landed.isNew) return landed && viewOf(landed.grant);

    // The page hears of the folder once the files server has it: it may read it at once.
    const { grant } = landed;
    const setAside = await enforcement.whileAdding(grant, child.syncRoots);
    push([owner]);
    // The grant may have been revoked, dropped or set aside during the sync, and then the caller
    // gets null. If an unread policy set it aside, it is still remembered with the others, as
    // memory was last written without it; but not once the window has changed person.
    if (!grants.holds(grant)) {
      const samePerson = people.principalGeneration(owner) === generation;
      if (setAside && !restore && samePerson) remember(grant.principal, sessionId, setAside);
      return null;
    }
    if (grants.primaryOf(grant.principal, sessionId) === grant && !grant.filesOnly) recordPrimary(grant);
    // A restored folder does not rewrite the memory: with `app` and `docs` remembered, writing
    // after `app` alone was back would lose `docs`.
    if (!restore) remember(grant.principal, sessionId);
    return viewOf(grant);
  }

  /** Stores the grant, without a wait since the last look at folder, person and document. */
  function land(wish: GrantWish, root: string): { grant: FolderGrant; isNew: boolean } | null {
    const { owner, sessionId, filesOnly = false, linkedGit, restore } = wish;
    const principal = people.principalOf(owner);
    if (principal === null || folderGrantRefusal(root, policy()) !== null) return null;
    // Looked for ahead of the limit, so a repeated wish succeeds even in a full conversation. The
    // files-only flag has to match too.
    const same = grants
      .ofConversation(principal, sessionId)
      .find(grant => grant.ownerId === owner && grant.root === root && grant.filesOnly === filesOnly);
    if (same) return { grant: same, isNew: false };
    if (sessionHasFolderElsewhere(owner, sessionId, filesOnly)) return null;
    const grant = grants.add({
      ownerId: owner,
      principal,
      sessionId,
      root,
      filesOnly,
      linkedGit,
      wishedName: restore?.name,
    });
    // Noted on storing, not after the sync, so the folder stays known even if its grant is gone
    // before the server follows.
    everGranted.note(root);
    return { grant, isNew: true };
  }

  async function folderAt(folder: string): Promise<string | null> {
    const root = await realRootOf(folder);
    return root !== null && (await isFolder(root)) ? root : null;
  }

  // `read` lets a caller wrap each look at the disk; by default the look simply runs. A path that
  // cannot be resolved gives null, and `isFolder` likewise takes a failed stat as no folder.
  function realRootOf(folder: string, read: FolderRead = look => look()): Promise<string | null> {
    return read(() => realpath(folder)).catch(() => null);
  }

  function isFolder(root: string, read: FolderRead = look => look()): Promise<boolean> {
    return read(() => stat(root)).then(
      status => status.isDirectory(),
      () => false,
    );
  }

  function sessionHasFolderElsewhere(owner: number, sessionId: string, filesOnly: boolean): boolean {
    // Tells whether the conversation can take no further folder from this window. One held by
    // another window or a files-only one blocks it, and a files-only wish needs an empty
    // conversation.
    const principal = people.principalOf(owner);
    if (principal === null) return false;
    const folders = grants.ofConversation(principal, sessionId);
    if (folders.some(grant => grant.ownerId !== owner || grant.filesOnly)) return true;
    if (filesOnly && folders.length > 0) return true;
    // Counts different roots, and uses `>` because the primary folder is not an added one: with a
    // limit of 16, 16 roots leave room for one more and 17 do not.
    return new Set(folders.map(({ root }) => root)).size > MAX_ADDED_FOLDERS;
  }

  // ── Taking grants away ────────────────────────────────────────────────────────────────────────────────

  function revokeGrant(owner: number, grantId: string, { remember: toRemember = true } = {}): void {
    const grant = grants.get(grantId);
    // Also covers an unknown id, whose owner is undefined.
    if (grant?.ownerId !== owner) return;
    grants.remove([grant]);
    const { principal, sessionId } = grant;
    const primary = grants.primaryOf(principal, sessionId);
    // A later epoch than the removed grant's means the removed one was primary. With `app` at 1
    // and `docs` at 2, removing `app` records `docs`, while removing `docs` leaves `app`, and 1 >
    // 2 records nothing.
    if (primary && primary.epoch > grant.epoch && !primary.filesOnly) recordPrimary(primary);
    if (toRemember) remember(principal, sessionId);
    follow([grant]);
  }

  /** All at once, so that no folder becomes a conversation's primary one for the moment before it goes too. */
  function revokeSessionGrants(principal: string, sessionId: string | null): string[] {
    // A null conversation takes all the person's grants; a given one takes those of its sub-agents
    // as well, in whichever window they are.
    const gone = grants
      .ofPrincipal(principal)
      .filter(
        grant =>
          sessionId === null ||
          grant.sessionId === sessionId ||
          isSubAgentSessionOf(sessionId, grant.sessionId),
      );
    grants.remove(gone);
    const sessions = [...new Set(gone.map(grant => grant.sessionId))];
    // Runs after the removal, so each of these conversations is remembered with an empty list.
    for (const session of sessions) remember(principal, session);
    follow(gone);
    return sessions;
  }

  /** Tells the windows, and lets the files server follow without waiting for it. */
  function follow(changed: readonly FolderGrant[]): void {
    if (changed.length === 0) return;
    push(ownersOf(changed));
    child.syncRoots().catch(error => {
      log(`desktop files host did not re-scope after a revoke: ${failureMessage(error, 'unknown')}`);
    });
  }

  async function dropGrantsOf(owner: number): Promise<void> {
    // Nothing is remembered here, so closing a window or changing its person leaves the stored
    // folders for a later restore. The push goes out even when there was no grant, to give a new
    // person a fresh state.
    const gone = grants.ofWindow(owner);
    grants.remove(gone);
    push([owner]);
    if (gone.length > 0) await child.syncRoots();
  }

  // ── What outlives the grants ──────────────────────────────────────────────────────────────────────────

  function recordPrimary({ principal, sessionId, root }: FolderGrant): void {
    try {
      deps.onPrimaryFolder(principal, sessionId, root);
    } catch (error) {
      log(`desktop files host did not record a primary folder: ${failureClass(error)}`);
    }
    // Goes to all windows of the person, and also when recording failed, since the grant itself
    // stands.
    push(people.ownersOf(principal));
  }

  function remember(principal: string, sessionId: string, others: readonly FolderGrant[] = []): void {
    const folders = new Map<string, RememberedFolder>();
    // Sorted oldest first, so each root keeps the place and name of its earliest grant. A root
    // granted twice becomes one entry, which is files-only as soon as one of its grants is.
    for (const grant of [...grants.ofConversation(principal, sessionId), ...others].sort(byEpoch)) {
      const { root, name, filesOnly } = grant;
      const known = folders.get(root) ?? { root, name };
      folders.set(root, filesOnly ? { ...known, filesOnly } : known);
    }
    try {
      deps.onSessionFolders(principal, sessionId, [...folders.values()]);
    } catch (error) {
      log(`desktop files host did not remember a conversation's folders: ${failureClass(error)}`);
    }
  }

  return {
    principalOf: people.principalOf,
    principalGeneration: people.principalGeneration,
    documentGeneration: people.documentGeneration,
    documentChanged: people.documentChanged,

    async setPrincipal(owner, principal) {
      if (!people.setPrincipal(owner, principal)) return;
      serve(owner);
      await dropGrantsOf(owner);
    },

    async dropOwner(owner) {
      // Closed before its grants go, so the push in `dropGrantsOf` skips it.
      people.close(owner);
      served.delete(owner);
      await dropGrantsOf(owner);
    },

    getState,
    addGrant,
    revokeGrant,
    revokeSessionGrants,
    sessionHasFolderElsewhere,
    call(owner, request) {
      serve(owner);
      return callTool(owner, request);
    },

    sessionGrants(owner) {
      const sessions = new Map<string, SessionGrantRef[]>();
      for (const grant of grants.ofWindow(owner)) {
        sessions.set(grant.sessionId, [...(sessions.get(grant.sessionId) ?? []), refOf(grant)]);
      }
      return sessions;
    },

    folderOpenElsewhere(owner, sessionId, root) {
      const principal = people.principalOf(owner);
      if (principal === null) return false;
      // Overlap counts, not only equality: with `/work/app` open in another conversation, `/work`
      // is open elsewhere too.
      return grants
        .ofPrincipal(principal)
        .some(grant => grant.sessionId !== sessionId && pathsOverlap(grant.root, root));
    },
    conversationGrants: (principal, sessionId) => grants.ofConversation(principal, sessionId).map(refOf),
    // Needs exactly this root under an ordinary grant, whereas `sessionFolderAround` looks for a
    // different root that overlaps it and takes files-only grants too.
    sessionHolds: (principal, sessionId, root) =>
      grants.ofConversation(principal, sessionId).some(grant => grant.root === root && !grant.filesOnly),
    sessionFolderAround: (principal, sessionId, root) =>
      grants
        .ofConversation(principal, sessionId)
        .some(grant => grant.root !== root && pathsOverlap(grant.root, root)),
    moveSessionFolder: async (...move) => (await moves.move(...move)).map(viewOf),
    shareSessionFolder: async (...share) => (await moves.share(...share)).map(viewOf),

    rootGranted: path => grants.all().some(({ root }) => pathsOverlap(root, path)),
    rootGrantedAround: path => grants.all().some(({ root }) => isWithin(root, path)),
    rootEverGranted: everGranted.overlaps,
    everGrantedRoots: everGranted.roots,

    holdFolders: holds.holdFolders,
    writingIn: holds.writingIn,

    async enforcePolicy() {
      const { removed, setAside } = enforcement.enforce(policy());
      if (removed.length === 0) return [];
      push(ownersOf(removed));
      await child.syncRoots();
      // Only the folders set aside are returned; those refused outright show up just in the pushed
      // states.
      return setAside;
    },
    forgetHeld: enforcement.forgetHeld,

    async dispose() {
      // The windows are closed first, so they hear nothing of the removal. With no grants left,
      // the sync then ends the server.
      for (const owner of served) people.close(owner);
      grants.remove(grants.all());
      branches.track([]);
      await child.syncRoots();
    },
  };
}

function refOf({ id, root, name, filesOnly, linkedGit, epoch }: FolderGrant): SessionGrantRef {
  return {
    id,
    root,
    name,
    ...(filesOnly && { filesOnly }),
    ...(linkedGit && { linkedGit }),
    grantedAt: epoch,
  };
}

function ownersOf(grants: readonly FolderGrant[]): Set<number> {
  // A set, so a window with several changed grants is told once.
  return new Set(grants.map(grant => grant.ownerId));
}
