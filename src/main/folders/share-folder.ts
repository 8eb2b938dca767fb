/*
 * Takes a request for a folder from the system's dialog to a grant in the files host. A flow is
 * started for the request and asked again after waits whether it still stands, since the window
 * can change while a dialog is open or a queue moves. The dialog opens outside the person's queue
 * of picks; choosing what to grant and granting it run inside. Each stage ends in a grant, a
 * notice to show, or null when there is nothing to say, and the caller of requestGrant gets the
 * grant or null.
 */
import { realpath } from 'node:fs/promises';
import { type FilesGrantView, MAX_ADDED_FOLDERS } from '../../bridge/files/contract.ts';
import type { Windows } from '../../platform/contract.ts';
import { FOLDERS_POLICY_UNREAD, FOLDERS_RESTORE_UNREAD } from '../../policy/folder-decisions.ts';
import { policyHeld } from '../../policy/policy-views.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { logWarning } from '../log.ts';
import type { NativeDialogs } from '../window/native-dialogs.ts';
import type { ConversationFolderStore } from './conversation-folder-store.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { ChosenFolder, FolderChooser, FolderNotice } from './folder-choice.ts';
import { type FolderFlow, startFolderFlow } from './folder-flow.ts';
import type { FolderFlows, StepGates } from './folder-flows-contract.ts';
import { folderGrantRefusal } from './folder-grant-refusal.ts';
import type { FolderQuestions } from './folder-questions.ts';
import type { OwnFolders } from './own-folders.ts';
import type { CopyRecord, SeparateCopies } from './separate-copies.ts';

export interface ShareFolderDeps {
  files: FilesHost;
  gates: StepGates;
  copies: Pick<SeparateCopies, 'inherit' | 'remove'>;
  remembered: Pick<ConversationFolderStore, 'granted'>;
  policy: Pick<PolicyWatch, 'current' | 'firstRead' | 'onceRead'>;
  settings: Pick<DeviceSettings, 'noteFolderPicked'>;
  pages: Pick<Windows, 'contents' | 'windowOf'>;
  dialogs: Pick<NativeDialogs, 'showOpenDialog'>;
  questions: Pick<FolderQuestions, 'tellAboutFolder'>;
  chooser: FolderChooser;
  ownFolders: Pick<OwnFolders, 'lastPickedParent'>;
  restoreOnceRead: FolderFlows['restoreOnceRead'];
}

/**
 * Derived from the contract's third parameter, so a change made there reaches this code through
 * the type checker.
 */
type Wishes = Parameters<FolderFlows['requestGrant']>[2];

