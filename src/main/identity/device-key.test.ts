/*
 * Checks how device keys are kept on the disk and how this computer is registered with one. Stores
 * are opened again and again over the same folder, so whatever they agree on must have come from
 * the files. The first group covers keys that are made, refused or set aside as the keychain
 * changes. The second registers a key with the local services and checks what each refusal is
 * turned into.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from '../../../local-services/create-local-services.ts';
import { ROUTES } from '../../../local-services/routes.ts';
import { createTestBrowser } from '../../../local-services/testing/test-computer.ts';
import { identityOf } from './access-token.ts';
import { createDeviceKeyStore, DeviceKeyUnavailable } from './device-key.ts';
import { registerThisComputer, SIGN_IN_MISMATCH } from './device-registration.ts';
import { createTestKeychain } from './testing/test-keychain.ts';
import { SIGNED_OUT } from './token-minting.ts';

const MARA = '2101:3101:31';
const TOMAS = '2102:3102:31';

let dir: string;
let keychain: Awaited<ReturnType<typeof createTestKeychain>>;
beforeEach(async () => {
  // The inner folder does not exist yet, so the tests can see whether the store creates it and
  // with which mode. The clean-up therefore removes its parent.
  dir = join(mkdtempSync(join(tmpdir(), 'larkpin-keys-')), 'device-keys');
  keychain = await createTestKeychain();
});
afterEach(() => rmSync(join(dir, '..'), { recursive: true }));

/**
 * The changes come last and so override parts of the keychain. The keychain is read at each call,
 * so replacing the variable affects stores opened afterwards.
 */
const open = (changes = {}) => createDeviceKeyStore({ dir, ...keychain, ...changes });

function refusalOf(work: () => unknown) {
  try {
    work();
  } catch (error) {
    // Any other error ends in null, just like no error at all, so a test that expects a refusal
    // fails on it.
    if (error instanceof DeviceKeyUnavailable)
      return { reason: error.message, recoverable: error.recoverable };
  }
  return null;
}

describe('a device key', () => {
  test('is one person’s, private on the disk, and the same in every run', () => {
    const first = open().forPrincipal(MARA);
    const other = open().forPrincipal(TOMAS);
    const again = open().forPrincipal(MARA);
    // Comparing signatures works only because the same key and input give the same signature.
    expect([again.deviceId, again.signConnect('n')]).toEqual([first.deviceId, first.signConnect('n')]);
    expect(other.deviceId).not.toBe(first.deviceId);
    const files = readdirSync(dir);
    expect(files).toHaveLength(2);
    // The mask drops the file type bits and leaves the permissions: the owner may read and write,
    // and nobody else may do anything.
    for (const file of files) expect(statSync(join(dir, file)).mode & 0o777).toBe(0o600);
    expect(statSync(dir).mode & 0o777).toBe(0o700);
  });

  test.each(['linux', 'darwin'] as const)('is never made without a keychain on %s', platform => {
    const store = open({ sealingAvailable: () => false, platform });
    const reason = expect.stringMatching(platform === 'darwin' ? /Always Allow/ : /no OS keychain/);
    expect(refusalOf(() => store.forPrincipal(MARA))).toEqual({ reason, recoverable: false });
    expect(store.reset(MARA)).toBe(false);
    // The refusal comes before anything is written, so not even the folder is made.
    expect(() => readdirSync(dir)).toThrow('ENOENT');
  });

  test('is set aside only when it does not open, and then a new one takes its place', async () => {
    const { deviceId } = open().forPrincipal(MARA);
    expect(open().reset(MARA)).toBe(false);
    const [file = ''] = readdirSync(dir);
    const sealed = readFileSync(join(dir, file));

    // A new keychain cannot open what the old one sealed, which stands for a key that was lost to
    // the app.
    keychain = await createTestKeychain();
    const store = open();
    expect(refusalOf(() => store.forPrincipal(MARA))).toMatchObject({ recoverable: true });
    expect(store.reset(MARA)).toBe(true);
    const aside = readdirSync(dir)[0]!;
    expect(aside).toMatch(new RegExp(`^${file}\\.unopenable-\\d+-[0-9a-f]{8}$`));
    // The old file is renamed with its bytes unchanged, not deleted.
    expect(readFileSync(join(dir, aside))).toEqual(sealed);
    const second = store.forPrincipal(MARA).deviceId;
    expect(second).not.toBe(deviceId);

    // An empty file counts as a key that does not open. This store has already handed out the
    // second key, yet its reset must go by what is on the disk now.
    writeFileSync(join(dir, file), '');
    expect(refusalOf(() => open().forPrincipal(MARA))).toMatchObject({ recoverable: true });
    expect(store.reset(MARA)).toBe(true);
    expect(store.forPrincipal(MARA).deviceId).not.toBe(second);
  });
});

describe('registering this computer', () => {
  const identity = { userId: 1101, customerId: 31 };
  let services: LocalServices;
  let accessToken: string;
  beforeEach(async () => {
    services = await createLocalServices();
    const browser = createTestBrowser(services);
    await browser.signIn('mara');
    accessToken = await browser.token();
  });
  afterEach(() => services.close());

  function register(of = identity) {
    // The identity comes from the token itself, so a test can ask for another person and cause a
    // mismatch.
    const token = async () => ({ accessToken, ...identityOf(accessToken)! });
    return registerThisComputer({ apiBase: services.urls.api, token, fetch }, open().forPrincipal(MARA), of);
  }

  test('proves the key to the service, again and again', async () => {
    // Null means that nothing went wrong. The second call opens the same key from the disk, and
    // the service must accept it again.
    expect([await register(), await register()]).toEqual([null, null]);
  });

  test('asks nothing with the token of another person', async () => {
    expect(await register({ userId: 1102, customerId: 31 })).toEqual({
      status: 'unavailable',
      reason: SIGN_IN_MISMATCH,
    });
    // The mismatch is found before the first request, so no challenge is spent on it.
    expect(services.faults.arrived(ROUTES.challenge)).toEqual([]);
  });

  // The route matters as much as the status: 409 on the challenge can be tried again, while 409 on
  // the registration is final. A redirect and a dropped line both count as unavailable.
  test.each([
    ['challenge', { status: 401 }, 'unavailable', SIGNED_OUT],
    ['challenge', { status: 403 }, 'refused', /organization/],
    ['challenge', { status: 409 }, 'unavailable', /Try again/],
    ['challenge', { redirectTo: 'https://elsewhere.example/' }, 'unavailable', /Try again/],
    ['registerDevice', { status: 409 }, 'refused', /was removed/],
    ['registerDevice', 'drop', 'unavailable', /Try again/],
  ] as const)('tells what %s %j means', async (route, fault, status, reason) => {
    services.faults.next(ROUTES[route], fault);
    expect(await register()).toEqual({ status, reason: expect.stringMatching(reason) });
  });
});
