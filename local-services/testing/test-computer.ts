/*
 * Plays the two clients of the services over HTTP: a browser that signs a person in and obtains
 * tokens, and a computer that proves itself with an Ed25519 key. A browser's access token
 * registers the computer; from then on the computer signs nonces to open its call stream and uses
 * the connection token from that stream. Requests are built valid by default, and `changes`
 * overrides single fields, so that a test can spoil just one of them. Most methods return the raw
 * response, since refusals are checked as well.
 */
import { createHash, generateKeyPairSync, type KeyObject, randomBytes, sign } from 'node:crypto';
import { createParser, type EventSourceMessage } from 'eventsource-parser';
import type { LocalServices } from '../create-local-services.ts';

const base64url = (bytes: Buffer) => bytes.toString('base64url');

/** A browser of one person: keeps its cookies, follows no redirect by itself. */
export function createTestBrowser({ urls }: LocalServices) {
  const cookies = new Map<string, string>();

  // Resolves paths against the authorization server. Redirects are left to the caller, because
  // codes and errors stand in the `Location` header.
  async function request(url: string, options: RequestInit = {}): Promise<Response> {
    const cookie = [...cookies].map(([name, value]) => `${name}=${value}`).join('; ');
    const headers = { ...(options.headers as Record<string, string>), cookie };
    const answer = await fetch(new URL(url, urls.auth), { ...options, headers, redirect: 'manual' });
    for (const line of answer.headers.getSetCookie()) {
      // Takes "a=b; Path=/" as name "a" and value "b" and ignores the attributes, expiry included.
      // An empty value removes the cookie.
      const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(line) ?? [];
      if (value) cookies.set(name, value);
      else cookies.delete(name);
    }
    return answer;
  }

  // A `URLSearchParams` body makes `fetch` set the form content type by itself.
  const post = (url: string, form: Record<string, string>, headers: Record<string, string> = {}) =>
    request(url, { method: 'POST', body: new URLSearchParams(form), headers });

  function signIn(person: string) {
    return post('/sign-in', { person, returnUrl: '/connect/authorize?' });
  }

  /** Asks for a code; answers where the browser is sent, and the verifier that redeems the code. */
  async function authorize(changes: Record<string, string> = {}) {
    // 64 bytes give 86 characters, within the 43 to 128 that PKCE allows. The request carries only
    // the SHA-256 hash; the verifier itself is shown when the code is redeemed.
    const verifier = base64url(randomBytes(64));
    const query = new URLSearchParams({
      response_type: 'code',
      client_id: 'corva-desktop',
      redirect_uri: 'com.corvanta.larkpin:/oauth',
      scope: 'openid offline_access desktop',
      code_challenge: base64url(createHash('sha256').update(verifier).digest()),
      code_challenge_method: 'S256',
      state: 'state-1',
      nonce: 'nonce-1',
      prompt: 'none',
      ...changes,
    });
    const answer = await request(`/connect/authorize?${query}`);
    const location = answer.headers.get('location') ?? '';
    // Without a location there is no second part, and the parameters are simply empty.
    const returned = new URLSearchParams(location.split('?')[1]);
    return { status: answer.status, location, returned, verifier };
  }

  // Client and address must repeat those of `authorize`, so whoever changes them there must pass
  // the same changes here.
  function redeem(code: string, verifier: string, changes: Record<string, string> = {}) {
    return post('/connect/token', {
      grant_type: 'authorization_code',
      code,
      code_verifier: verifier,
      redirect_uri: 'com.corvanta.larkpin:/oauth',
      client_id: 'corva-desktop',
      ...changes,
    });
  }

  /** An access token of the client, by default the desktop app's. */
  async function token(changes: Record<string, string> = {}): Promise<string> {
    const { returned, verifier } = await authorize(changes);
    const answer = await redeem(returned.get('code') ?? '', verifier, changes);
    return ((await answer.json()) as { access_token: string }).access_token;
  }

  return { cookies, request, post, signIn, authorize, redeem, token };
}

