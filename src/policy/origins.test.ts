/*
 * These tests check which web addresses count as the app's own and which pages may use its bridge.
 * Shared settings go through `resolveRunOrigins`, some tests overriding the workspace address, and
 * the resulting origin sets are handed to the sender checks. A trusted sender must be in both the
 * in-window and the renderer set, so several cases pass one and fail the other. The last test
 * needs no settings, as it judges an address by its protocol.
 */
import { expect, test } from 'vitest';
import {
  type DesktopOrigins,
  isBridgeSenderFrameTrusted,
  isBridgeSenderTrusted,
  isCorvantaOrigin,
  isExternalAddress,
  LOOPBACK_ORIGIN,
  resolveRunOrigins,
} from './origins.ts';

const settings = {
  authServerUrl: ' https://auth.test// ',
  loginAppUrl: 'https://login.test/app',
  apiBaseUrl: 'https://api.test/v1/',
  desktopTargetUrl: 'https://work.test/vell/',
  desktopApiTarget: ' ',
};
const packaged = { packaged: true, forceLoopback: undefined };

/**
 * A set keeps insertion order and the loopback origin goes in first, so expected lists must start
 * with it.
 */
const trusted = (origins: DesktopOrigins) =>
  [...origins.rendererOrigins].filter(url => isBridgeSenderTrusted(url, origins));

test('a packaged app trusts its workspace alone, whatever the environment says', () => {
  const { origins, useLoopback } = resolveRunOrigins(settings, { packaged: true, forceLoopback: '1' });

  expect(useLoopback).toBe(false);
  expect(origins).toEqual(resolveRunOrigins(settings, packaged).origins);
  expect(origins).toMatchObject({
    devTarget: 'https://work.test/vell',
    authorityOrigin: 'https://auth.test',
    apiTarget: 'https://api.test/v1',
  });
  expect([...origins.inWindowOrigins].sort()).toEqual([
    'https://api.test',
    'https://auth.test',
    'https://login.test',
    'https://work.test',
  ]);
  expect([...origins.authPopupOrigins]).toEqual(['https://auth.test', 'https://login.test']);
  // The renderer set still holds the loopback origin here; its absence from the in-window set is
  // what keeps it out.
  expect(trusted(origins)).toEqual(['https://work.test']);
});

// Only the exact text "1" asks for loopback. In the last row the workspace itself has the loopback
// origin, so it stays trusted although `useLoopback` is false.
test.each([
  ['asked for', '1', 'https://work.test', true, [LOOPBACK_ORIGIN, 'https://work.test']],
  ['not asked for', 'true', 'https://work.test', false, ['https://work.test']],
  ['the workspace itself', undefined, `${LOOPBACK_ORIGIN}/x`, false, [LOOPBACK_ORIGIN]],
])('a developer’s loopback server, %s', (_, forceLoopback, desktopTargetUrl, inUse, senders) => {
  const run = resolveRunOrigins({ ...settings, desktopTargetUrl }, { packaged: false, forceLoopback });
  expect(run.useLoopback).toBe(inUse);
  expect(trusted(run.origins)).toEqual(senders);
});

test.each([
  ['https://work.test/any?page#x', true, true],
  ['https://login.test/app', true, false],
  ['https://work.test:444/', false, false],
  ['http://work.test/', false, false],
  ['https://work.test.evil.test/', false, false],
  ['https://work.test@evil.test/', false, false],
  ['about:blank', false, false],
  ['data:text/html,x', false, false],
  ['', false, false],
  ['no address', false, false],
])('%s: owned %s, trusted %s', (url, owned, trustedSender) => {
  const { origins } = resolveRunOrigins(settings, packaged);
  expect(isCorvantaOrigin(url, origins)).toBe(owned);
  expect(isBridgeSenderTrusted(url, origins)).toBe(trustedSender);
});

test.each([
  'https://accounts.google.com/x',
  'https://login.microsoftonline.com',
  'data:text/html,x',
  'nonsense',
])('a workspace setting of %s makes no trusted sender', desktopTargetUrl => {
  const { origins } = resolveRunOrigins({ ...settings, desktopTargetUrl }, packaged);
  expect(isBridgeSenderTrusted(desktopTargetUrl, origins)).toBe(false);
  // Blank and data pages share the opaque origin "null"; were it kept from a data: setting, every
  // blank page would match.
  expect(isBridgeSenderTrusted('about:blank', origins)).toBe(false);
  expect(isCorvantaOrigin('about:blank', origins)).toBe(false);
});

test('a frame that is gone is not trusted', () => {
  const { origins } = resolveRunOrigins(settings, packaged);
  const frame = { url: 'https://work.test/', detached: false, isDestroyed: () => false };
  expect(isBridgeSenderFrameTrusted(frame, origins)).toBe(true);
  expect(isBridgeSenderFrameTrusted({ ...frame, detached: true }, origins)).toBe(false);
  expect(isBridgeSenderFrameTrusted({ ...frame, isDestroyed: () => true }, origins)).toBe(false);
  expect(isBridgeSenderFrameTrusted(null, origins)).toBe(false);
});

test.each([
  ['https://example.com', true],
  ['mailto:ann@example.com', true],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['ms-settings:', false],
])('%s may be opened outside the app: %s', (url, external) => {
  expect(isExternalAddress(url)).toBe(external);
});
