/*
 * Drives the window binding with a `verify` that stays pending until the test answers it, so that
 * answers can come late or in the wrong order. `apply` writes the same `bound` variable that
 * `current` reads, so a bind sees what the one before it left. The table at the end runs
 * `principalOfBearer` against a fake `fetch`, and looks at the request sent as well as at the
 * result.
 */
import { expect, test } from 'vitest';
import { createFilesPrincipalBinding, principalOfBearer } from './window-principal-binding.ts';

const [ADA, BEN] = ['1:1:1', '2:1:1'];

/** One window whose tokens are verified when the test says so. */
function createWindow() {
  const waiting = new Map<string, (principal: string | null) => void>();
  const applied: string[] = [];
  let bound: string | null = null;
  const binding = createFilesPrincipalBinding({
    current: () => bound,
    verify: token => new Promise(resolve => waiting.set(token, resolve)),
    async apply(_owner, principal, why) {
      bound = principal;
      applied.push(`${principal ?? 'nobody'}${why ? ` ${why}` : ''}`);
    },
    log() {},
  });
  return {
    applied,
    bind: (principal: string | null, token: string | null) => binding.bind(7, principal, token),
    answer: (token: string, principal: string | null) => waiting.get(token)?.(principal),
    // Deleting both tells whether the token was asked about and clears it, so the next look sees
    // only newer requests.
    isAsked: (token: string) => waiting.delete(token),
    navigate: () => binding.forget(7),
    bound: () => bound,
  };
}

test('only the latest claim of a window decides, whatever is answered when', async () => {
  const window = createWindow();
  const [first, second] = [window.bind(ADA, 'a'), window.bind(BEN, 'b')];
  window.answer('b', BEN);
  await second;
  // The first bind is attempt 1 while the window is at attempt 2, so this answer must end without
  // an `apply`.
  window.answer('a', ADA);
  await first;
  expect(window.bound()).toBe(BEN);

  const third = window.bind(ADA, 'a');
  // Read before any await: BEN has to be out in the synchronous part of `bind`, not once the
  // server has answered.
  expect(window.bound()).toBeNull();
  window.navigate();
  window.answer('a', ADA);
  await third;
  expect(window.bound()).toBeNull();
});

test('a refreshed token keeps the window until the server refuses it; a known one asks nobody', async () => {
  const window = createWindow();
  const signIn = window.bind(ADA, 'a');
  window.answer('a', ADA);
  await signIn;
  window.isAsked('a');
  // Nothing answers here, so a bind that did call `verify` would never settle.
  await window.bind(ADA, 'a');
  expect(window.isAsked('a')).toBe(false);

  const refreshed = window.bind(ADA, 'a2');
  expect(window.bound()).toBe(ADA);
  window.answer('a2', null);
  await refreshed;
  // In order: nobody was bound while ADA was unproven, ADA was proven, the known token applied her
  // again, and the refused `a2` put her out.
  expect(window.applied).toEqual(['nobody unconfirmed', ADA, ADA, 'nobody unconfirmed']);
});

test.each([
  ['the three ids', { status: 200, account: 3 }, 'https://auth.example', '2:3:4'],
  ['no id', { status: 200, account: 0 }, 'https://auth.example', null],
  ['a redirect', { status: 302, account: 3 }, 'https://auth.example', null],
  ['the ids, in the clear', { status: 200, account: 3 }, 'http://auth.example', null],
  ['the ids, on this computer', { status: 200, account: 3 }, 'http://localhost:8000', '2:3:4'],
])('a server that answers %s', async (_, { status, account }, origin, principal) => {
  const asked: unknown[] = [];
  const answer = { tokenIdentity: { userIdentityId: 2 }, account: { id: account }, customer: { id: 4 } };
  const request = async (url: unknown, init?: RequestInit) => {
    asked.push(String(url), init?.redirect, new Headers(init?.headers).get('authorization'));
    return new Response(JSON.stringify(answer), { status });
  };
  expect(await principalOfBearer({ origin, fetch: request as typeof fetch }, 'token')).toBe(principal);
  const isSafe = origin !== 'http://auth.example';
  // The plain http origin must be turned down before the token is sent, so a null result alone
  // would not be enough.
  expect(asked).toEqual(isSafe ? [`${origin}/connect/userinfo`, 'manual', 'Bearer token'] : []);
});
