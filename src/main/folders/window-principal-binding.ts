import { createHash } from 'node:crypto';
import { filesPrincipalFromUserInfo, parsePrincipal } from '../../bridge/principal-key.ts';
import { sendWithBearer } from '../../foundation/http/bearer-requests.ts';
import { isSecureApiBase } from '../../foundation/http/secure-origin.ts';

/**
 * Given with a null key when the window goes on claiming a sign-in that is not proven: nobody may act there, but
 * nobody signed out either.
 */
export type Unbound = 'unconfirmed';

export interface FilesPrincipalBindingDeps {
  current(owner: number): string | null;
  /** The key that the sign-in server gives for a token, or null. */
  verify(token: string): Promise<string | null>;
  apply(owner: number, principal: string | null, why?: Unbound): Promise<void>;
  log(line: string): void;
}

export type FilesPrincipalBinding = ReturnType<typeof createFilesPrincipalBinding>;

/** Binds a window to a person only when the sign-in server confirms what its page says. */
export function createFilesPrincipalBinding({ current, verify, apply, log }: FilesPrincipalBindingDeps) {
  /** Each window's latest bind: an older one that is still being verified may no longer decide. */
  const attempts = new Map<number, number>();
  /** Digest of the token that last proved the window's person. */
  const verified = new Map<number, string>();
  let lastAttempt = 0;

  async function bind(owner: number, claimed: string | null, token: string | null): Promise<void> {
    const attempt = ++lastAttempt;
    attempts.set(owner, attempt);
    if (claimed === null || token === null) {
      verified.delete(owner);
      if (claimed === null) return apply(owner, null);
      log("files: this window's sign-in came without a token, so no folder is shared");
      return apply(owner, null, 'unconfirmed');
    }

    const digest = createHash('sha256').update(token).digest('hex');
    const unchanged = current(owner) === claimed;
    if (unchanged && verified.get(owner) === digest) return apply(owner, claimed);

    verified.delete(owner);
    const dropped = unchanged ? Promise.resolve() : dropPresent(owner);
    const proven = await verify(token).catch(() => null);
    if (attempts.get(owner) !== attempt) return dropped;
    if (proven === claimed) {
      verified.set(owner, digest);
      await Promise.all([dropped, apply(owner, claimed)]);
      return;
    }
    log("files: this window's sign-in could not be confirmed, so no folder is shared");
    await Promise.all([dropped, apply(owner, null, proven === null ? 'unconfirmed' : undefined)]);
  }

  /** Another person is claimed: whoever was bound is out before that is proven. */
  function dropPresent(owner: number): Promise<void> {
    return apply(owner, null, current(owner) === null ? 'unconfirmed' : undefined);
  }

  /** The window's page went: what is being verified for it no longer counts. */
  function forget(owner: number): void {
    attempts.delete(owner);
    verified.delete(owner);
  }

  return { bind, forget };
}

export interface PrincipalOfBearerDeps {
  /** The sign-in server's. */
  origin: string;
  fetch: typeof fetch;
}

/** Asks the sign-in server whose token it is. Null also for every failure. */
export async function principalOfBearer(
  { origin, fetch }: PrincipalOfBearerDeps,
  token: string,
): Promise<string | null> {
  if (!isSecureApiBase(origin)) return null;
  try {
    const { href } = new URL('/connect/userinfo', origin);
    const response = await sendWithBearer(fetch, 'GET', href, token);
    return response.ok ? parsePrincipal(filesPrincipalFromUserInfo(await response.json())) : null;
  } catch {
    return null;
  }
}
