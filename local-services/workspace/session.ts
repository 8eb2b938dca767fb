/*
 * Signs the person in with an authorization code and keeps an access token fresh for as long as
 * the page is open. A sign-in either leaves the page and comes back, or runs silently in a hidden
 * frame; both make the same kind of request and redeem the code that returns. The session that
 * results holds the person and lends out tokens, renewing them through the hidden frame shortly
 * before they expire. Its calls to the service all go through one method, which asks for the token
 * each time.
 */
import type { DeviceIdentity } from '../../src/bridge/device/contract.ts';
import { filesPrincipalFromUserInfo } from '../../src/bridge/principal-key.ts';

export interface Person {
  name: string;
  email: string;
  organization: string;
  /** As the desktop app knows the person. */
  principal: string;
  identity: DeviceIdentity;
}

interface TokenAnswer {
  access_token: string;
  expires_in: number;
}

const CLIENT_ID = 'corva-chat';
const SCOPE = 'openid profile email dovra';
const SILENT_SIGN_IN_MS = 10_000;
const RENEW_AHEAD_MS = 60_000;
/** What a sign-in needs when it comes back, kept while the sign-in page is open. */
const PENDING = 'pending-sign-in';

/**
 * The order counts: the address of the sign-in service, one space, then that of the API.
 */
const [authUrl = '', apiUrl = ''] =
  document.querySelector<HTMLMetaElement>('meta[name="services"]')?.content.split(' ') ?? [];

/**
 * Derived from what resuming returns, so a new member of the session needs no second declaration.
 */
export type Session = NonNullable<Awaited<ReturnType<typeof resumeSession>>>;

/** The person who is signed in already, or who just came back from the sign-in page. */
export async function resumeSession() {
  // The code in the address goes first, since it can be redeemed only now. The hidden frame is
  // tried only without it.
  let token = (await returnedToken()) ?? (await silentToken());
  if (!token) return null;
  let renewAt = renewalOf(token);
  const person = await personOf(token.access_token);

  async function accessToken(): Promise<string> {
    if (Date.now() >= renewAt) {
      const renewed = await silentToken();
      if (!renewed) throw new Error('You are signed out. Reload the page to sign in again.');
      token = renewed;
      renewAt = renewalOf(renewed);
    }
    // Asserted because the check for null above does not carry over into this inner function.
    return token!.access_token;
  }

  return {
    person,
    accessToken,
    async api(method: string, path: string, body?: unknown, signal?: AbortSignal): Promise<unknown> {
      const answer = await fetch(apiUrl + path, {
        method,
        headers: { Authorization: `Bearer ${await accessToken()}` },
        ...(body !== undefined && { body: JSON.stringify(body) }),
        ...(signal && { signal }),
      });
      // Read as text first, because an answer without a body would make JSON parsing fail.
      const text = await answer.text();
      const value = text ? JSON.parse(text) : null;
      if (!answer.ok) throw new Error(value?.error_description ?? `The service answered ${answer.status}.`);
      return value;
    },
  };
}

/** Leaves for the sign-in page, which comes back with a code. */
export async function signIn(): Promise<void> {
  const request = await authorizeRequest(`${location.origin}/`);
  // Stored before leaving, as the page and its variables are gone on return. Redeeming the code
  // needs the same state, verifier and redirect address.
  sessionStorage.setItem(PENDING, JSON.stringify(request));
  location.assign(request.url);
}

export function signOut(): void {
  location.assign(`${authUrl}/sign-out`);
}

async function returnedToken(): Promise<TokenAnswer | null> {
  const returned = new URLSearchParams(location.search);
  const pending = JSON.parse(sessionStorage.getItem(PENDING) ?? 'null');
  // Used up on the first look, so a reload does not try to redeem the same code again.
  sessionStorage.removeItem(PENDING);
  // Takes the code out of the address, and so has to come after the parameters were read.
  history.replaceState(null, '', location.pathname);
  return pending && redeem(returned, pending);
}

/** Asks in a hidden frame, which lands back on this origin with a code or without one. */
async function silentToken(): Promise<TokenAnswer | null> {
  const request = await authorizeRequest(`${location.origin}/signed-in.html`, 'none');
  const frame = document.createElement('iframe');
  frame.hidden = true;
  frame.src = request.url;
  // Settled by whichever comes first, the frame's load or ten seconds; the later one has no
  // effect. If the frame stops on another origin, reading its address throws and the timer
  // decides.
  const landed = new Promise<string>(resolve => {
    frame.onload = () => resolve(frame.contentWindow?.location.search ?? '');
    setTimeout(resolve, SILENT_SIGN_IN_MS, '');
  });
  document.body.append(frame);
  const search = await landed.finally(() => frame.remove());
  return redeem(new URLSearchParams(search), request);
}

interface AuthorizeRequest {
  url: string;
  redirectUri: string;
  state: string;
  verifier: string;
}

async function authorizeRequest(redirectUri: string, prompt?: 'none'): Promise<AuthorizeRequest> {
  const [state, nonce, verifier] = [randomText(), randomText(), randomText()];
  // Only this hash travels with the first request. The verifier itself follows when the code is
  // redeemed, which ties the two requests together.
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(verifier));
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: CLIENT_ID,
    redirect_uri: redirectUri,
    scope: SCOPE,
    code_challenge: base64url(new Uint8Array(digest)),
    code_challenge_method: 'S256',
    state,
    nonce,
    ...(prompt && { prompt }),
  });
  return { url: `${authUrl}/connect/authorize?${query}`, redirectUri, state, verifier };
}

/**
 * Gives null for a missing code, a state that differs from the request's, or a refusal by the
 * service. Callers read each of these as not signed in.
 */
async function redeem(returned: URLSearchParams, request: AuthorizeRequest): Promise<TokenAnswer | null> {
  const code = returned.get('code');
  if (!code || returned.get('state') !== request.state) return null;
  const answer = await fetch(`${authUrl}/connect/token`, {
    method: 'POST',
    body: new URLSearchParams({
      grant_type: 'authorization_code',
      code,
      code_verifier: request.verifier,
      redirect_uri: request.redirectUri,
      client_id: CLIENT_ID,
    }),
  });
  return answer.ok ? answer.json() : null;
}

/**
 * The answer must name a user and a customer. Without them this throws, and no session comes
 * about.
 */
async function personOf(accessToken: string): Promise<Person> {
  const answer = await fetch(`${authUrl}/connect/userinfo`, {
    headers: { Authorization: `Bearer ${accessToken}` },
  });
  const info = await answer.json();
  return {
    name: info.name,
    email: info.email,
    organization: info.customer.name,
    principal: filesPrincipalFromUserInfo(info) ?? '',
    identity: { userId: info.user.id, customerId: info.customer.id },
  };
}

/**
 * A token valid for 3600 seconds is renewed from 3,540,000 ms after its arrival, one minute before
 * its end.
 */
const renewalOf = (token: TokenAnswer) => Date.now() + token.expires_in * 1000 - RENEW_AHEAD_MS;

/**
 * 32 random bytes become 43 characters.
 */
function randomText(): string {
  return base64url(crypto.getRandomValues(new Uint8Array(32)));
}

/**
 * The padding has no entry in the table and vanishes. The bytes 251 and 255 give "+/8=" and end up
 * as "-_8".
 */
function base64url(bytes: Uint8Array): string {
  return btoa(String.fromCharCode(...bytes)).replace(/[+/=]/g, sign => ({ '+': '-', '/': '_' })[sign] ?? '');
}
