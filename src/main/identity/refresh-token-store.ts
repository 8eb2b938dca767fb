import { rmSync } from 'node:fs';
import { readSealedFileSync, type SealingRecord, writeSealedFileSync } from './sealed-file.ts';

export interface RefreshTokenStoreDeps extends SealingRecord {
  /** `auth/desktop-refresh-token` in the app's data folder. */
  file: string;
}

export interface RefreshTokenStore {
  read(): string | null;
  write(token: string | null): void;
}

/** The desktop app's refresh token. One that cannot be sealed lives for this run only. */
export function createRefreshTokenStore(deps: RefreshTokenStoreDeps): RefreshTokenStore {
  const { file, sealingAvailable, seal, unseal } = deps;
  let held: string | null | undefined;

  function stored(): string | null {
    if (!sealingAvailable()) return null;
    try {
      const sealed = readSealedFileSync(file);
      return (sealed && unseal(sealed)) || null;
    } catch {
      return null;
    }
  }

  function store(token: string): boolean {
    if (!sealingAvailable()) return false;
    try {
      writeSealedFileSync(file, token, seal);
      return true;
    } catch {
      return false;
    }
  }

  return {
    read() {
      if (held === undefined) held = stored();
      return held;
    },
    write(token) {
      held = token;
      if (token !== null && store(token)) return;
      // An older token must not come back at the next start.
      try {
        rmSync(file, { force: true });
      } catch {
        // The service has revoked it or will refuse it.
      }
    },
  };
}
