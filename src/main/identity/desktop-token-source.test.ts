/*
 * Runs the token source against local services, with a page session signed in as one person, a
 * temporary folder and a test keychain. Calling start again stands for the next run of the app:
 * the token in memory is gone, while the refresh token file and the page's cookies remain. Tests
 * set up a fault for a route before they ask for a token. The number of requests that arrived at
 * each route then tells a silent sign-in, which goes through authorize, from a renewal, which
 * needs only the token route.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from '../../../local-services/create-local-services.ts';
import { ROUTES } from '../../../local-services/routes.ts';
import { sendWithBearer } from '../../foundation/http/bearer-requests.ts';
import type { DesktopToken } from './access-token.ts';
import { createDesktopTokenSource } from './desktop-token-source.ts';
import { createRefreshTokenStore } from './refresh-token-store.ts';
import { createSessionRequest } from './session-request.ts';
import { createPageSession } from './testing/page-session.ts';
import { createTestKeychain } from './testing/test-keychain.ts';
import { NOT_SECURE, SIGNED_OUT, UNREACHABLE } from './token-minting.ts';

let services: LocalServices;
let page: Awaited<ReturnType<typeof createPageSession>>;
let folder: string;
let keychain: Awaited<ReturnType<typeof createTestKeychain>>;

beforeEach(async () => {
  services = await createLocalServices();
  page = await createPageSession(services, 'mara');
  folder = mkdtempSync(join(tmpdir(), 'larkpin-tokens-'));
  keychain = await createTestKeychain();
});
afterEach(async () => {
  await services.close();
  rmSync(folder, { recursive: true });
});

/** As after a start of the app: only the file and the page's cookies last. */
function start(signInOrigin = services.urls.auth) {
  // Nothing here makes the auth folder, so the store has to create it when it first writes.
  const refreshTokens = createRefreshTokenStore({ file: join(folder, 'auth', 'token'), ...keychain });
  const authorize = createSessionRequest(page.session);
  const { authCookies } = page;
  const source = createDesktopTokenSource({ signInOrigin, authorize, fetch, refreshTokens, authCookies });
  return { source, refreshTokens };
}

const arrived = (route: keyof typeof ROUTES) => services.faults.arrived(ROUTES[route]).length;
const asToken = (answer: unknown) => answer as DesktopToken;

test('callers share one silent sign-in, its token is kept, and the next run renews it', async () => {
  const { source } = start();
  // Both calls fall in the same epoch, which is the key of the single flight, so they share one
  // mint. The third call below is answered from the kept token.
  const [first, second] = await Promise.all([source(), source()]);
  expect(first).toMatchObject({ userId: '1101', customerId: '31' });
  expect([second, await source()]).toEqual([first, first]);
  expect([arrived('authorize'), arrived('token')]).toEqual([1, 1]);

  // The new source has nothing in memory but finds the refresh token on the disk, so the token
  // route is asked again and authorize is not.
  expect(await start().source()).toMatchObject({ userId: '1101' });
  expect([arrived('authorize'), arrived('token')]).toEqual([1, 2]);
});

test('nothing is asked for at an address that others could listen to', async () => {
  expect(await start('http://auth.corvanta.example').source()).toEqual({ error: NOT_SECURE });
});

test('without a sign-in of the page there is no token, and with a service that fails it is said so', async () => {
  services.faults.next(ROUTES.authorize, { status: 503 });
  expect(await start().source()).toEqual({ error: UNREACHABLE });
  services.faults.next(ROUTES.authorize, { status: 200 });
  expect(await start().source()).toEqual({ error: SIGNED_OUT });
  // This redirect does carry a code, but its state is not the one that was sent, so the code must
  // not be exchanged.
  services.faults.next(ROUTES.authorize, {
    redirectTo: 'com.corvanta.larkpin:/oauth?code=c&state=of-another',
  });
  expect(await start().source()).toEqual({ error: SIGNED_OUT });
  page.cookies.clear();
  expect(await start().source()).toEqual({ error: SIGNED_OUT });
  // None of the four attempts got as far as exchanging a code.
  expect(arrived('token')).toBe(0);
});

describe('with a stored refresh token', () => {
  let stored: string;
  // This sign-in already counts as one request to authorize and one to the token route, which the
  // totals below include.
  beforeEach(async () => {
    const { source, refreshTokens } = start();
    await source();
    stored = refreshTokens.read()!;
  });

  // Only an answer of spent, or a missing cookie, may cost the stored token. Any other failed
  // renewal is returned as it is, before the store is touched, even when the person is told that
  // they are signed out.
  test.each([
    ['that is over its limit', { status: 429 }, UNREACHABLE],
    ['that drops the line', 'drop', UNREACHABLE],
    ['that refuses for another reason', { status: 400 }, SIGNED_OUT],
  ] as const)('a service %s leaves it stored', async (_, fault, error) => {
    services.faults.next(ROUTES.token, fault);
    const { source, refreshTokens } = start();
    expect(await source()).toEqual({ error });
    expect(refreshTokens.read()).toBe(stored);
  });

  test('a spent one is replaced by a silent sign-in', async () => {
    const { source, refreshTokens } = start();
    refreshTokens.write('spent');
    expect(await source()).toMatchObject({ userId: '1101' });
    // Authorize was asked once in the setup and once for the replacement. A spent token is not
    // revoked, since the service has already refused it.
    expect([arrived('authorize'), arrived('revocation')]).toEqual([2, 0]);
    // A second store over the same file reads the same token, so the replacement did reach the
    // disk.
    expect(start().refreshTokens.read()).toBe(refreshTokens.read());
  });

  test('a page that signed out ends it, here and at the service', async () => {
    page.cookies.delete('connect_session');
    expect(await start().source()).toEqual({ error: SIGNED_OUT });
    expect(start().refreshTokens.read()).toBeNull();
    // The source does not wait for a revocation, so the request may arrive after the answer.
    await expect.poll(() => arrived('revocation')).toBe(1);
  });

  test('without the device cookie that renews it none is kept', async () => {
    page.cookies.delete('device_id');
    expect(await start().source()).toMatchObject({ userId: '1101' });
    expect(start().refreshTokens.read()).toBeNull();
    // Two are revoked: the stored one, which cannot be renewed without the cookie, and the one
    // that the silent sign-in brought in its place. The access token is still handed out.
    await expect.poll(() => arrived('revocation')).toBe(2);
  });
});

