/*
 * Tests sealing against keychains in memory, one that fails, one that opens late and a real one on
 * a private bus. Each call of `started` stands for one run of the app, with its own state; runs
 * can open each other's bytes only if they share a keychain entry or a key file.
 */
import { spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createSealing, openKeychainEntry, type SecretEntry } from './sealing.ts';
import { NO_BUS, startPrivateBus } from './testing/private-bus.ts';

const folder = mkdtempSync(join(tmpdir(), 'larkpin-sealing-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Empty at first, so the first start writes a new secret here and later starts read that one.
 */
function recordedKeychain(): SecretEntry {
  let kept: Uint8Array | null = null;
  return {
    read: async () => kept,
    write: async secret => void (kept = secret),
  };
}

/**
 * `waitMs` bounds only the wait for the keychain; `lines` collects what was logged.
 */
async function started(openEntry: () => Promise<SecretEntry>, keyFile: string | null = null, waitMs = 1000) {
  const lines: string[] = [];
  const { sealing, start } = createSealing({
    platform: 'linux',
    openEntry,
    keyFile: keyFile === null ? null : () => keyFile,
    log: line => lines.push(line),
    waitMs,
  });
  await start();
  return { sealing, lines };
}

const noKeychain = () => Promise.reject(new Error('no session bus'));

test('what one run sealed the next one opens, and nobody opens damaged, empty or foreign bytes', async () => {
  const keychain = recordedKeychain();
  const { sealing } = await started(async () => keychain);
  const { sealing: next } = await started(async () => keychain);
  const { sealing: other } = await started(async () => recordedKeychain());
  const text = 'ein Schlüssel 🔑';
  const bytes = sealing.seal(text);
  expect(next.unseal(bytes)).toBe(text);
  expect(next.unseal(sealing.seal(''))).toBe('');
  // Each sealing draws a new nonce, so equal texts give different bytes.
  expect(Buffer.from(bytes).equals(sealing.seal(text))).toBe(false);
  expect(() => other.unseal(bytes)).toThrow();
  // Flips one bit in each byte in turn: the first fails the format check, those of nonce, tag and
  // ciphertext fail authentication.
  for (const at of bytes.keys()) {
    const damaged = Uint8Array.from(bytes, (byte, index) => (index === at ? byte ^ 1 : byte));
    expect(() => next.unseal(damaged)).toThrow();
  }
  // Format, nonce and tag take 1 + 12 + 16 = 29 bytes, so 28 is just too short; the last length
  // cuts the ciphertext and fails its tag.
  for (const length of [0, 1, 28, bytes.length - 1]) {
    expect(() => next.unseal(bytes.subarray(0, length))).toThrow();
  }
});

test('without a keychain nothing is sealed, unless a development run names a key file', async () => {
  const none = await started(noKeychain);
  expect([none.sealing.available(), none.sealing.backend()]).toEqual([false, 'basic_text']);
  expect(() => none.sealing.seal('x')).toThrow();

  const keyFile = join(folder, 'data', 'key');
  const first = await started(noKeychain, keyFile);
  const second = await started(noKeychain, keyFile);
  expect(second.sealing.unseal(first.sealing.seal('x'))).toBe('x');
  // The one line tells that the key file is in use; the keychain's own error is not logged in that
  // case.
  expect(second.lines).toHaveLength(1);
  // The mask drops the file type bits and leaves the permissions.
  expect(statSync(keyFile).mode & 0o777).toBe(0o600);

  // Five bytes instead of 32: the file is refused and left as it is, and `start` still resolves.
  writeFileSync(keyFile, 'short');
  expect((await started(noKeychain, keyFile)).sealing.available()).toBe(false);
});

test('a keychain that asks for its password for long holds the start up no longer, and counts when it opens', async () => {
  // The promise runs its executor at once, so `unlock` is the real resolver before anything calls
  // it.
  let unlock = (_entry: SecretEntry) => {};
  const locked = new Promise<SecretEntry>(resolve => (unlock = resolve));
  // A key file is named, yet a timeout does not fall back to it: the keychain's secret may still
  // come.
  const { sealing } = await started(() => locked, join(folder, 'unused'), 10);
  expect(sealing.available()).toBe(false);
  unlock(recordedKeychain());
  // Reading goes on after the timeout, and its remaining steps need a moment before the secret is
  // set.
  await new Promise(resolve => setTimeout(resolve, 10));
  expect(sealing.available()).toBe(true);
});

const NO_KEYRING =
  NO_BUS ||
  (spawnSync('gnome-keyring-daemon', ['--version']).status === 0 ? '' : 'gnome-keyring is not installed');

test.skipIf(NO_KEYRING)(
  `the secret stays in a real keychain${NO_KEYRING && ` (skipped: ${NO_KEYRING})`}`,
  async () => {
    const privateBus = await startPrivateBus();
    // With HOME in the temporary folder the daemon keeps its keyring there, not among the person's
    // own.
    const env = { ...process.env, HOME: folder, DBUS_SESSION_BUS_ADDRESS: privateBus.address };
    const args = [
      '--foreground',
      '--unlock',
      '--components=secrets',
      `--control-directory=${folder}/control`,
    ];
    const keyring = spawn('gnome-keyring-daemon', args, { env, stdio: ['pipe', 'ignore', 'ignore'] });
    // Listened for from the start, so that an early exit is not missed and the wait at the end
    // cannot hang on it.
    const ended = new Promise(resolve => keyring.once('exit', resolve));
    // The daemon takes the password from its input up to the end of the stream.
    keyring.stdin.end('password');
    const before = process.env.DBUS_SESSION_BUS_ADDRESS;
    try {
      const bus = await privateBus.open();
      while (!(await bus.call({ ...BUS, member: 'NameHasOwner' }, 's', 'org.freedesktop.secrets'))[0]) {
        await new Promise(resolve => setTimeout(resolve, 20));
      }
      // `openKeychainEntry` takes no bus address, so this process's own environment has to point
      // to the private bus.
      process.env.DBUS_SESSION_BUS_ADDRESS = privateBus.address;
      const first = await started(() => openKeychainEntry('test'), null, 10_000);
      const second = await started(() => openKeychainEntry('test'), null, 10_000);
      expect(second.sealing.backend()).toBe('secret_service');
      expect(second.sealing.unseal(first.sealing.seal('kept'))).toBe('kept');
    } finally {
      // Assigning undefined would store the text "undefined", so a variable that was not set is
      // deleted.
      if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
      else process.env.DBUS_SESSION_BUS_ADDRESS = before;
      keyring.kill();
      await ended;
      await privateBus.stop();
    }
  },
);

const BUS = { to: 'org.freedesktop.DBus', path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' };
