import { createPrivateKey } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLocalServices } from '../../../local-services/create-local-services.ts';
import { ROUTES } from '../../../local-services/routes.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { logWarning } from '../log.ts';
import type { DesktopToken } from './access-token.ts';
import { recordAuthCookiePresence, reportFlushFailure } from './auth-cookie-check.ts';
import { createAuthSessionRecord } from './auth-session-record.ts';
import { createDesktopTokenSource } from './desktop-token-source.ts';
import { createDeviceKeyStore } from './device-key.ts';
import { registerThisComputer } from './device-registration.ts';
import { createRefreshTokenStore } from './refresh-token-store.ts';
import { createSessionRequest } from './session-request.ts';
import { createPageSession } from './testing/page-session.ts';
import { createTestKeychain } from './testing/test-keychain.ts';

test('no key, token or sign-in cookie can be read in the data folder, the log or the reports', async () => {
  const written: unknown[] = [];
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...values) => void written.push(values));
  }
  const data = mkdtempSync(join(tmpdir(), 'larkpin-data-'));
  const services = await createLocalServices();
  onTestFinished(async () => {
    vi.restoreAllMocks();
    await services.close();
    rmSync(data, { recursive: true });
  });
  const { platform, reports } = createRecordedPlatform();
  const reporter = platform.crashReporter;
  const keychain = await createTestKeychain();
  const page = await createPageSession(services, 'mara');

  const refreshTokens = createRefreshTokenStore({
    file: join(data, 'auth', 'desktop-refresh-token'),
    ...keychain,
  });
  const source = createDesktopTokenSource({
    signInOrigin: services.urls.auth,
    authorize: createSessionRequest(page.session),
    fetch,
    refreshTokens,
    authCookies: page.authCookies,
  });
  const dir = join(data, 'device-keys');
  const key = createDeviceKeyStore({ dir, ...keychain }).forPrincipal('2101:3101:31');
  const first = (await source()) as DesktopToken;
  services.faults.next(ROUTES.challenge, { status: 401 });
  const registration = { apiBase: services.urls.api, token: source, fetch: source.fetch };
  expect(await registerThisComputer(registration, key, { userId: 1101, customerId: 31 })).toBeNull();
  const renewed = (await source()) as DesktopToken;

  const host = 'localhost';
  const file = join(data, 'auth-session.json');
  const record = createAuthSessionRecord({ file, host, log: line => logWarning('', line) });
  const cookie = {
    domain: host,
    path: '/',
    secure: true,
    httpOnly: true,
    session: false,
    expirationDate: 5e9,
  };
  const readCookies = async () => (await page.authCookies()).map(found => ({ ...found, ...cookie }));
  await recordAuthCookiePresence({ host, reporter, record, readCookies });
  reportFlushFailure({ host, reporter })(new Error('disk full'), 'retry-exhausted');

  const [keyFile = ''] = readdirSync(dir);
  const der = Buffer.from(keychain.unseal(readFileSync(join(dir, keyFile))), 'base64');
  const { d = '' } = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' }).export({ format: 'jwk' });
  const secrets = [first.accessToken, renewed.accessToken, refreshTokens.read()!, ...page.cookies.values()];
  const forms = [
    ...secrets.flatMap(secret => [secret, btoa(secret)]),
    ...[der, Buffer.from(d, 'base64url')].flatMap(bytes =>
      (['latin1', 'hex', 'base64', 'base64url'] as const).map(encoding => bytes.toString(encoding)),
    ),
  ];
  const names = readdirSync(data, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile());
  const files = names.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'));
  const places = [...files, JSON.stringify(written), JSON.stringify(reports)];
  expect([names.length, written.length > 0, reports.length > 0]).toEqual([3, true, true]);
  expect(places.filter(text => forms.some(secret => secret === '' || text.includes(secret)))).toEqual([]);
});
