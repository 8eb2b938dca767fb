/*
 * Builds the identity services around one auth host: a token source, a stored record of the
 * session, a debounced cookie flush and the sign-in through the browser. The cookie listener ties
 * them together. Every change goes to the flusher, while only those that count for the record are
 * stored and may sign the tokens out. Token requests and the redeeming of a browser sign-in share
 * one way of sending requests through the platform's session.
 */
import { join } from 'node:path';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import { recordAuthCookiePresence, reportFlushFailure } from '../identity/auth-cookie-check.ts';
import { isCookieForHost, SESSION_COOKIE } from '../identity/auth-cookies.ts';
import { authSessionRecordChange, createAuthSessionRecord } from '../identity/auth-session-record.ts';
import { signInThroughBrowser } from '../identity/browser-sign-in.ts';
import { createCookieChangeFlusher } from '../identity/cookie-flush.ts';
import { createDesktopTokenSource } from '../identity/desktop-token-source.ts';
import { parseExternalChallenge } from '../identity/external-challenge.ts';
import { createRefreshTokenStore } from '../identity/refresh-token-store.ts';
import { osSealing } from '../identity/sealed-file.ts';
import { createSessionRequest } from '../identity/session-request.ts';
import { createLog, logWarning } from '../log.ts';
import type { Startup } from '../start/startup.ts';
import { createBrowserSignIn } from '../window/browser-sign-in-handoff.ts';

const COOKIE_DEBOUNCE_MS = 2_000;

/** Who is signed in: the page's session cookies, the app's own tokens beside them, and sign-in in the browser. */
export function wireIdentity({ platform, origins }: Pick<Startup, 'platform' | 'origins'>) {
  const { app, session, crashReporter: reporter } = platform;
  const { authorityOrigin } = origins;
  const { hostname: host } = new URL(authorityOrigin);
  const log = createLog();
  const sealing = osSealing(platform.sealing, app.platform);
  const requestThroughSession = createSessionRequest(session);
  // Reads the cookies anew at each call, so the token source, the sign-in check and the launch
  // report see the present state.
  const authCookies = () => session.cookiesFor(authorityOrigin);

  const tokens = createDesktopTokenSource({
    signInOrigin: authorityOrigin,
    authorize: requestThroughSession,
    fetch: session.fetch,
    refreshTokens: createRefreshTokenStore({
      ...sealing,
      file: join(app.path('userData'), 'auth', 'desktop-refresh-token'),
    }),
    authCookies,
  });

  const record = createAuthSessionRecord({
    file: join(app.path('userData'), 'auth-session.json'),
    host,
    log,
  });
  const cookieChanged = createCookieChangeFlusher({
    flushStore: () => session.flushCookies(),
    debounceMs: COOKIE_DEBOUNCE_MS,
    isAuthHost: cookie => isCookieForHost(cookie, host),
    onFailure: reportFlushFailure({ host, reporter }),
  });
  /** The sign-in whose cookie a new one takes the place of. */
  let replaced: string | null = null;
  session.onCookieChanged((cookie, cause, removed) => {
    cookieChanged(cookie);
    // An overwritten cookie arrives as a removal followed by its successor. The old value is kept
    // here because the successor alone does not tell whether the sign-in is the same.
    if (removed && cause === 'overwrite' && cookie.name === SESSION_COOKIE) replaced = cookie.value;
    const expiry = authSessionRecordChange(host, cookie, cause, removed);
    // Undefined means that the change does not concern the record, so neither the record nor the
    // tokens are touched.
    if (expiry === undefined) return;
    record.set(expiry);
    // A service that prolongs the sign-in at each use of it would otherwise end every token as it is made.
    const isProlonged = !removed && cookie.value === replaced;
    // With 'session-1' replaced by 'session-1' the tokens stay, and with 'session-2' in its place
    // they are signed out. A removal that counts for the record also signs them out, since only a
    // cookie that was set can be a prolonged one.
    if (!isProlonged) tokens.signOut();
  });

  const browserSignIn = createBrowserSignIn({
    parseChallenge: url => parseExternalChallenge(url, authorityOrigin),
    signIn: (challenge, signal) =>
      signInThroughBrowser(
        challenge,
        {
          signInOrigin: authorityOrigin,
          openExternal: url =>
            platform.openExternal(url).catch(error => {
              logWarning('no browser opened for a sign-in: ', describeUnknownError(error));
              throw error;
            }),
          // Gives back just the HTTP status. A redirect or a failed request has no status here and
          // becomes an error, so neither can pass for an answer of the service. The signal `ended`
          // goes with the request, so it can be aborted.
          async redeem(url, body, headers, ended) {
            const answer = await requestThroughSession(url, { method: 'POST', headers, body, signal: ended });
            if ('status' in answer) return answer.status;
            throw new Error('redirectTo' in answer ? 'redirected' : answer.error);
          },
          hasSession: async () => (await authCookies()).some(({ name }) => name === SESSION_COOKIE),
        },
        signal,
      ),
  });

  return {
    sealing,
    tokens,
    browserSignIn,
    flushCookies: cookieChanged.flushNow,
    /** Looks whether the person's sign-in survived since the last run. Never fails. */
    reportAtLaunch: () =>
      recordAuthCookiePresence({ host, reporter, readCookies: authCookies, record }).catch(error =>
        logWarning('launch cookie report failed ', describeUnknownError(error)),
      ),
  };
}

export type Identity = ReturnType<typeof wireIdentity>;
