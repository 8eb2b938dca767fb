import { createJsonFileStore } from '../../foundation/files/json-file-store.ts';
import { isFiniteNumber } from '../../foundation/text/value-guards.ts';
import type { Cookie, CookieChangeCause } from '../../platform/contract.ts';
import { isCookieForHost, isLastingSession, SESSION_COOKIE } from './auth-cookies.ts';

export interface AuthSessionRecordDeps {
  /** `auth-session.json` in the app's data folder. */
  file: string;
  /** The sign-in host. A record of another one counts as none. */
  host: string;
  log(line: string): void;
}

/** Seconds since the epoch, or null without a sign-in that lasts. */
export type SessionExpiry = number | null;

/** When the sign-in should end, kept beside the cookie store, so that a lost cookie is told from an old one. */
export function createAuthSessionRecord({ file, host, log }: AuthSessionRecordDeps) {
  const store = createJsonFileStore({ file, label: 'auth session record', log });

  function read(): SessionExpiry {
    const { connectSessionExpiry, host: recordedFor } = store.read();
    return recordedFor === host && isFiniteNumber(connectSessionExpiry) ? connectSessionExpiry : null;
  }

  function set(expiry: SessionExpiry, mayReplace: (held: SessionExpiry) => boolean = () => true): void {
    const held = read();
    if (held === expiry || !mayReplace(held)) return;
    store.update(() => (expiry === null ? {} : { connectSessionExpiry: expiry, host }));
  }

  return { read, set };
}

export type AuthSessionRecord = ReturnType<typeof createAuthSessionRecord>;

/** What the change of a cookie makes of the sign-in's expiry; undefined when it says nothing about it. */
export function authSessionRecordChange(
  host: string,
  cookie: Cookie,
  cause: CookieChangeCause,
  removed: boolean,
): SessionExpiry | undefined {
  if (cookie.name !== SESSION_COOKIE || !isCookieForHost(cookie, host)) return undefined;
  // The new cookie of the same name follows; and what the store throws out for room was not signed out.
  if (removed && (cause === 'overwrite' || cause === 'evicted')) return undefined;
  return removed || !isLastingSession(cookie) ? null : (cookie.expirationDate ?? null);
}
