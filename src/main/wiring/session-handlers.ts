/*
 * Answers the browser session's questions for the whole app: permissions, screen capture,
 * certificates and downloads. Each handler is set once and decides from the ask itself together
 * with the origins and state of the start.
 */
import { existsSync } from 'node:fs';
import type { PageContents, PermissionAsk } from '../../platform/contract.ts';
import { isBridgeSenderTrusted, isCorvantaOrigin } from '../../policy/origins.ts';
import { isLoopbackCertificate } from '../start/loopback-certificate.ts';
import type { Startup } from '../start/startup.ts';
import { createDownloadHandler } from '../window/downloads.ts';

const GRANTED_PERMISSIONS: ReadonlySet<string> = new Set([
  'media',
  'notifications',
  'clipboard-sanitized-write',
  'clipboard-read',
  'fullscreen',
  'display-capture',
  'openExternal',
]);

/** What the app's own pages may have of the browser: the microphone, notices, the clipboard, their own picture. */
export function handleSession({ platform, origins, useLoopback, state }: Startup): void {
  const { app, session, windows } = platform;

  const isGranted = (_page: PageContents | null, ask: PermissionAsk) => {
    // `||` also passes over empty text, so an ask that fills only `requestingOrigin` is still
    // judged by a real address.
    const asker = ask.securityOrigin || ask.requestingUrl || ask.requestingOrigin;
    // All three must hold. For `media`, `['audio']` passes, while `['audio', 'video']` fails on
    // its second kind.
    return (
      isBridgeSenderTrusted(asker, origins) &&
      GRANTED_PERMISSIONS.has(ask.permission) &&
      (ask.permission !== 'media' || ask.mediaTypes.every(kind => kind === 'audio'))
    );
  };
  // One function serves both, so a check cannot promise what a request then refuses.
  session.setPermissionHandlers({ request: isGranted, check: isGranted });
  session.setDisplayMediaHandler(({ videoRequested, frame }) => videoRequested && frame !== null);

  session.setCertificateHandler(({ url, certificatePem }) => {
    const { hostname } = new URL(url);
    const isLocal = hostname === 'localhost' || hostname === '127.0.0.1';
    // The certificate is compared only once the setting and the host allow it; the port plays no
    // part.
    return useLoopback && isLocal && isLoopbackCertificate(app.path('userData'), certificatePem);
  });

  session.onDownload(
    createDownloadHandler({
      downloadsDir: () => app.path('downloads'),
      exists: existsSync,
      isOwnWindow(source) {
        const window = windows.windowOf(source);
        // A source that belongs to no window, or to one outside the app's list, is not its own.
        return window !== null && state.appWindows().includes(window);
      },
      isOwnedOrigin: url => isCorvantaOrigin(url, origins),
    }),
  );
}
