/*
 * Wires the folder flows together once and joins their methods into the one object that serves the
 * pages' requests. The parts are built in order of need: the questions first, then restoring and
 * the endings of copies, which the later flows take in. Apart from that, a changed policy is
 * enforced on the grants, and the conversations it names are queued for restoring.
 */
import type { Platform } from '../../platform/contract.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import type { DeviceSettings } from '../device/settings.ts';
import type { NativeDialogs } from '../window/native-dialogs.ts';
import type { ConversationFolderStore } from './conversation-folder-store.ts';
import { createCopyEndings } from './copy-endings.ts';
import { createCopyGrant } from './copy-grant.ts';
import { createEndConversation } from './end-conversation.ts';
import type { FilesHost } from './files-host-contract.ts';
import { createFolderChooser } from './folder-choice.ts';
import type { FilesWindows, FolderFlows, StepGates } from './folder-flows-contract.ts';
import { createFolderQuestions } from './folder-questions.ts';
import { createOpenInDefaultApp, type OpenInDefaultAppDeps } from './open-in-default-app.ts';
import { createOwnFolders } from './own-folders.ts';
import type { PageAsks } from './page-asks.ts';
import { createRestoreFolders } from './restore-folders.ts';
import type { SeparateCopies } from './separate-copies.ts';
import { createShareFolder } from './share-folder.ts';

/**
 * `folders` is spread whole into most flows, and whatever is not named in the parameter of
 * `createFolderFlows` lands in `services`, so a field added here reaches the flows built from
 * `shared` too.
 */
export interface FolderFlowsDeps {
  platform: Pick<Platform, 'app' | 'windows' | 'openPath'>;
  folders: {
    files: FilesHost;
    gates: StepGates;
    windows: FilesWindows;
    copies: SeparateCopies;
    remembered: ConversationFolderStore;
  };
  /** The one registry of questions, which the windows use too. */
  asks: PageAsks;
  policy: Pick<PolicyWatch, 'current' | 'firstRead' | 'onceRead'>;
  settings: Pick<DeviceSettings, 'recentFolderRoots' | 'noteFolderPicked' | 'addProfileFolder'>;
  bypass: Pick<BypassRecord, 'on'>;
  dialogs: Pick<NativeDialogs, 'showOpenDialog'>;
  /** Built later: called only at a page's request. */
  device: OpenInDefaultAppDeps['device'];
}

/** Everything that people do with the folders of their conversations, over the hosts that keep them. */
export function createFolderFlows({ platform, folders, asks, ...services }: FolderFlowsDeps) {
  const { policy, device } = services;
  const questions = createFolderQuestions({ asks, ...folders });
  const shared = { ...services, ...folders, questions };

  const ownFolders = createOwnFolders({ ...services, platform: platform.app.platform });
  const restore = createRestoreFolders({ ...folders, policy });
  const endings = createCopyEndings(shared);
  // Later spreads win when two parts share a method name. The annotation makes the compiler report
  // a flow that no part supplies.
  const flows: FolderFlows = {
    ...restore,
    ...createShareFolder({
      ...shared,
      ...restore,
      pages: platform.windows,
      chooser: createFolderChooser(shared),
      ownFolders,
    }),
    ...createCopyGrant({ ...shared, endings }),
    ...createEndConversation({ ...folders, endings }),
    ...createOpenInDefaultApp({ device, openPath: platform.openPath }),
  };
  // The questions and own folders go out as the same instances that the flows use.
  return { flows, questions, ownFolders };
}

/** The organization's policy changed: conversations whose folders wait for it get them back once it is read. */
export async function enforceFolderPolicy(
  files: Pick<FilesHost, 'enforcePolicy'>,
  flows: Pick<FolderFlows, 'restoreOnceRead'>,
): Promise<void> {
  // The roots are passed on as those held until now, so they come back even if another
  // conversation has them too. This settles before they are back, as `restoreOnceRead` only queues
  // the work.
  for (const { owner, sessionId, roots } of await files.enforcePolicy()) {
    flows.restoreOnceRead(owner, sessionId, roots);
  }
}
