/*
 * Gives the page its folder trust calls, each of which checks its arguments, sends the rebuilt
 * values on its own channel and coerces the answer. Arguments that fail the check resolve to the
 * unavailable state without a request, so a caller handles bad input and a failed request alike.
 */
import { isBridgeFolderRoot } from '../files/contract.ts';
import { type PageTransport, requestOrNothing } from '../transport.ts';
import { coerceFolderTrustAnswer } from './answers.ts';
import {
  FOLDER_TRUST_CHANNELS,
  FOLDER_TRUST_UNAVAILABLE,
  type FolderTrustState,
  rebuildFolderTrustChange,
  rebuildFolderTrustRequest,
  rebuildFolderTrustRootChange,
  shownTrustDigests,
} from './contract.ts';

/** `folderTrust` of the page's object. Each `shown` lists the digests the page showed, in the kinds' order. */
export function createFolderTrustGroup(transport: PageTransport) {
  async function ask(channel: string, ...values: unknown[]): Promise<FolderTrustState> {
    // A failed request comes back as nothing, which the coercion turns into the unavailable state.
    return coerceFolderTrustAnswer(await requestOrNothing(transport, channel, ...values));
  }

  return {
    async get(sessionId: unknown, grantId: unknown) {
      const request = rebuildFolderTrustRequest(sessionId, grantId);
      if (!request) return FOLDER_TRUST_UNAVAILABLE;
      return ask(FOLDER_TRUST_CHANNELS.get, request.sessionId, request.grantId);
    },

    async getRoot(root: unknown) {
      return isBridgeFolderRoot(root) ? ask(FOLDER_TRUST_CHANNELS.getRoot, root) : FOLDER_TRUST_UNAVAILABLE;
    },

    async set(sessionId: unknown, grantId: unknown, trusted: unknown, ...shown: unknown[]) {
      const change = rebuildFolderTrustChange(sessionId, grantId, trusted, ...shown);
      if (!change) return FOLDER_TRUST_UNAVAILABLE;
      // Taken from the rebuilt change, not from `shown`, so only digests that passed the check
      // travel, each in its kind's position.
      const digests = shownTrustDigests(change);
      return ask(FOLDER_TRUST_CHANNELS.set, change.sessionId, change.grantId, change.trusted, ...digests);
    },

    async setRoot(root: unknown, trusted: unknown, ...shown: unknown[]) {
      const change = rebuildFolderTrustRootChange(root, trusted, ...shown);
      if (!change) return FOLDER_TRUST_UNAVAILABLE;
      return ask(FOLDER_TRUST_CHANNELS.setRoot, change.root, change.trusted, ...shownTrustDigests(change));
    },

    async dismiss(sessionId: unknown, grantId: unknown, ...shown: unknown[]) {
      // A dismissal carries no choice. The false only satisfies the shared check and is not sent
      // below.
      const change = rebuildFolderTrustChange(sessionId, grantId, false, ...shown);
      if (!change) return FOLDER_TRUST_UNAVAILABLE;
      const digests = shownTrustDigests(change);
      return ask(FOLDER_TRUST_CHANNELS.dismiss, change.sessionId, change.grantId, ...digests);
    },
  };
}
