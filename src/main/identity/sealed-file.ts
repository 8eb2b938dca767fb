import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { writeFileAtomicallySync } from '../../foundation/files/atomic-write-sync.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import type { PlatformName, Sealing } from '../../platform/contract.ts';

/** What the keychain of the operating system does for the secrets of this app. */
export interface SealingRecord {
  sealingAvailable(): boolean;
  seal(text: string): Uint8Array;
  /** Throws when the keychain cannot open the bytes. */
  unseal(bytes: Uint8Array): string;
}

/** On Linux the shell may fall back to a store that keeps texts in the clear: that one seals nothing. */
export function osSealing(sealing: Sealing, platform: PlatformName): SealingRecord {
  return {
    sealingAvailable: () =>
      sealing.available() && !(platform === 'linux' && sealing.backend() === 'basic_text'),
    seal: text => sealing.seal(text),
    unseal: bytes => sealing.unseal(bytes),
  };
}

export function readSealedFileSync(file: string): Uint8Array | null {
  try {
    return readFileSync(file);
  } catch (failure) {
    if (errorCode(failure) === 'ENOENT') return null;
    throw failure;
  }
}

/** Nothing reaches the disk when sealing fails. */
export function writeSealedFileSync(file: string, text: string, seal: SealingRecord['seal']): void {
  const sealed = seal(text);
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileAtomicallySync(file, sealed, 0o600);
}
