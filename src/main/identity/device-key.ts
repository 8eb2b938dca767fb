import {
  createHash,
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  sign,
} from 'node:crypto';
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { randomHex } from '../../foundation/text/random-hex.ts';
import { readSealedFileSync, type SealingRecord, writeSealedFileSync } from './sealed-file.ts';

/** One person's key on this computer. It never leaves the main process: others ask for a signature. */
export interface DeviceKey {
  /** The raw Ed25519 key in base64url. */
  publicKey: string;
  /** SHA-256 of the raw key in hex: the name of this computer at the service. */
  deviceId: string;
  signRegistration(challenge: string): string;
  signConnect(nonce: string): string;
  signCheckIn(nonce: string, body: string | Uint8Array): string;
}

/** The message is a sentence for the person. */
export class DeviceKeyUnavailable extends Error {
  override readonly name = 'DeviceKeyUnavailable';
  /** Setting the key aside and registering with a new one helps. */
  readonly recoverable: boolean;

  constructor(message: string, recoverable = false) {
    super(message);
    this.recoverable = recoverable;
  }
}

export interface DeviceKeyStoreDeps extends SealingRecord {
  /** `device-keys` in the app's data folder. */
  dir: string;
  platform?: NodeJS.Platform;
}

// A signature for one purpose can never serve another.
const REGISTER_PREFIX = 'larkpin-device-register-v1\n';
const CONNECT_PREFIX = 'larkpin-device-connect-v1\n';
const CHECK_IN_PREFIX = 'larkpin-device-checkin-v1\n';

const UNOPENABLE =
  "The OS keychain could not unlock this computer's device key. Reset it from Vell to register this computer again.";

/** A key for each person who signs in on this computer, made on first use and sealed by the keychain. */
export function createDeviceKeyStore(deps: DeviceKeyStoreDeps) {
  const { dir, sealingAvailable, seal, unseal, platform = process.platform } = deps;
  const held = new Map<string, DeviceKey>();

  function forPrincipal(principal: string): DeviceKey {
    const known = held.get(principal);
    if (known) return known;
    if (!sealingAvailable()) throw new DeviceKeyUnavailable(noSealingReason(platform));
    const file = keyFile(principal);
    const key = deviceKey(storedKey(file) ?? newKey(file));
    held.set(principal, key);
    return key;
  }

  /** Puts a key that cannot be opened aside, so that the next use makes a new one; answers whether it did. */
  function reset(principal: string): boolean {
    if (!sealingAvailable()) return false;
    const file = keyFile(principal);
    if (!isThereAndUnopenable(file)) return false;
    renameSync(file, `${file}.unopenable-${Date.now()}-${randomHex(4)}`);
    held.delete(principal);
    return true;
  }

  function isThereAndUnopenable(file: string): boolean {
    let sealed: Uint8Array | null;
    try {
      sealed = readSealedFileSync(file);
    } catch {
      return false;
    }
    if (!sealed) return false;
    try {
      openKey(sealed);
      return false;
    } catch {
      return true;
    }
  }

  function storedKey(file: string): KeyObject | null {
    let sealed: Uint8Array | null;
    try {
      sealed = readSealedFileSync(file);
    } catch {
      throw new DeviceKeyUnavailable('The desktop app could not read its device key.');
    }
    return sealed && openKey(sealed);
  }

  function openKey(sealed: Uint8Array): KeyObject {
    let key: KeyObject;
    try {
      const der = Buffer.from(unseal(sealed), 'base64');
      key = createPrivateKey({ key: der, format: 'der', type: 'pkcs8' });
    } catch {
      throw new DeviceKeyUnavailable(UNOPENABLE, true);
    }
    if (key.asymmetricKeyType === 'ed25519') return key;
    throw new DeviceKeyUnavailable('The device key is not an Ed25519 key.');
  }

  function newKey(file: string): KeyObject {
    const { privateKey } = generateKeyPairSync('ed25519');
    const der = privateKey.export({ format: 'der', type: 'pkcs8' });
    writeSealedFileSync(file, der.toString('base64'), seal);
    return privateKey;
  }

  const keyFile = (principal: string) => join(dir, `${sha256(principal).toString('hex')}.key`);

  return { forPrincipal, reset };
}

export type DeviceKeyStore = ReturnType<typeof createDeviceKeyStore>;

function deviceKey(privateKey: KeyObject): DeviceKey {
  const publicKey = createPublicKey(privateKey).export({ format: 'jwk' }).x ?? '';
  const deviceId = sha256(Buffer.from(publicKey, 'base64url')).toString('hex');
  const signed = (text: string) => sign(null, Buffer.from(text), privateKey).toString('base64url');
  return {
    publicKey,
    deviceId,
    signRegistration: challenge => signed(REGISTER_PREFIX + challenge),
    signConnect: nonce => signed(`${CONNECT_PREFIX}${deviceId}\n${nonce}`),
    signCheckIn: (nonce, body) =>
      signed(`${CHECK_IN_PREFIX}${deviceId}\n${nonce}\n${sha256(body).toString('hex')}`),
  };
}

const sha256 = (data: string | Uint8Array) => createHash('sha256').update(data).digest();

function noSealingReason(platform: NodeJS.Platform): string {
  return platform === 'darwin'
    ? 'macOS did not let Dovra use your keychain. Quit and reopen Larkpin, then choose Always Allow when macOS asks.'
    : 'This computer has no OS keychain the desktop app can keep its key in.';
}
