import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { PageRequest, PageRequestHandler, PageRequests, Windows } from '../../platform/contract.ts';
import {
  type DesktopOrigins,
  isBridgeSenderFrameTrusted,
  isBridgeSenderTrusted,
} from '../../policy/origins.ts';
import { logWarning } from '../log.ts';

export interface PageSendersDeps {
  requests: PageRequests;
  windows: Pick<Windows, 'contents'>;
  origins: DesktopOrigins;
}

/** Who may ask the main process, and whom it tells: only frames and pages of the app's own origins. */
export function createPageSenders({ requests, windows, origins }: PageSendersDeps) {
  const isOwnedSender = (request: PageRequest) => isBridgeSenderFrameTrusted(request.senderFrame, origins);

  /** Registers a handler that others than the app's own pages never reach; they get the neutral answer. */
  function handleOwned(channel: string, neutral: unknown, handler: PageRequestHandler): void {
    requests.handle(channel, (request, ...values) =>
      isOwnedSender(request) ? handler(request, ...values) : neutral,
    );
  }

  /** False when the page is gone or shows somebody else's document. */
  function sendToOwnedPage(owner: number, channel: string, ...values: unknown[]): boolean {
    const page = windows.contents(owner);
    if (!page || page.isDestroyed() || !isBridgeSenderTrusted(page.url(), origins)) return false;
    page.send(channel, ...values);
    return true;
  }

  /** A push that fails skips its window: the page asks again when it next loads. */
  function pushToOwnedPage(owner: number, channel: string, ...values: unknown[]): boolean {
    try {
      return sendToOwnedPage(owner, channel, ...values);
    } catch (error) {
      logWarning('a state push skipped a window: ', describeUnknownError(error));
      return false;
    }
  }

  return { isOwnedSender, handleOwned, sendToOwnedPage, pushToOwnedPage };
}

export type PageSenders = ReturnType<typeof createPageSenders>;
