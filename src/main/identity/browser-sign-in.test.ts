/*
 * Runs the browser sign-in from end to end against local services: the app opens a challenge, a
 * test browser signs in at the provider, and the callback returns a code that is redeemed through
 * the page's session. `finishInBrowser` goes all the way, while `stayAtProvider` stops short and
 * hands the callback's address to the test through `callback`. That lets a test alter the address,
 * or visit it wrongly, before the real visit.
 */
import { get } from 'node:http';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from '../../../local-services/create-local-services.ts';
import { ROUTES } from '../../../local-services/routes.ts';
import { createTestBrowser } from '../../../local-services/testing/test-computer.ts';
import { signInThroughBrowser } from './browser-sign-in.ts';
import { parseExternalChallenge } from './external-challenge.ts';
import { createSessionRequest } from './session-request.ts';
import { createPageSession } from './testing/page-session.ts';
import { NOT_SECURE, UNREACHABLE } from './token-minting.ts';

let services: LocalServices;
let app: Awaited<ReturnType<typeof createPageSession>>;
/** Where the browser is sent back to, once the person has signed in there. */
let callback: Promise<URL>;
/**
 * The resolver of `callback`, kept outside the promise so that `stayAtProvider` can settle it.
 */
let reachedCallback: (url: URL) => void;
/** The page that the person sees at the end. */
let lastPage: Response | undefined;

beforeEach(async () => {
  services = await createLocalServices();
  app = await createPageSession(services);
  callback = new Promise(resolve => void (reachedCallback = resolve));
});
afterEach(() => services.close());

/** The person signs in at the provider, in their own browser. */
async function signInAtProvider(url: string): Promise<URL> {
  const browser = createTestBrowser(services);
  const returnUrl = new URL(url).searchParams.get('returnUrl') ?? '';
  let answer = await browser.post(url, { person: 'mara', returnUrl });
  // Redirects are followed by hand, so that the last one, to the app's own listener, is returned
  // and not visited.
  answer = await browser.request(answer.headers.get('location')!);
  return new URL(answer.headers.get('location')!);
}

async function finishInBrowser(url: string): Promise<void> {
  lastPage = await fetch(await signInAtProvider(url));
}

function signIn(
  openExternal: (url: string) => Promise<void>,
  { timeoutMs = 5000, signal = new AbortController().signal } = {},
) {
  // The `returnUrl` given here has to be replaced by the app's own authorize path; if it were
  // kept, the browser would not come back to the listener.
  const challenge = new URL('/connect/external/northwind?returnUrl=%2Felsewhere', services.urls.auth);
  const request = createSessionRequest(app.session);
  const requests = {
    signInOrigin: services.urls.auth,
    openExternal,
    async redeem(url: string, body: string, headers: Record<string, string>, until: AbortSignal) {
      const answer = await request(url, { method: 'POST', body, headers, signal: until });
      // Turns the request's result into what `redeem` promises: a status, or a rejection for a
      // redirect, an error, a timeout or an abort.
      if ('status' in answer) return answer.status;
      throw new Error('no answer');
    },
    hasSession: async () => app.cookies.has('connect_session'),
    timeoutMs,
  };
  return signInThroughBrowser(challenge, requests, signal);
}

const stayAtProvider = async (url: string) => reachedCallback(await signInAtProvider(url));

test('a sign-in in the person’s own browser becomes the app’s, and its listener ends', async () => {
  expect(await signIn(finishInBrowser)).toEqual({ ok: true });
  expect(await lastPage!.text()).toContain('Return to Dovra to complete the sign-in.');
  // The listener is closed when the attempt ends, so the same address no longer accepts a
  // connection.
  await expect(fetch(lastPage!.url)).rejects.toThrow();
});

