/*
 * Runs the identity wiring on a recorded platform and checks what a cookie change in the middle of
 * a token request does to the tokens. The fake session replaces the session cookie while it
 * answers the authorize request, then supplies a code and an access token. If the new cookie has
 * the old value the token call succeeds, and with another value it answers with an error.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Cookie } from '../../platform/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { resolveDesktopOrigins } from '../../policy/origins.ts';
import { wireIdentity } from './wire-identity.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'larkpin-identity-'));
});
afterEach(() => rmSync(home, { recursive: true }));

const claims = Buffer.from('{"user_id":7,"customer_id":5}').toString('base64url');

test.each([
  ['prolongs the sign-in', 'session-1', { userId: '7' }],
  ['begins another sign-in', 'session-2', { error: expect.stringMatching(/^Sign in/) }],
])('a service that %s while it gives the app a token', async (_, value, answer) => {
  const { platform, session } = createRecordedPlatform({ path: which => join(home, which) });
  const origins = resolveDesktopOrigins({ authServerUrl: 'https://auth.corvanta.example' });
  const { tokens } = wireIdentity({ platform, origins });
  const cookie: Cookie = {
    name: 'connect_session',
    value: 'session-1',
    domain: 'auth.corvanta.example',
    path: '/',
    secure: true,
    httpOnly: true,
    session: false,
    expirationDate: 2_000_000_000,
  };
  session.answerRequest = async ({ url }) => {
    // The removal has to come first: the wiring remembers the value removed by an overwrite and
    // compares the next cookie with it.
    session.changeCookie(cookie, 'overwrite', true);
    session.changeCookie({ ...cookie, value, expirationDate: 2_000_000_001 }, 'explicit', false);
    // The state is taken from the request itself, so the redirect carries the one that this
    // sign-in sent out.
    const state = new URL(url).searchParams.get('state')!;
    return { status: 302, location: `com.corvanta.larkpin:/oauth?code=c&state=${state}` };
  };
  session.answerFetch = async () => Response.json({ access_token: `head.${claims}.signature` });
  expect(await tokens()).toMatchObject(answer);
});
