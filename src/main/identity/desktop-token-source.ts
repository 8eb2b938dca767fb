import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { createKeyedSingleFlight } from '../../foundation/async/single-flight.ts';
import { timeLimit } from '../../foundation/async/time-limit.ts';
import { REQUEST_TIMEOUT_MS } from '../../foundation/http/bearer-requests.ts';
import { isDeadlineFailure } from '../../foundation/http/http-error.ts';
import type { Cookie } from '../../platform/contract.ts';
import { type DesktopToken, identityOf, tokenExpiresAt } from './access-token.ts';
import { DEVICE_COOKIE, SESSION_COOKIE } from './auth-cookies.ts';
import type { RefreshTokenStore } from './refresh-token-store.ts';
import {
  createTokenMinting,
  type Minted,
  type NotMinted,
  SIGNED_OUT,
  type TokenMintingDeps,
  UNREACHABLE,
} from './token-minting.ts';

export interface DesktopTokenSourceDeps extends TokenMintingDeps {
  refreshTokens: RefreshTokenStore;
  /** The cookies that the page's session holds for the authorization server. */
  authCookies(): Promise<Pick<Cookie, 'name' | 'value'>[]>;
  now?: () => number;
}

/** A token, or a sentence for the person. */
export type TokenAnswer = DesktopToken | NotMinted;

const REFRESH_AHEAD_MS = 60_000;
/** A request that was under way while newer tokens came can still be sent again. */
const RECOGNIZED_BEARERS = 4;

/**
 * Access tokens of the app itself, apart from those of the page. They follow the page's session: when it ends,
 * changes or becomes another person's, the app's tokens go too.
 */
export function createDesktopTokenSource(deps: DesktopTokenSourceDeps) {
  const { refreshTokens, authCookies, now = Date.now, timeoutMs = REQUEST_TIMEOUT_MS } = deps;
  const minting = createTokenMinting(deps);
  const oneMint = createKeyedSingleFlight<TokenAnswer, number>();
  let kept: { token: DesktopToken; until: number } | null = null;
  let issued: string[] = [];
  /** Raised by `forget`: a token that was on its way then is not kept. */
  let keepGeneration = 0;
  /** Raised by `signOut`: a token that was on its way then is nobody's. */
  let epoch = 0;
  /** Whom the tokens are for: the last person that any window had. */
  let person: string | null = null;

  async function token(): Promise<TokenAnswer> {
    if (kept && now() < kept.until) return kept.token;
    kept = null;
    const current = epoch;
    return oneMint(current, () => mint(current));
  }

  async function mint(startedIn: number): Promise<TokenAnswer> {
    const generation = keepGeneration;
    const stored = refreshTokens.read();
    const minted = stored === null ? await signInForDevice() : await renewOrReplace(stored, startedIn);
    if ('error' in minted) return minted;
    if (epoch !== startedIn) {
      if (minted.refreshToken) minting.revoke(minted.refreshToken);
      return { error: SIGNED_OUT };
    }
    if (minted.refreshToken) refreshTokens.write(minted.refreshToken);
    const { accessToken } = minted.token;
    issued = [accessToken, ...issued].slice(0, RECOGNIZED_BEARERS);
    const expiresAt = tokenExpiresAt(accessToken);
    if (expiresAt !== null && keepGeneration === generation) {
      kept = { token: minted.token, until: expiresAt - REFRESH_AHEAD_MS };
    }
    return minted.token;
  }

  /** A refresh token is of use only with the device cookie that its renewal must name. */
  async function signInForDevice(): Promise<Minted | NotMinted> {
    const minted = await minting.signInSilently();
    if ('error' in minted || !minted.refreshToken) return minted;
    if ((await cookieJar())?.get(DEVICE_COOKIE)) return minted;
    minting.revoke(minted.refreshToken);
    return { ...minted, refreshToken: null };
  }

  async function renewOrReplace(refreshToken: string, startedIn: number): Promise<Minted | NotMinted> {
    const jar = await cookieJar();
    if (!jar) return { error: UNREACHABLE };
    if (!jar.has(SESSION_COOKIE)) {
      if (epoch === startedIn) signOut();
      return { error: SIGNED_OUT };
    }
    const deviceId = jar.get(DEVICE_COOKIE);
    const renewed = deviceId ? await minting.renew(refreshToken, deviceId) : null;
    if (renewed && renewed !== 'spent') return renewed;

    if (refreshTokens.read() === refreshToken) refreshTokens.write(null);
    if (renewed !== 'spent') minting.revoke(refreshToken);
    return signInForDevice();
  }

  /** Null when the cookies cannot be read, which is not the same as none. */
  async function cookieJar(): Promise<Map<string, string> | null> {
    try {
      const cookies = await boundedCall(authCookies, timeoutMs, 'reading the sign-in cookies');
      return new Map(cookies.map(({ name, value }) => [name, value]));
    } catch {
      return null;
    }
  }

  function forget(): void {
    kept = null;
    keepGeneration++;
  }

  function signOut(): void {
    forget();
    epoch++;
    const stored = refreshTokens.read();
    refreshTokens.write(null);
    if (stored !== null) minting.revoke(stored);
  }

  function principalChanged(before: string | null, after: string | null): void {
    if (before === after) return;
    // A window has nobody while its new person is being confirmed, and other windows follow to them later.
    const replaced = person ?? before;
    person = after ?? replaced;
    if (replaced !== null && replaced !== person) signOut();
    else forget();
  }

  /** Sends a request, and once more with a new token when the service no longer takes the one it carried. */
  async function fetchWithRetry(url: string, options: RequestInit = {}): Promise<Response> {
    const first = await deps.fetch(url, options);
    const sent = first.status === 401 ? ownBearerOf(options) : null;
    if (!sent) return first;
    forgetIfKept(sent);

    const renewed = await token();
    if ('error' in renewed || renewed.accessToken === sent || !isOfSamePerson(sent, renewed)) return first;
    const signal = retrySignal(options.signal);
    if (signal === 'stopped') return first;

    void first.body?.cancel().catch(() => {});
    const headers = new Headers(options.headers);
    headers.set('Authorization', `Bearer ${renewed.accessToken}`);
    const second = await deps.fetch(url, { ...options, headers, signal });
    if (second.status === 401) forgetIfKept(renewed.accessToken);
    return second;
  }

  function ownBearerOf({ headers }: RequestInit): string | null {
    const bearer = /^Bearer (.+)$/.exec(new Headers(headers).get('Authorization') ?? '')?.[1];
    return bearer !== undefined && issued.includes(bearer) ? bearer : null;
  }

  function forgetIfKept(accessToken: string): void {
    if (kept?.token.accessToken === accessToken) forget();
  }

  /** The second request has its own time; only a caller who gave up ends it, or keeps it from starting. */
  function retrySignal(given: AbortSignal | null | undefined): AbortSignal | null | 'stopped' {
    if (!given) return null;
    if (!given.aborted) return timeLimit(timeoutMs, given);
    return isDeadlineFailure(given.reason) ? timeLimit(timeoutMs) : 'stopped';
  }

  return Object.assign(token, { forget, signOut, principalChanged, fetch: fetchWithRetry });
}

function isOfSamePerson(accessToken: string, { userId, customerId }: DesktopToken): boolean {
  const person = identityOf(accessToken);
  return person?.userId === userId && person.customerId === customerId;
}
