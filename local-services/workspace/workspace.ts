import type { DesktopObject } from '../../src/bridge/desktop-object.ts';
import type { DeviceState } from '../../src/bridge/device/contract.ts';
import type { ConversationFolders, FilesGrantView } from '../../src/bridge/files/contract.ts';
import type { Conversations } from './conversations.ts';
import type { Session } from './session.ts';
import type { Watched } from './watched.ts';

/** What every panel of the page works with. */
export interface Workspace {
  desktop: DesktopObject;
  session: Session;
  conversations: Conversations;
  /** Every folder that this window shares, with all conversations. */
  grants: Watched<FilesGrantView[]>;
  /** Where conversations worked before, also when nothing is shared now. */
  rememberedFolders: Watched<ConversationFolders>;
  /** Conversations that asked for their earlier folders and did not get them. */
  withoutEarlierFolders: Watched<string[]>;
  device: Watched<DeviceState>;
  /** Settles once the app knows who is here: before, it shares no folder. */
  introduced: Promise<unknown>;
  connectDevice(): Promise<void>;
}

export interface ShareOptions {
  filesOnly?: true;
  separateCopy?: true;
}

/** Lets the person pick a folder. A conversation without a name takes the folder's. */
export async function shareFolder(
  { desktop, conversations, introduced }: Workspace,
  id: string,
  options?: ShareOptions,
): Promise<void> {
  await introduced;
  const grant = await desktop.files.requestGrant(id, options);
  if (grant && conversations.isUnnamed(id)) conversations.rename(id, `Work in ${grant.name}`);
}

/** A conversation that is opened finds the folders that it had before a restart, if it may still have them. */
export function followOpenedConversations(workspace: Workspace): void {
  const { desktop, conversations, withoutEarlierFolders } = workspace;
  const opened = new Set<string>();
  conversations.selected.follow(async conversation => {
    if (!conversation || opened.has(conversation.id)) return;
    const { id } = conversation;
    opened.add(id);
    const isBack = await workspace.introduced.then(() => desktop.files.restoreFolders(id)).catch(() => false);
    if (!isBack) withoutEarlierFolders.set([...withoutEarlierFolders.get(), id]);
  });
}

export function grantsOf({ grants }: Workspace, conversationId: string | undefined): FilesGrantView[] {
  return grants.get().filter(grant => grant.sessionId === conversationId);
}
