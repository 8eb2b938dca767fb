import { type HttpFetch, REQUEST_TIMEOUT_MS } from '../../foundation/http/bearer-requests.ts';
import { isRetryableStatus } from '../../foundation/http/http-error.ts';
import { isSecureApiBase } from '../../foundation/http/secure-origin.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { type DesktopToken, identityOf } from './access-token.ts';
import {
  authorizationCodeGrantForm,
  buildConnectAuthorizePath,
  FORM_HEADERS,
  newCodeVerifier,
  newState,
  refreshTokenGrantForm,
  tokenRevocationForm,
} from './oauth-requests.ts';
import type { SessionAnswer } from './session-request.ts';

export const SIGNED_OUT = 'Sign in to Larkpin in this app again so it can register this computer.';
export const UNREACHABLE = 'The desktop app could not reach the sign-in service. Try again.';
export const NOT_SECURE = 'This app is not set up with a secure address for signing in.';

const DESKTOP_CLIENT_ID = 'corva-desktop';
const DESKTOP_SCOPE = 'openid offline_access desktop';
const DESKTOP_REDIRECT = 'com.corvanta.larkpin:/oauth';

export interface TokenMintingDeps {
  /** The origin of the authorization server. */
  signInOrigin: string;
  /** A GET with the cookies of the page's session. */
  authorize(url: string): Promise<SessionAnswer>;
  fetch: HttpFetch;
  timeoutMs?: number;
}

export interface Minted {
  token: DesktopToken;
  refreshToken: string | null;
}

/** A sentence for the person. */
export interface NotMinted {
  error: string;
}

/** The requests that give the desktop app its tokens and take them back. None of them throws. */
export function createTokenMinting(deps: TokenMintingDeps) {
  const { signInOrigin, authorize, fetch, timeoutMs = REQUEST_TIMEOUT_MS } = deps;
  const isSecure = isSecureApiBase(signInOrigin);

  /** Asks for a code as the person whom the page's session cookie names, without showing anything. */
  async function signInSilently(): Promise<Minted | NotMinted> {
    if (!isSecure) return { error: NOT_SECURE };
    const verifier = newCodeVerifier();
    const state = newState();
    const path = buildConnectAuthorizePath({
      clientId: DESKTOP_CLIENT_ID,
      redirectUri: DESKTOP_REDIRECT,
      scope: DESKTOP_SCOPE,
      verifier,
      state,
      prompt: 'none',
    });
    const answer = await authorize(signInOrigin + path).catch(() => null);
    if (!answer || 'error' in answer) return { error: UNREACHABLE };
    if ('status' in answer) return { error: isRetryableStatus(answer.status) ? UNREACHABLE : SIGNED_OUT };

    const code = codeFrom(answer.redirectTo, state);
    if (!code) return { error: SIGNED_OUT };
    const grant = { code, verifier, redirectUri: DESKTOP_REDIRECT, clientId: DESKTOP_CLIENT_ID };
    return mintedFrom(await post('/connect/token', authorizationCodeGrantForm(grant)));
  }

  /** "spent" when the service will never take this refresh token again. */
  async function renew(refreshToken: string, deviceId: string): Promise<Minted | NotMinted | 'spent'> {
    if (!isSecure) return { error: NOT_SECURE };
    const form = refreshTokenGrantForm(refreshToken, DESKTOP_CLIENT_ID);
    const answer = await post('/connect/token', form, { 'X-Device-Id': deviceId });
    return answer && isSpent(answer) ? 'spent' : mintedFrom(answer);
  }

  /** Best effort: nobody waits for it. */
  function revoke(refreshToken: string): void {
    if (isSecure) void post('/connect/revocation', tokenRevocationForm(refreshToken, DESKTOP_CLIENT_ID));
  }

  /** Null when there was no whole answer. */
  async function post(path: string, form: string, headers: Record<string, string> = {}) {
    try {
      const response = await fetch(signInOrigin + path, {
        method: 'POST',
        headers: { ...FORM_HEADERS, ...headers },
        body: form,
        redirect: 'manual',
        signal: AbortSignal.timeout(timeoutMs),
      });
      return { status: response.status, ok: response.ok, fields: fieldsIn(await response.text()) };
    } catch {
      return null;
    }
  }

  return { signInSilently, renew, revoke };
}

interface ServiceAnswer {
  status: number;
  ok: boolean;
  fields: Record<string, unknown>;
}

function codeFrom(location: string, state: string): string | null {
  if (!location.startsWith(`${DESKTOP_REDIRECT}?`)) return null;
  const query = new URLSearchParams(location.slice(DESKTOP_REDIRECT.length));
  return query.get('state') === state ? query.get('code') : null;
}

function isSpent({ status, fields: { error } }: ServiceAnswer): boolean {
  return (status === 400 || status === 401) && (error === 'invalid_grant' || error === 'unauthorized_client');
}

function mintedFrom(answer: ServiceAnswer | null): Minted | NotMinted {
  if (!answer) return { error: UNREACHABLE };
  const { status, ok, fields } = answer;
  if (!ok) return { error: isRetryableStatus(status) ? UNREACHABLE : SIGNED_OUT };
  const { access_token: accessToken, refresh_token: refreshToken } = fields;
  const identity = typeof accessToken === 'string' && identityOf(accessToken);
  if (!identity) return { error: SIGNED_OUT };
  return {
    token: { accessToken, ...identity },
    refreshToken: typeof refreshToken === 'string' && refreshToken !== '' ? refreshToken : null,
  };
}

function fieldsIn(body: string): Record<string, unknown> {
  try {
    const fields: unknown = JSON.parse(body);
    return isRecord(fields) ? fields : {};
  } catch {
    return {};
  }
}
