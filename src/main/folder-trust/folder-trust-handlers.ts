/*
 * Connects the page's folder-trust channels to the host. `handle` rebuilds the raw values of each
 * message into a typed request, and only then tracks the sending window and calls the host with
 * its owner number. Values that cannot be rebuilt are answered as unavailable and do not reach the
 * host.
 */
import { isBridgeFolderRoot } from '../../bridge/files/contract.ts';
import {
  FOLDER_TRUST_CHANNELS,
  FOLDER_TRUST_UNAVAILABLE,
  rebuildFolderTrustChange,
  rebuildFolderTrustRequest,
  rebuildFolderTrustRootChange,
} from '../../bridge/folder-trust/contract.ts';
import type { FilesWindows } from '../folders/folder-flows-contract.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { FolderTrustHost } from './folder-trust-host.ts';

export interface FolderTrustHandlersDeps {
  senders: Pick<PageSenders, 'handleOwned'>;
  windows: Pick<FilesWindows, 'trackFilesOwner'>;
  host: FolderTrustHost;
}

/** Answers the page's questions about the trust in a folder, and takes the person's choice. */
export function handleFolderTrustRequests({ senders, windows, host }: FolderTrustHandlersDeps): void {
  function handle<Request>(
    channel: string,
    rebuild: (...values: unknown[]) => Request | null,
    act: (owner: number, request: Request) => unknown,
  ) {
    senders.handleOwned(channel, FOLDER_TRUST_UNAVAILABLE, ({ sender }, ...values) => {
      const request = rebuild(...values);
      return request === null ? FOLDER_TRUST_UNAVAILABLE : act(windows.trackFilesOwner(sender), request);
    });
  }

  // The host's methods can be passed bare because they are closures that do not use `this`.
  handle(FOLDER_TRUST_CHANNELS.get, rebuildFolderTrustRequest, host.get);
  handle(FOLDER_TRUST_CHANNELS.set, rebuildFolderTrustChange, host.set);
  // The page sends no choice here, so false is put in its place to reuse the same check;
  // `host.dismiss` drops it again.
  handle(
    FOLDER_TRUST_CHANNELS.dismiss,
    (sessionId, grantId, ...shown) => rebuildFolderTrustChange(sessionId, grantId, false, ...shown),
    host.dismiss,
  );
  handle(FOLDER_TRUST_CHANNELS.getRoot, root => (isBridgeFolderRoot(root) ? root : null), host.getRoot);
  handle(FOLDER_TRUST_CHANNELS.setRoot, rebuildFolderTrustRootChange, host.setRoot);
}