/** Lets a person give a conversation a folder of this computer, picked in the system's own dialog. */
export function createShareFolder(deps: ShareFolderDeps): Pick<FolderFlows, 'requestGrant'> {
  const { files, gates, copies, policy, questions } = deps;
  // Shared by all requests, so that no two notices register with the policy under one key: the
  // first is unread-notice:1, the next unread-notice:2.
  let unreadNotices = 0;

  async function requestGrant(
    owner: number,
    sessionId: string,
    wishes: Wishes,
  ): Promise<FilesGrantView | null> {
    const flow = startFolderFlow({ files, gates }, owner, sessionId);
    if (!flow) return null;
    // policy.current() is judged below, so the first read has to be over by then. The flow can
    // lapse during this wait.
    await policy.firstRead();
    if (!flow.stands()) return null;
    // Asked before the dialog, to spare the person a pick that cannot be granted. grant() asks
    // again, because the answer can change while the dialog is open.
    if (files.sessionHasFolderElsewhere(owner, sessionId, wishes.filesOnly))
      return tell(flow, TAKES_NO_OTHER);
    if (policyHeld(policy.current())) return tellUnread(flow);

    const picked = await pick(flow);
    if (picked === null || !flow.stands()) return null;
    // The notice comes after the queue, which would otherwise stand still until the person has read it.
    const end = await gates.onePickAtATime(flow.principal, () => give(flow, picked, wishes));
    if (end === null || !flow.stands()) return null;
    if ('message' in end) return tell(flow, end);
    // Notes the folder the person picked, not the one granted, which differs when a separate copy
    // was made. A pick that led to no grant is not noted.
    await notePicked(flow, picked);
    return end;
  }

  async function pick(flow: FolderFlow): Promise<string | null> {
    const { owner, principal, asked } = flow;
    // Taking the hint uses it up. It names a folder whose lookup has just timed out, which
    // lastPickedParent is told of before it proposes where the dialog opens.
    const timedOut = gates.takePickerLookupHint(owner, asked.principalGeneration, asked.documentGeneration);
    const place = await deps.ownFolders.lastPickedParent(principal, timedOut);
    // Fetched after the wait above, during which the window may have gone.
    const page = deps.pages.contents(owner);
    if (!page || !flow.stands()) return null;
    const { canceled, filePaths } = await deps.dialogs.showOpenDialog(deps.pages.windowOf(page), {
      title: 'Let Dovra read a folder',
      buttonLabel: 'Allow Dovra to read this folder',
      properties: ['openDirectory', 'dontAddToRecent'],
      ...place,
    });
    // A dialog confirmed without a path counts as cancelled.
    return canceled ? null : (filePaths[0] ?? null);
  }

  /** Runs in the person's queue of picks. */
  async function give(
    flow: FolderFlow,
    picked: string,
    { filesOnly, separateCopy }: Wishes,
  ): Promise<FilesGrantView | FolderNotice | null> {
    // Earlier picks of the same person may have kept this one waiting, so the flow is checked
    // again.
    if (!flow.stands()) return null;
    // filesOnly wins: with both wishes set, the chooser is asked for no separate copy.
    const choice = await deps.chooser.folderFor(flow, picked, separateCopy && !filesOnly);
    if (choice === null || 'message' in choice) return choice;

    const end = await grant(flow, choice, filesOnly);
    // Only a copy made for this very pick is removed; one that was there before is left alone.
    if (choice.made && (end === null || 'message' in end)) await removeUnused(choice.made);
    return end;
  }

  async function grant(
    flow: FolderFlow,
    { folder, linkedGit }: ChosenFolder,
    filesOnly: boolean,
  ): Promise<FilesGrantView | FolderNotice | null> {
    const { owner, sessionId, principal } = flow;
    const landed = await files.addGrant({ ...flow.asked, folder, filesOnly, linkedGit });
    // The conversation can be deleted while addGrant is awaited. The grant would then outlive it,
    // so it is taken back.
    if (landed && flow.conversationEnded()) {
      files.revokeGrant(owner, landed.id);
      return null;
    }
    // A folder in a separate copy must also be recorded as this conversation's. If that fails, the
    // grant is revoked, so that no folder stays shared without its record.
    if (landed && !copies.inherit(principal, folder, sessionId)) {
      files.revokeGrant(owner, landed.id);
      return COPY_NOT_SHARED;
    }
    if (landed) return landed;
    // From here on the grant did not land, and the reason is sought: first a conversation that
    // takes no other folder, then the policy. If neither explains it, null ends the request
    // without a notice.
    if (files.sessionHasFolderElsewhere(owner, sessionId, filesOnly)) return TAKES_NO_OTHER;
    // The policy is judged on the resolved path, or on the path as given if it cannot be resolved.
    const root = await realpath(folder).catch(() => folder);
    const detail = folderGrantRefusal(root, policy.current());
    return detail === null ? null : { message: "Dovra can't read that folder", detail };
  }

  /** Unless another conversation has taken the copy over from this one. */
  async function removeUnused(copy: CopyRecord): Promise<void> {
    // Asked inside the hold, so a grant that another conversation gained during the wait is seen.
    // Null then means that the copy is in use and stays, without a warning.
    const remove = () => (files.rootGranted(copy.root) ? null : copies.remove(copy));
    // gates.held would not do here: it joins the person's queue, in which this step is still
    // running, and would wait for itself.
    const removed = await gates
      .asCopyStep(() => gates.whileHeld([copy.root, copy.origin], remove))
      .catch(() => 'failed' as const);
    if (removed === null || (typeof removed === 'object' && removed.ok)) return;
    // The strings 'busy' and 'failed' both end in the general wording; only a result object brings
    // its own error.
    const why = typeof removed === 'object' ? removed.error : 'its removal failed';
    logWarning('a separate copy whose grant did not land was kept: ', why);
  }

  async function notePicked({ principal }: FolderFlow, picked: string): Promise<void> {
    // A folder that no longer resolves is simply not noted; the grant stands.
    const root = await realpath(picked).catch(() => null);
    if (root !== null) deps.settings.noteFolderPicked(principal, root);
  }

  /** The conversation's folders come back once the policy is read, and the notice goes then by itself. */
  function tellUnread(flow: FolderFlow): Promise<null> {
    const { owner, sessionId, principal } = flow;
    const hadFolders = deps.remembered.granted(principal, sessionId).length > 0;
    if (hadFolders) deps.restoreOnceRead(owner, sessionId);
    const read = new AbortController();
    policy.onceRead(`unread-notice:${++unreadNotices}`, () => read.abort());
    const detail = hadFolders ? FOLDERS_RESTORE_UNREAD : FOLDERS_POLICY_UNREAD;
    return tell(flow, { message: "Dovra can't share a folder yet", detail }, read.signal);
  }

  // Returns null in every case, so callers can pass it on as their own answer that nothing was
  // granted.
  async function tell(
    { owner, sessionId }: FolderFlow,
    { message, detail }: FolderNotice,
    signal?: AbortSignal,
  ): Promise<null> {
    await questions.tellAboutFolder(owner, sessionId, message, detail, {}, signal);
    return null;
  }

  return { requestGrant };
}

/**
 * The number shown counts the first folder along with the added ones: with a maximum of 4 added,
 * it would read 5.
 */
const TAKES_NO_OTHER: FolderNotice = {
  message: "This conversation can't take another folder",
  detail:
    'A folder is shared with it in another Vell window, it works in the cloud with the one folder it has, or it ' +
    `already has ${1 + MAX_ADDED_FOLDERS} folders. Stop sharing one first.`,
};
const COPY_NOT_SHARED: FolderNotice = {
  message: "Dovra couldn't share the separate copy",
  detail: 'Dovra could not record that this conversation has it, so nothing was shared. Pick it again.',
};
