import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { lstatSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { BoundedCallTimeoutError, boundedCall } from '../../foundation/async/bounded-call.ts';
import { createFileAtomicallySync } from '../../foundation/files/atomic-write-sync.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { PlatformName, Sealing } from '../contract.ts';

/** One secret in the keychain of the operating system. */
export interface SecretEntry {
  /** Null when there is none yet. */
  read(): Promise<Uint8Array | null>;
  write(secret: Uint8Array): Promise<void>;
}

export interface SealingDeps {
  platform: PlatformName;
  /** Rejects when this system offers no keychain. */
  openEntry(): Promise<SecretEntry>;
  /**
   * Development only: the file that holds the secret where there is no keychain. Whoever can read the data folder
   * can then open what is sealed in it, so a packaged app never names one.
   */
  keyFile: (() => string) | null;
  log(line: string): void;
  waitMs?: number;
}

const SECRET_BYTES = 32;
/**
 * Long enough to type the password of a locked keychain, which the system asks for now. Nobody may be there to do it:
 * then the app starts without, well before a start counts as failed.
 */
const KEYCHAIN_MS = 30_000;
const CIPHER = 'aes-256-gcm';
const FORMAT = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEYCHAINS = { linux: 'secret_service', darwin: 'keychain', win32: 'credential_manager' } as const;

/**
 * Seals texts under one secret that the keychain keeps, so that sealing itself waits for nothing. `start` reads
 * the secret and never fails: without it sealing is unavailable.
 */
export function createSealing({ platform, openEntry, keyFile, log, waitMs = KEYCHAIN_MS }: SealingDeps) {
  let secret: Uint8Array | null = null;
  let backend = platform === 'linux' ? 'basic_text' : 'none';

  async function readKeychain() {
    const found = await secretOf(await openEntry());
    secret = found;
    backend = KEYCHAINS[platform];
  }

  async function start(): Promise<void> {
    try {
      await boundedCall(readKeychain, waitMs, 'reading the keychain');
    } catch (error) {
      // A secret that comes later still counts; one from the file beside it would seal what nobody opens again.
      if (keyFile && !(error instanceof BoundedCallTimeoutError)) return useKeyFile(keyFile());
      log(`the keychain is not available: ${describeUnknownError(error)}`);
    }
  }

  function useKeyFile(file: string) {
    try {
      secret = secretInFile(file);
      backend = 'key_file';
      log('no keychain here: this development run seals with a key file in its data folder');
    } catch (error) {
      log(`the key file is not usable: ${describeUnknownError(error)}`);
    }
  }

  function usableSecret(): Uint8Array {
    if (!secret) throw new Error('This computer has no keychain that could seal.');
    return secret;
  }

  const sealing: Sealing = {
    available: () => secret !== null,
    backend: () => backend,
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(CIPHER, usableSecret(), nonce);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.of(FORMAT), nonce, cipher.getAuthTag(), sealed]);
    },
    unseal(bytes) {
      const key = usableSecret();
      const start = 1 + NONCE_BYTES + TAG_BYTES;
      if (bytes.length < start || bytes[0] !== FORMAT) throw new Error('These bytes were not sealed here.');
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES);
      const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, start));
      return Buffer.concat([decipher.update(bytes.subarray(start)), decipher.final()]).toString('utf8');
    },
  };
  return { sealing, start };
}

/** The keychain's secret, made on first use. */
async function secretOf(entry: SecretEntry): Promise<Uint8Array> {
  const kept = await entry.read();
  if (kept) return checkedSecret(kept);
  await entry.write(randomBytes(SECRET_BYTES));
  // Read back: another start may have written its own in the same moment, and the last one stays.
  const written = await entry.read();
  if (!written) throw new Error('The keychain did not keep the secret.');
  return checkedSecret(written);
}

function secretInFile(file: string): Uint8Array {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  if (!lstatSync(file, { throwIfNoEntry: false })) {
    createFileAtomicallySync(file, randomBytes(SECRET_BYTES), 0o600);
  }
  return checkedSecret(readFileSync(file));
}

function checkedSecret(secret: Uint8Array): Uint8Array {
  if (secret.length !== SECRET_BYTES) throw new Error('The stored secret is damaged.');
  return secret;
}

/** The person's own keychain; on Linux only a Secret Service, as the kernel's keyring forgets with each restart. */
export async function openKeychainEntry(account: string): Promise<SecretEntry> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  const entry = new AsyncEntry('Larkpin', account, { linux: { store: 'secret-service' } });
  return {
    async read() {
      const secret = await entry.getSecret();
      return secret && Uint8Array.from(secret);
    },
    write: secret => entry.setSecret(secret),
  };
}