test('a token that arrives after a sign-out is nobody’s', async () => {
  const { source, refreshTokens } = start();
  services.faults.next(ROUTES.token, 'hold');
  const answer = source();
  await expect.poll(() => arrived('token')).toBe(1);
  // Nothing is stored yet, so the sign-out itself has nothing to revoke. It raises the epoch, and
  // the mint sees that when its answer comes, revokes the new refresh token and does not store it.
  source.signOut();
  // The service may still be at work on the answer that it will hold.
  const releasing = setInterval(services.faults.release, 5);
  expect(await answer).toEqual({ error: SIGNED_OUT });
  clearInterval(releasing);
  expect(refreshTokens.read()).toBeNull();
  await expect.poll(() => arrived('revocation')).toBe(1);
});

test.each([
  ['the same person, confirmed again', [null, 'mara', null, 'mara'], true],
  ['nobody', ['mara', null], true],
  ['another person at once', ['mara', 'tomas'], false],
  ['another person, while whose sign-in was confirmed it had nobody', ['mara', null, 'tomas'], false],
])('the app stays signed in for a window that has %s: %j, %s', async (_, people, staysSignedIn) => {
  const { source, refreshTokens } = start();
  await source();
  // The slice shifts the list by one, so people[index] is the person before and person the one
  // after. For mara, null, tomas the calls are mara to null, which only forgets the access token,
  // and null to tomas, which signs out because mara was remembered through the gap.
  for (const [index, person] of people.slice(1).entries()) source.principalChanged(people[index]!, person);
  expect(refreshTokens.read() !== null).toBe(staysSignedIn);
});

test('the app stays signed in for a new person when a second window follows to them', async () => {
  const { source, refreshTokens } = start();
  source.principalChanged('mara', 'tomas');
  await source();
  // The tokens are already for tomas, so a window that leaves mara late must not be taken for a
  // change of person. Both steps only forget the access token.
  source.principalChanged('mara', null);
  source.principalChanged(null, 'tomas');
  expect(refreshTokens.read()).not.toBeNull();
});

describe('a request that the API no longer takes', () => {
  // The request goes through the fetch of the source, so the retry happens out of sight of the
  // caller.
  const ask = (source: ReturnType<typeof start>['source'], accessToken: string) =>
    sendWithBearer(source.fetch, 'POST', `${services.urls.api}/v1/devices/challenges`, accessToken);

  test('is sent once more with a new token, and never a third time', async () => {
    const { source } = start();
    const { accessToken } = asToken(await source());
    services.faults.next(ROUTES.challenge, { status: 401 });
    expect((await ask(source, accessToken)).status).toBe(200);
    const [first, second] = services.faults
      .arrived(ROUTES.challenge)
      .map(({ headers }) => headers.authorization);
    // The second bearer is the token that the source now keeps, so the renewal served later
    // callers as well.
    expect([first, second]).toEqual([
      `Bearer ${accessToken}`,
      `Bearer ${asToken(await source()).accessToken}`,
    ]);
    expect(first).not.toBe(second);

    // The old token is still among the recent ones that the source recognises, so it earns a
    // retry. Three refusals are ready but only two are used: two requests from before and two now
    // make four.
    services.faults.next(ROUTES.challenge, { status: 401 }, 3);
    expect((await ask(source, accessToken)).status).toBe(401);
    expect(arrived('challenge')).toBe(4);
  });

  test('is never sent as another person, nor for a token that is not the app’s own', async () => {
    const { source } = start();
    const { accessToken } = asToken(await source());
    // The source is not told of this change. It finds out only when the token that it mints for
    // the retry belongs to someone else.
    await page.signIn('tomas');
    services.faults.next(ROUTES.challenge, { status: 401 });
    expect((await ask(source, accessToken)).status).toBe(401);
    // The token minted for the retry was not sent, but it is kept and answers the next caller.
    expect(asToken(await source()).userId).toBe('1102');

    services.faults.next(ROUTES.challenge, { status: 401 });
    // The page's token was not issued by this source, so the refusal is passed on without a retry.
    // Two calls made two requests.
    expect((await ask(source, await page.token())).status).toBe(401);
    expect(arrived('challenge')).toBe(2);
  });
});
