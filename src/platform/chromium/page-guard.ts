/*
 * Settles with the browser what a site may use before its documents are requested, and lets the
 * app decide about certificates the browser doubts. The app's handlers are shared by the pages
 * that use one guard. Answers are remembered by origin until a permission or display handler is
 * replaced. Certificates are watched per page session: the guard fetches the certificate, asks the
 * app, then tells the page's navigation and the browser.
 */
import { connect } from 'node:tls';
import { parsedUrl } from '../../foundation/http/parsed-url.ts';
import type { PageContents, PermissionAsk, SenderFrame, WebSession } from '../contract.ts';
import type { Browser } from './browser.ts';
import type { DevtoolsSession } from './devtools-connection.ts';

const CERTIFICATE_MS = 5_000;

type PermissionHandlers = Parameters<WebSession['setPermissionHandlers']>[0];

/** What a page may ask for, by the app's name for it and the browser's. */
const PERMISSIONS: { ask: Pick<PermissionAsk, 'permission' | 'mediaTypes'>; names: string[] }[] = [
  { ask: { permission: 'media', mediaTypes: ['audio'] }, names: ['microphone'] },
  { ask: { permission: 'media', mediaTypes: ['video'] }, names: ['camera'] },
  { ask: { permission: 'notifications', mediaTypes: [] }, names: ['notifications'] },
  { ask: { permission: 'clipboard-read', mediaTypes: [] }, names: ['clipboard-read'] },
  { ask: { permission: 'clipboard-sanitized-write', mediaTypes: [] }, names: ['clipboard-write'] },
  { ask: { permission: 'display-capture', mediaTypes: [] }, names: ['display-capture'] },
  { ask: { permission: 'geolocation', mediaTypes: [] }, names: ['geolocation'] },
  { ask: { permission: 'midi', mediaTypes: [] }, names: ['midi'] },
  { ask: { permission: 'idle-detection', mediaTypes: [] }, names: ['idle-detection'] },
  { ask: { permission: 'storage-access', mediaTypes: [] }, names: ['storage-access'] },
  { ask: { permission: 'window-management', mediaTypes: [] }, names: ['window-management'] },
  { ask: { permission: 'fileSystem', mediaTypes: [] }, names: ['local-fonts'] },
];

export type PageGuard = ReturnType<typeof createPageGuard>;

/** What pages may have of the browser, and which doubtful certificates count. */
export function createPageGuard(browser: () => Browser, log: (line: string) => void) {
  let permissions: PermissionHandlers | null = null;
  let displayMedia: Parameters<WebSession['setDisplayMediaHandler']>[0] = () => false;
  let acceptCertificate: Parameters<WebSession['setCertificateHandler']>[0] | null = null;
  // Holds promises, not flags, so a second document of the same origin waits for the round already
  // under way.
  const settled = new Map<string, Promise<unknown>>();

  /**
   * The browser asks the person, never the app. So each site's answers are given before its first document
   * runs: whatever the app does not grant is denied.
   */
  function settle(contents: PageContents, url: string): Promise<unknown> {
    // Other schemes have nothing to settle and resolve at once.
    const origin = /^https?:/.test(url) && parsedUrl(url)?.origin;
    if (!origin) return Promise.resolve();
    let done = settled.get(origin);
    if (!done) {
      // The first document's contents and address answer for the whole origin; later paths there
      // do not ask again.
      done = Promise.all(PERMISSIONS.flatMap(({ ask, names }) => names.map(name => set(name, origin, ask))));
      settled.set(origin, done);
    }
    return done;

    async function set(
      name: string,
      origin: string,
      asked: Pick<PermissionAsk, 'permission' | 'mediaTypes'>,
    ) {
      const ask = { ...asked, requestingUrl: url, securityOrigin: origin, requestingOrigin: origin };
      // Without handlers everything is denied. Screen capture needs a second yes, from the display
      // handler.
      const granted =
        permissions?.request(contents, ask) &&
        (name !== 'display-capture' || displayMedia({ videoRequested: true, frame: frameAt(url) }));
      // Caught for each name, so that one the browser rejects does not fail the whole round, which
      // held requests wait for.
      try {
        await browser().connection.send('Browser.setPermission', {
          permission: { name },
          setting: granted ? 'granted' : 'denied',
          origin,
        });
      } catch (error) {
        log(`the browser did not take the answer for "${name}": ${error}`);
      }
    }
  }

  return {
    onDocument: settle,
    async watchCertificates(session: DevtoolsSession, refuse: (url: string, error: string) => void) {
      // The handler is read once here: one set later does not reach this session.
      if (!acceptCertificate) return;
      const accept = acceptCertificate;
      session.on('Security.certificateError', async ({ eventId, errorType, requestURL: url }) => {
        const certificatePem = await presentedCertificate(url);
        const accepted = certificatePem !== null && accept({ url, certificatePem });
        // Comes before the browser is answered, so that navigation can report this error's name
        // instead of the abort that follows.
        if (!accepted) refuse(url, errorType);
        const action = accepted ? 'continue' : 'cancel';
        await session.send('Security.handleCertificateError', { eventId, action }).catch(() => {});
      });
      await session.send('Security.enable');
      await session.send('Security.setOverrideCertificateErrors', { override: true });
    },
    setPermissionHandlers(to: PermissionHandlers) {
      permissions = to;
      // Each site is asked anew at its next document; until then the browser keeps the earlier
      // answers.
      settled.clear();
    },
    setDisplayMediaHandler(to: typeof displayMedia) {
      displayMedia = to;
      settled.clear();
    },
    setCertificateHandler(to: NonNullable<typeof acceptCertificate>) {
      acceptCertificate = to;
    },
  };
}

/**
 * Permissions are settled before the document runs, so its address is all there is to describe the
 * frame.
 */
function frameAt(url: string): SenderFrame {
  return { url, detached: false, isDestroyed: () => false };
}

/** The browser tells that a certificate is doubtful, but not which one it is: the server is asked for it again. */
function presentedCertificate(url: string): Promise<string | null> {
  const { hostname, port } = new URL(url);
  return new Promise(resolve => {
    // An address with its scheme's default port has an empty `port`, which becomes 0 and then 443;
    // "8443" stays 8443.
    const socket = connect({
      host: hostname,
      port: Number(port) || 443,
      servername: hostname,
      rejectUnauthorized: false,
      timeout: CERTIFICATE_MS,
    });
    // A timeout only notifies and leaves the socket open, so it is destroyed here. The first
    // outcome counts; null means refusal.
    const end = (pem: string | null) => {
      socket.destroy();
      resolve(pem);
    };
    socket.once('secureConnect', () => end(socket.getPeerX509Certificate()?.toString() ?? null));
    socket.once('error', () => end(null));
    socket.once('timeout', () => end(null));
  });
}
