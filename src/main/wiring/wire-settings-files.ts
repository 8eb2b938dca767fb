/*
 * Joins the requests of pages about settings files to the host that works on those files. The
 * folder services say who owns a request and which folders it may concern, and folder trust is
 * consulted before a reviewed save. One settings-pages object serves both the host and the request
 * handlers.
 */
import type { Windows } from '../../platform/contract.ts';
import type { FolderTrustHost } from '../folder-trust/folder-trust-host.ts';
import type { AllowedOwnFolders } from '../folders/own-folders.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import { handleSettingsFilesRequests, settingsFoldersOf } from '../settings-files/settings-files-handlers.ts';
import { createSettingsFilesHost } from '../settings-files/settings-files-host.ts';
import { createSettingsPages } from '../settings-files/settings-pages.ts';
import type { NativeDialogs } from '../window/native-dialogs.ts';
import type { FolderHub } from './wire-folders.ts';

export interface SettingsFilesWiringDeps {
  /** The home folder of the account that the app runs under. */
  home: string;
  senders: Pick<PageSenders, 'handleOwned'>;
  windows: Pick<Windows, 'windowOf'>;
  dialogs: Pick<NativeDialogs, 'ask'>;
  folders: {
    files: Pick<FolderHub['files'], 'principalOf' | 'sessionGrants'>;
    windows: Pick<FolderHub['windows'], 'trackFilesOwner'>;
  };
  allowedOwnFolders: AllowedOwnFolders;
  folderTrust: Pick<FolderTrustHost, 'beforeReviewedSave'>;
}

/** Lets the page edit the person's settings file and those of the folders that its window uses. */
export function wireSettingsFiles(deps: SettingsFilesWiringDeps): void {
  const { home, senders, folders, allowedOwnFolders, folderTrust } = deps;
  const { files, windows } = folders;
  const pages = createSettingsPages(deps);
  const host = createSettingsFilesHost({
    home,
    askerOf: pages.askerOf,
    async beforeReviewedSave(owner, root, kind) {
      // Without a principal there is nobody whose trust could be looked up, so folder trust is not
      // asked and the answer is null.
      const principal = files.principalOf(owner);
      return principal === null ? null : folderTrust.beforeReviewedSave(principal, root, kind);
    },
  });
  handleSettingsFilesRequests({
    senders,
    windows,
    pages,
    host,
    foldersOf(owner) {
      // Two sources are combined: the grants of the owner's sessions and the principal's own
      // allowed folders. Without a principal the second is empty, but the session grants still
      // count. Both are looked up at each request, so a later grant is included without new
      // wiring.
      const principal = files.principalOf(owner);
      const own = principal === null ? [] : allowedOwnFolders(principal);
      return settingsFoldersOf(files.sessionGrants(owner).values(), own);
    },
  });
}
