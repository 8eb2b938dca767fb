import { createHash, randomBytes } from 'node:crypto';

/** What the app says to the authorization server (OAuth 2 with PKCE). The order of fields is part of its contract. */

export interface AuthorizeRequest {
  clientId: string;
  redirectUri: string;
  scope: string;
  verifier: string;
  state: string;
  prompt?: 'none';
}

/** Relative, so that it can also be the return address of another sign-in page of the same origin. */
export function buildConnectAuthorizePath(request: AuthorizeRequest): string {
  const { clientId, redirectUri, scope, verifier, state, prompt } = request;
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    state,
    nonce: randomText(),
    ...(prompt && { prompt }),
  });
  return `/connect/authorize?${query}`;
}

export function authorizationCodeGrantForm(grant: {
  code: string;
  verifier: string;
  redirectUri: string;
  clientId: string;
}): string {
  return formText({
    grant_type: 'authorization_code',
    code: grant.code,
    code_verifier: grant.verifier,
    redirect_uri: grant.redirectUri,
    client_id: grant.clientId,
  });
}

export function refreshTokenGrantForm(refreshToken: string, clientId: string): string {
  return formText({ grant_type: 'refresh_token', refresh_token: refreshToken, client_id: clientId });
}

export function tokenRevocationForm(refreshToken: string, clientId: string): string {
  return formText({ token: refreshToken, token_type_hint: 'refresh_token', client_id: clientId });
}

export const FORM_HEADERS = { 'Content-Type': 'application/x-www-form-urlencoded' } as const;

/** What proves that the one who redeems a code is the one who asked for it. */
export const newCodeVerifier = () => randomText(64);
/** Ties an answer to the request that it belongs to. */
export const newState = () => randomText();

const randomText = (bytes = 32) => randomBytes(bytes).toString('base64url');
const formText = (fields: Record<string, string>) => new URLSearchParams(fields).toString();
