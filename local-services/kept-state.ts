import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export interface RegisteredDevice {
  /** Base64url of the raw Ed25519 key. */
  publicKey: string;
  userId: number;
  customerId: number;
  removed?: true;
}

export interface RefreshGrant {
  person: string;
  clientId: string;
  scope: string;
  /** The browser's device cookie at the sign-in: renewals must name it. */
  deviceCookie: string;
  session: string;
}

/** What outlives a restart of the services. */
export interface KeptState {
  tokenSecret: string;
  /** Session cookie → the person signed in. */
  sessions: Record<string, string>;
  refreshTokens: Record<string, RefreshGrant>;
  devices: Record<string, RegisteredDevice>;
}

/** Without a file everything is forgotten at the end. */
export function openKeptState(file?: string) {
  const state: KeptState = {
    tokenSecret: randomToken(),
    sessions: {},
    refreshTokens: {},
    devices: {},
    ...(file && readKept(file)),
  };
  return {
    state,
    save(): void {
      if (!file) return;
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(`${file}.new`, JSON.stringify(state, null, 2), { mode: 0o600 });
      renameSync(`${file}.new`, file);
    },
  };
}

export type Kept = ReturnType<typeof openKeptState>;

/** 32 random bytes: a code, token, nonce or challenge that nobody guesses. */
export const randomToken = () => randomBytes(32).toString('base64url');

function readKept(file: string): Partial<KeptState> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
}
