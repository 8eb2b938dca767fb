/*
 * Connects a page's questions about trust in a folder to the host that answers them. The host
 * takes the person from the files host, the folder from the window's grant, and earlier choices
 * from the device settings, and it looks into the folder with a scan that also knows the home
 * folder. The host is returned as well, so that other parts of the app can ask it directly.
 */
import { readSkillHints } from '../../settings/definitions/definition-headers.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { scanFolder } from '../folder-trust/folder-scan.ts';
import { handleFolderTrustRequests } from '../folder-trust/folder-trust-handlers.ts';
import { createFolderTrustHost, type FolderTrustHost } from '../folder-trust/folder-trust-host.ts';
import type { AllowedOwnFolders } from '../folders/own-folders.ts';
import { windowGrant } from '../folders/window-grant.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { FolderHub } from './wire-folders.ts';

export interface FolderTrustWiringDeps {
  /** The home folder of the account that the app runs under. */
  home: string;
  senders: Pick<PageSenders, 'handleOwned'>;
  folders: {
    files: Pick<FolderHub['files'], 'principalOf' | 'sessionGrants'>;
    windows: Pick<FolderHub['windows'], 'trackFilesOwner'>;
  };
  settings: DeviceSettings;
  allowedOwnFolders: AllowedOwnFolders;
}

/** Lets the page ask about the trust in a folder, and record the person's choice. */
export function wireFolderTrust({
  home,
  senders,
  folders: { files, windows },
  settings,
  allowedOwnFolders,
}: FolderTrustWiringDeps): FolderTrustHost {
  const host = createFolderTrustHost({
    principalOf: files.principalOf,
    // The root comes from a grant that the window holds, not straight from the page; without a
    // matching grant it is null.
    rootOf: (owner, request) => windowGrant(files, owner, request)?.root ?? null,
    ownFolders: allowedOwnFolders,
    records: settings,
    scan: root => scanFolder(root, home),
    skillHints: readSkillHints,
  });
  handleFolderTrustRequests({ senders, windows, host });
  return host;
}
