/*
 * Runs `handleSession` on a recorded platform and then plays the browser's part: it asks for
 * permissions, presents certificates and starts downloads, and compares the answers. Each start
 * gets its own data folder, so certificates from two starts differ. The folders are removed after
 * each test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import type { PermissionAsk } from '../../platform/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { getLoopbackCert } from '../start/loopback-certificate.ts';
import { createStartup } from '../start/startup.ts';
import { handleSession } from './session-handlers.ts';

const WORKSPACE = 'https://vell.test/';
const SIGN_IN = 'https://auth.test/';
const folders: string[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands the folders over, so none is removed twice.
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
});

function startSession(env: NodeJS.ProcessEnv = {}, packaged = false) {
  const home = mkdtempSync(join(tmpdir(), 'larkpin-session-'));
  folders.push(home);
  const recorded = createRecordedPlatform({
    packaged,
    path: which => (which === 'userData' ? home : `/${which}`),
  });
  const settings = { DESKTOP_TARGET_URL: WORKSPACE, LARKPIN_AUTH_SERVER_URL: SIGN_IN };
  // The case's own variables come last and win over the default addresses.
  const startup = createStartup({
    platform: recorded.platform,
    env: { ...settings, ...env },
    exists: () => false,
  });
  handleSession(startup);
  return { home, recorded };
}

test.each([
  ['notifications', WORKSPACE, [], true],
  ['geolocation', WORKSPACE, [], false],
  ['media', WORKSPACE, ['audio'], true],
  ['media', WORKSPACE, ['audio', 'video'], false],
  ['media', SIGN_IN, ['audio'], false],
  ['clipboard-read', 'https://elsewhere.test/', [], false],
] as const)('%s for %s with %j: %s', (permission, url, mediaTypes, granted) => {
  const { session } = startSession().recorded;
  // The requesting fields name the workspace in each row, so the refusals for other sites show
  // that `securityOrigin` decides when it is filled in.
  const ask: PermissionAsk = {
    permission,
    securityOrigin: url,
    requestingUrl: WORKSPACE,
    requestingOrigin: WORKSPACE,
    mediaTypes,
  };
  // The same ask with only the last of the three address fields filled, which must lead to the
  // same answer.
  const named = { ...ask, securityOrigin: '', requestingUrl: '', requestingOrigin: url };
  expect([session.askPermission(null, ask), session.checkPermission(null, named)]).toEqual([
    granted,
    granted,
  ]);
});

test('only the developer’s own server may present a certificate that nobody signed, and only to a developer', async () => {
  const developer = startSession({ DESKTOP_FORCE_LOOPBACK: '1' });
  const { cert } = await getLoopbackCert(developer.home);
  // A certificate made in the same way but for another data folder, so it must not pass for the
  // developer's own.
  const { cert: another } = await getLoopbackCert(startSession().home);
  const accepts = ({ recorded }: typeof developer, url: string, pem: string) =>
    recorded.session.askCertificate(url, pem);
  expect(accepts(developer, 'https://localhost:5174/', cert)).toBe(true);
  expect(accepts(developer, 'https://vell.test/', cert)).toBe(false);
  expect(accepts(developer, 'https://localhost:5174/', another)).toBe(false);

  // Same setting, same address and the certificate of its own folder: only the packaging is left
  // to explain the refusal.
  const packaged = startSession({ DESKTOP_FORCE_LOOPBACK: '1' }, true);
  const own = await getLoopbackCert(packaged.home);
  expect(accepts(packaged, 'https://localhost:5174/', own.cert)).toBe(false);
});

test.each([
  ['the workspace’s own file', WORKSPACE, `${WORKSPACE}report`, ['/downloads/report.pdf']],
  ['a file of another site', WORKSPACE, 'https://elsewhere.test/report', []],
  ['a file that another site’s page asks for', 'https://elsewhere.test/', `${WORKSPACE}report`, []],
])('%s is offered a place: %s', (_what, page, url, places) => {
  const { recorded } = startSession();
  const window = recorded.platform.windows.create({ width: 1, height: 1, bridgeScript: '' });
  // The download is judged by the page that its window shows, so the page must be in place before
  // the download starts.
  recorded.recordOf(window).page.commit(page);
  const offered: string[] = [];
  recorded.session.startDownload({
    suggestedName: '../report.pdf',
    url,
    source: window.contents,
    setDefaultPath: path => void offered.push(path),
  });
  // A refused download is offered no place at all, so the list stays empty.
  expect(offered).toEqual(places);
});
