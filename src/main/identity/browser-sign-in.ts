import { ordinaryTimers } from '../../foundation/async/timers.ts';
import { isRetryableStatus } from '../../foundation/http/http-error.ts';
import { isSecureApiBase } from '../../foundation/http/secure-origin.ts';
import type { BrowserSignInResult } from '../window/browser-sign-in-handoff.ts';
import { listenForCallback } from './callback-listener.ts';
import {
  authorizationCodeGrantForm,
  buildConnectAuthorizePath,
  FORM_HEADERS,
  newCodeVerifier,
  newState,
} from './oauth-requests.ts';
import { NOT_SECURE, UNREACHABLE } from './token-minting.ts';

export interface BrowserSignInRequests {
  /** The origin of the authorization server. */
  signInOrigin: string;
  /** Rejects when no browser could be opened. */
  openExternal(url: string): Promise<void>;
  /**
   * A POST through the page's session, which keeps the cookies of the answer. Gives the status; rejects when there
   * was no answer, and for a redirect.
   */
  redeem(url: string, form: string, headers: Record<string, string>, signal: AbortSignal): Promise<number>;
  /** Whether the page's session holds a sign-in now. */
  hasSession(): Promise<boolean>;
  timeoutMs?: number;
}

const CLIENT_ID = 'corva-desktop-signin';
/** Asks the service to set its session cookie in the answer. */
const SESSION_HEADER = { 'X-Corvanta-Desktop-Session': '1' } as const;
const SIGN_IN_MS = 10 * 60 * 1000;

const failed = (reason: string): BrowserSignInResult => ({ ok: false, reason });
const TIMED_OUT = failed('Sign-in in your browser did not finish in time. Try again.');
const REFUSED = failed('Sign-in in your browser did not complete. Try again.');
const NO_BROWSER = failed('The desktop app could not open your browser to sign in.');
const REPLACED: BrowserSignInResult = {
  ok: false,
  reason: 'A newer sign-in replaced this one.',
  cancelled: true,
};

/** Runs a challenge in the person's own browser, and brings the sign-in back into the app's session. Never throws. */
export async function signInThroughBrowser(
  challenge: URL,
  requests: BrowserSignInRequests,
  signal: AbortSignal,
): Promise<BrowserSignInResult> {
  const { signInOrigin, openExternal, timeoutMs = SIGN_IN_MS } = requests;
  if (!isSecureApiBase(signInOrigin)) return failed(NOT_SECURE);
  const verifier = newCodeVerifier();
  const state = newState();
  const attempt = endOfAttempt(signal, timeoutMs);
  let listener: Awaited<ReturnType<typeof listenForCallback>> | null = null;
  try {
    listener = await listenForCallback(state);
    if (signal.aborted) return REPLACED;
    const { redirectUri, callback } = listener;
    const returnUrl = buildConnectAuthorizePath({
      clientId: CLIENT_ID,
      redirectUri,
      scope: 'openid',
      verifier,
      state,
    });
    const first = await Promise.race([
      attempt.ended,
      failureToOpen(openExternal, withReturnUrl(challenge, returnUrl)),
      callback,
    ]);
    if ('ok' in first) return first;
    if ('error' in first) return REFUSED;
    const form = authorizationCodeGrantForm({
      code: first.code,
      verifier,
      redirectUri,
      clientId: CLIENT_ID,
    });
    return await Promise.race([attempt.ended, redeemed(form, requests, attempt.signal)]);
  } catch {
    return failed(UNREACHABLE);
  } finally {
    attempt.stop();
    listener?.close();
  }
}

async function redeemed(
  form: string,
  { signInOrigin, redeem, hasSession }: BrowserSignInRequests,
  signal: AbortSignal,
): Promise<BrowserSignInResult> {
  const headers = { ...FORM_HEADERS, ...SESSION_HEADER };
  const status = await redeem(`${signInOrigin}/connect/token`, form, headers, signal);
  if (status !== 200) return isRetryableStatus(status) ? failed(UNREACHABLE) : REFUSED;
  return (await hasSession()) ? { ok: true } : REFUSED;
}

/** Settles when the attempt runs out of time or is replaced; its signal then aborts what is still under way. */
function endOfAttempt(replaced: AbortSignal, timeoutMs: number) {
  const work = new AbortController();
  let end: (result: BrowserSignInResult) => void = () => {};
  const ended = new Promise<BrowserSignInResult>(resolve => {
    end = resolve;
  });
  void ended.then(() => work.abort());
  const timer = ordinaryTimers.setTimeout(() => end(TIMED_OUT), timeoutMs);
  const onReplaced = () => end(REPLACED);
  replaced.addEventListener('abort', onReplaced, { once: true });
  return {
    ended,
    signal: work.signal,
    stop(): void {
      ordinaryTimers.clearTimeout(timer);
      replaced.removeEventListener('abort', onReplaced);
      work.abort();
    },
  };
}

/** Settles only when the browser could not be opened: a browser that did open says nothing more. */
function failureToOpen(
  openExternal: (url: string) => Promise<void>,
  url: string,
): Promise<BrowserSignInResult> {
  return new Promise(resolve => {
    Promise.resolve(url)
      .then(openExternal)
      .catch(() => resolve(NO_BROWSER));
  });
}

function withReturnUrl(challenge: URL, returnUrl: string): string {
  const url = new URL(challenge);
  url.searchParams.set('returnUrl', returnUrl);
  return url.href;
}