/** A computer with a key of its own, as the API sees it. */
export function createTestComputer({ urls }: LocalServices, owner: { customerId: number; userId: number }) {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  // The `x` of the JWK is the bare 32-byte key. The id is its SHA-256 hash in hex, and
  // registration sends only the key, so the server must derive the same id for the paths below to
  // work.
  const raw = Buffer.from(publicKey.export({ format: 'jwk' }).x!, 'base64url');
  const id = createHash('sha256').update(raw).digest('hex');
  const base = `${urls.api}/v1/devices/${id}`;
  const ownerHeaders: Record<string, string> = {
    'X-Larkpin-Customer': String(owner.customerId),
    'X-Larkpin-User': String(owner.userId),
  };
  // The algorithm is null because Ed25519 brings its own hashing.
  const signed = (text: string, key: KeyObject = privateKey) =>
    base64url(sign(null, Buffer.from(text), key) as Buffer);

  async function challenge(token: string): Promise<string> {
    const answer = await api('POST', '/v1/devices/challenges', { Authorization: `Bearer ${token}` });
    return ((await answer.json()) as { value: string }).value;
  }

  // A changed challenge is signed as given, so it fails only for its own sake; a changed signature
  // or key replaces the finished field.
  async function register(token: string, changes: Record<string, string> = {}): Promise<Response> {
    const value = changes.challenge ?? (await challenge(token));
    const body = JSON.stringify({
      publicKey: base64url(raw),
      challenge: value,
      signature: signed(`larkpin-device-register-v1\n${value}`),
      ...changes,
    });
    return api('POST', '/v1/devices', { Authorization: `Bearer ${token}` }, body);
  }

  async function nonce(): Promise<string> {
    return ((await (await api('POST', `${base}/nonces`, {})).json()) as { value: string }).value;
  }

  /** The request for the call stream; a header that is changed to "" is left out. */
  async function openStream(changes: Record<string, string> = {}): Promise<Response> {
    // `||` also covers an empty header: a nonce is still fetched for the signature, while the
    // header itself is left out below.
    const value = changes['X-Larkpin-Nonce'] || (await nonce());
    // The prefix differs from that of the registration, so a signature for one can't serve for the
    // other.
    const signature = signed(`larkpin-device-connect-v1\n${id}\n${value}`);
    const headers = {
      ...ownerHeaders,
      'X-Larkpin-Nonce': value,
      'X-Larkpin-Signature': signature,
      ...changes,
    };
    const given = Object.entries(headers).filter(([, text]) => text !== '');
    return api('GET', `${base}/calls`, Object.fromEntries(given));
  }

  /** Connects, and hands out the stream's events one by one. */
  async function connect(changes: Record<string, string> = {}) {
    const answer = await openStream(changes);
    const events = eventsOf(answer);
    // The first event holds the connection token and is used up here, so the caller's first `next`
    // gives a call or notice.
    const { data } = await events.next();
    const { connectionToken } = JSON.parse(data);
    const send = (method: string, path: string, body?: string, more: Record<string, string> = {}) =>
      api(method, base + path, { ...ownerHeaders, 'X-Larkpin-Connection': connectionToken, ...more }, body);
    return { ...events, send };
  }

  // An absolute URL ignores the base, so both full device addresses and plain paths work.
  function api(method: string, url: string, headers: Record<string, string>, body?: string) {
    return fetch(new URL(url, urls.api), { method, headers, ...(body !== undefined && { body }) });
  }

  return { id, signed, challenge, register, nonce, openStream, connect };
}

function eventsOf(answer: Response) {
  // One chunk may complete several events or none, so finished events queue here until they're
  // asked for.
  const waiting: EventSourceMessage[] = [];
  const parser = createParser({ onEvent: event => waiting.push(event) });
  const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
  return {
    // Has no time limit: if no event comes, it waits until the stream ends or the test runs out of
    // time.
    async next(): Promise<EventSourceMessage> {
      while (waiting.length === 0) {
        const { value, done } = await reader.read();
        if (done) throw new Error('The stream ended.');
        parser.feed(value);
      }
      return waiting.shift()!;
    },
    end: () => reader.cancel(),
  };
}