test('only the browser that was sent away can bring the code back', async () => {
  // Not awaited yet: the attempt cannot succeed before the callback is visited further down.
  const result = signIn(stayAtProvider);
  const url = await callback;
  const status = (changed: URL, options = {}) => fetch(changed, options).then(answer => answer.status);
  const withState = new URL(url);
  withState.searchParams.set('state', 'guessed');
  // The wrong visits from here on must be refused without ending the attempt, or the proper one at
  // the end could not succeed.
  expect(await status(withState)).toBe(404);
  expect(await status(new URL(`/other${url.search}`, url))).toBe(404);
  expect(await status(url, { method: 'POST' })).toBe(400);
  const otherName = await new Promise<number | undefined>(resolve => {
    // Node's `get` connects to the listener while naming another host in the header. `resume`
    // drains the unread body so that the connection can finish.
    get(url, { headers: { Host: `localhost:${url.port}` } }, answer => resolve(answer.resume().statusCode));
  });
  expect(otherName).toBe(400);
  expect(await status(url)).toBe(200);
  expect(await result).toEqual({ ok: true });
});

test('a provider that refuses ends the attempt', async () => {
  const result = signIn(stayAtProvider);
  const url = await callback;
  // The state stays valid, so this counts as the provider's real answer: it ends the attempt,
  // unlike a guessed state.
  url.searchParams.delete('code');
  url.searchParams.set('error', 'access_denied');
  expect((await fetch(url)).status).toBe(400);
  expect(await result).toEqual({ ok: false, reason: expect.stringContaining('did not complete') });
});

// A 503 may pass, and a redirect makes `redeem` reject, so both read as unreachable. A 400 is
// final, and a 200 without a session cookie fails the `hasSession` check, so both read as not
// completed.
test.each([
  ['a service that is down', { status: 503 }, UNREACHABLE],
  ['a redirect', { redirectTo: 'https://elsewhere.example/' }, UNREACHABLE],
  ['a refusal', { status: 400 }, /did not complete/],
  ['an answer that signs nobody in', { status: 200 }, /did not complete/],
])('%s at the end is no sign-in', async (_, fault, reason) => {
  services.faults.next(ROUTES.token, fault);
  expect(await signIn(finishInBrowser)).toEqual({ ok: false, reason: expect.stringMatching(reason) });
});

test('an attempt ends when its time is up, when a newer one takes its place, and without a browser', async () => {
  const failed = (reason: RegExp) => ({ ok: false, reason: expect.stringMatching(reason) });
  // The browser opens but nobody returns. Opening it settles nothing, so only the timer can end
  // the attempt.
  expect(await signIn(async () => {}, { timeoutMs: 20 })).toEqual(failed(/in time/));
  const newer = new AbortController();
  // The controller itself serves as the options: its `signal` is picked up, and the time limit
  // keeps its default.
  const replaced = await signIn(async () => newer.abort(), newer);
  expect(replaced).toEqual({ ...failed(/newer/), cancelled: true });
  expect(await signIn(() => Promise.reject(new Error('none')))).toEqual(failed(/could not open/));
  // The token request is held open, which shows that the time limit covers redeeming the code too.
  services.faults.next(ROUTES.token, 'hold');
  expect(await signIn(finishInBrowser, { timeoutMs: 300 })).toEqual(failed(/in time/));
});

test('nobody is sent to an address that others could listen to', async () => {
  services.urls.auth = 'http://auth.corvanta.example';
  // If the browser were opened after all, the throw would come back as the reason for a browser
  // that could not open, and the comparison would fail.
  expect(await signIn(() => expect.unreachable())).toEqual({ ok: false, reason: NOT_SECURE });
});

test('only the sign-in service’s own outside steps leave the window', () => {
  const origin = 'https://auth.corvanta.example';
  const isChallenge = (path: string) => parseExternalChallenge(origin + path, origin) !== null;
  const good = ['google/', 'Google?returnUrl=x', 'registration/r-17', 'registration'];
  // `%2D` is an encoded hyphen, so `Teams%2DSSO` has to be refused just like `office-sso`.
  // `Registration` with a capital does not get the second path segment that `registration` may
  // have, and `x%zz` cannot be decoded.
  const bad = ['', '/', 'office-sso', 'Teams%2DSSO', 'Registration/r-17', 'registration//', 'a/b/c', 'x%zz'];
  // The filters keep the paths that were judged wrongly, so a failure names them.
  expect(good.filter(path => !isChallenge(`/connect/external/${path}`))).toEqual([]);
  expect(bad.filter(path => isChallenge(`/connect/external/${path}`))).toEqual([]);
  // Another port makes another origin, even on the same host.
  expect(parseExternalChallenge(`${origin}:8443/connect/external/google`, origin)).toBeNull();
});
