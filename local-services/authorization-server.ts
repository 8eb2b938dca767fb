/*
 * Signs people in with a cookie session and turns that session into tokens. Without a session, the
 * authorize step sends the browser to the sign-in page, whose form starts one and leads back to
 * the same authorize request. That request then yields a short-lived code, which the token
 * endpoint trades for an access token and, if the scope asks for it, a refresh token. Codes stay
 * in memory, while sessions and refresh tokens live in the shared kept state and need a save after
 * a change. Refresh tokens remember their session, so ending it ends them too.
 */
import { createHash } from 'node:crypto';
import { ACCESS_TOKEN_SECONDS, type AccessTokens } from './access-tokens.ts';
import { type Kept, type RefreshGrant, randomToken } from './kept-state.ts';
import { INVITATIONS, PEOPLE, type Person, personNamed } from './people.ts';
import { ROUTES } from './routes.ts';
import { signInPage } from './sign-in-page.ts';
import { type Handlers, json, Refused, redirect, type WebAnswer, type WebRequest } from './web-server.ts';

interface Client {
  scopes: readonly string[];
  mayReturnTo(redirectUri: string): boolean;
}

/**
 * Holds the whole person, where a stored grant holds only the key; redeemCode swaps the key back
 * in before it asks for tokens.
 */
interface Code extends Omit<RefreshGrant, 'person'> {
  person: Person;
  redirectUri: string;
  challenge: string;
  expiresAt: number;
}

/**
 * Milliseconds, to be added to Date.now(); the cookie lifetimes below are in seconds, as Max-Age
 * wants them.
 */
const CODE_LIFETIME_MS = 60_000;
const SESSION_SECONDS = 30 * 24 * 60 * 60;
const DEVICE_COOKIE_SECONDS = 400 * 24 * 60 * 60;
/**
 * A SHA-256 digest has 32 bytes, or 256 bits; at 6 bits a character, base64url without padding
 * takes 43 characters.
 */
const S256_CHALLENGE = /^[A-Za-z0-9_-]{43}$/;

export interface AuthorizationServerDeps {
  kept: Kept;
  tokens: AccessTokens;
  /**
   * A function, because the workspace gets its address only once its server listens, after this
   * one was created.
   */
  workspaceUrl(): string;
}

/** Signs people in, and gives the workspace and the desktop app their tokens (OAuth 2 codes with PKCE). */
export function createAuthorizationServer({ kept, tokens, workspaceUrl }: AuthorizationServerDeps): Handlers {
  const { state, save } = kept;
  // Not part of the kept state, so a restart voids codes that were not redeemed yet.
  const codes = new Map<string, Code>();

  // Keyed by client_id. The scopes are the most that a client may ask for, not what it gets by
  // default.
  const clients: Record<string, Client> = {
    /** The workspace page. */
    'corva-chat': {
      scopes: ['openid', 'profile', 'email', 'dovra'],
      // Only the origin has to match, so the path is free. canParse comes first because new URL
      // throws on text that is no address.
      mayReturnTo: uri => URL.canParse(uri) && new URL(uri).origin === workspaceUrl(),
    },
    /** The desktop app's own tokens, taken silently beside the page's session. */
    'corva-desktop': {
      scopes: ['openid', 'offline_access', 'desktop'],
      mayReturnTo: uri => uri === 'com.corvanta.larkpin:/oauth',
    },
    /** A sign-in that ran in the system's browser, on its way back into the app. */
    'corva-desktop-signin': {
      scopes: ['openid'],
      // The port may vary, but scheme, host and path are fixed, and the anchors allow nothing
      // before or after them.
      mayReturnTo: uri => /^http:\/\/127\.0\.0\.1:\d{1,5}\/callback$/.test(uri),
    },
  };

  // ── Sessions ──────────────────────────────────────────────────────────────────────────────────────────

  function sessionPerson({ cookies }: WebRequest): Person | null {
    return personNamed(state.sessions[cookies.connect_session ?? '']);
  }

  /** The cookies that sign a browser in. It keeps the device cookie it has. */
  function startSession(request: WebRequest, person: Person): { 'Set-Cookie': string[] } {
    // The browser's earlier session goes first, with its refresh tokens, so that none of them
    // outlives a change of person.
    endSession(request);
    const session = randomToken();
    state.sessions[session] = person.key;
    save();
    // Refresh grants are tied to this id, so it stays the same from one sign-in to the next.
    const device = request.cookies.device_id || randomToken();
    return {
      'Set-Cookie': [
        cookie('connect_session', session, SESSION_SECONDS),
        cookie('device_id', device, DEVICE_COOKIE_SECONDS),
      ],
    };
  }

  function endSession({ cookies }: WebRequest): void {
    const session = cookies.connect_session ?? '';
    delete state.sessions[session];
    // Object.entries takes a snapshot, so deleting inside the loop is fine. Renewed tokens are
    // found as well, since each carries on the session of the one before it.
    for (const [token, grant] of Object.entries(state.refreshTokens)) {
      if (grant.session === session) delete state.refreshTokens[token];
    }
    save();
  }

  // ── Codes ─────────────────────────────────────────────────────────────────────────────────────────────

  function authorize(request: WebRequest): WebAnswer {
    const asked = request.url.searchParams;
    const clientId = asked.get('client_id') ?? '';
    const redirectUri = asked.get('redirect_uri') ?? '';
    // hasOwn keeps inherited names such as "constructor" from passing as a client.
    const client = Object.hasOwn(clients, clientId) ? clients[clientId] : undefined;
    // Only an address of the client's own may be told anything, even a refusal.
    if (!client?.mayReturnTo(redirectUri)) {
      throw new Refused(400, 'invalid_request', 'Unknown client, or an address that is not its own.');
    }
    // From here on the address is known to be the client's, so refusals travel back to it by
    // redirect, together with the state it sent.
    const returnWith = (answer: Record<string, string>) =>
      redirect(`${redirectUri}?${new URLSearchParams({ ...answer, state: asked.get('state') ?? '' })}`);

    const scope = asked.get('scope') ?? '';
    const challenge = asked.get('code_challenge') ?? '';
    const isWellFormed =
      asked.get('response_type') === 'code' &&
      asked.get('code_challenge_method') === 'S256' &&
      S256_CHALLENGE.test(challenge) &&
      Boolean(asked.get('state') && asked.get('nonce'));
    if (!isWellFormed) return returnWith({ error: 'invalid_request' });
    // An empty scope splits into one empty part, which no client lists, so it is refused as
    // invalid_scope; so are two spaces in a row.
    if (!scope.split(' ').every(part => client.scopes.includes(part))) {
      return returnWith({ error: 'invalid_scope' });
    }

    const person = sessionPerson(request);
    if (!person) {
      // A silent request must not end on a page that waits for a person, so the client gets an
      // error to act on.
      if (asked.get('prompt') === 'none') return returnWith({ error: 'login_required' });
      // Path and query are kept whole, so that the browser repeats this very request once it has a
      // session.
      const returnUrl = request.url.pathname + request.url.search;
      return redirect(`/sign-in?${new URLSearchParams({ returnUrl })}`);
    }
    const code = randomToken();
    // Session and device cookie are noted now, because the grant takes them from the code and not
    // from the request that redeems it.
    codes.set(code, {
      person,
      clientId,
      redirectUri,
      scope,
      challenge,
      session: request.cookies.connect_session ?? '',
      deviceCookie: request.cookies.device_id ?? '',
      expiresAt: Date.now() + CODE_LIFETIME_MS,
    });
    return returnWith({ code });
  }

  function redeemCode(request: WebRequest, form: URLSearchParams): WebAnswer {
    const given = form.get('code') ?? '';
    const code = codes.get(given);
    // Gone before anything is checked: a failed attempt uses the code up just as a successful one
    // does.
    codes.delete(given);
    const challenge = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    // The verifier's hash must equal the challenge given at the start, which ties both requests to
    // one client. A code issued at 0 ms still works at 60,000 ms and fails at 60,001.
    if (
      !code ||
      code.expiresAt < Date.now() ||
      code.clientId !== form.get('client_id') ||
      code.redirectUri !== form.get('redirect_uri') ||
      code.challenge !== challenge
    ) {
      throw new Refused(400, 'invalid_grant', 'The code is unknown, used, expired or not for this client.');
    }
    const answer = tokenAnswer({ ...code, person: code.person.key }, code.person);
    // The other clients are done here. This sign-in took place in the system's browser, so the app
    // needs a session of its own, and the cookies below bring it.
    if (code.clientId !== 'corva-desktop-signin') return answer;
    if (request.headers['x-corvanta-desktop-session'] !== '1') {
      throw new Refused(400, 'invalid_request', 'This sign-in is for the desktop app.');
    }
    return { ...answer, headers: { ...answer.headers, ...startSession(request, code.person) } };
  }

  // ── Tokens ────────────────────────────────────────────────────────────────────────────────────────────

  /** Every refresh token works once: its answer brings the next one. */
  function redeemRefreshToken({ headers }: WebRequest, form: URLSearchParams): WebAnswer {
    const token = form.get('refresh_token') ?? '';
    const grant = state.refreshTokens[token];
    const person = personNamed(grant?.person);
    // For an unknown token the left side compares undefined with a string or null, which is false,
    // so grant.deviceCookie is not read.
    const belongs =
      grant?.clientId === form.get('client_id') && grant.deviceCookie === headers['x-device-id'];
    if (!grant || !person || !belongs) {
      throw new Refused(400, 'invalid_grant', 'The refresh token is unknown, used or not for this device.');
    }
    // Deleted only after the checks, so a refused attempt leaves the token usable. No save is
    // needed here: grants are stored only for offline_access, and for that scope tokenAnswer saves
    // both changes at once.
    delete state.refreshTokens[token];
    return tokenAnswer(grant, person);
  }

  // Serves both grant types. It picks out the four fields it needs, so the extra ones of a spread
  // code do not reach the stored grant.
  function tokenAnswer(grant: RefreshGrant, person: Person): WebAnswer {
    const { clientId, scope, deviceCookie, session } = grant;
    const answer: Record<string, string | number> = {
      access_token: tokens.issue(person, clientId, scope),
      token_type: 'Bearer',
      expires_in: ACCESS_TOKEN_SECONDS,
      scope,
    };
    if (scope.split(' ').includes('offline_access')) {
      const refreshToken = randomToken();
      state.refreshTokens[refreshToken] = { person: person.key, clientId, scope, deviceCookie, session };
      answer.refresh_token = refreshToken;
      save();
    }
    return json(answer);
  }

  // ── Sign-in pages ─────────────────────────────────────────────────────────────────────────────────────

  async function signInWith(request: WebRequest, people: readonly Person[]): Promise<WebAnswer> {
    const form = new URLSearchParams(await request.text());
    // Looked up only among the people that this page offers, so a provider's form cannot sign in
    // somebody from elsewhere.
    const person = people.find(({ key }) => key === form.get('person'));
    if (!person) throw new Refused(400, 'invalid_request', 'Nobody of that name can sign in here.');
    // Arguments run from left to right: a bad return address throws before a session is started.
    return redirect(ownReturnUrl(form.get('returnUrl')), startSession(request, person));
  }

  // The provider choice depends on being given the very PEOPLE array; a filtered copy does not
  // count, even with the same members.
  const showSignIn = (request: WebRequest, people: readonly Person[], title: string): WebAnswer => ({
    status: 200,
    headers: { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' },
    body: signInPage({
      title,
      people,
      returnUrl: ownReturnUrl(request.url.searchParams.get('returnUrl')),
      workspaceUrl: workspaceUrl(),
      offersProviders: people === PEOPLE,
    }),
  });

  /** Only the authorize path of this server follows a sign-in; anything else could lead anywhere. */
  function ownReturnUrl(url: string | null): string {
    // A missing address falls through to the refusal, as does a full URL, since the text must
    // begin with this path.
    if (url?.startsWith('/connect/authorize?')) return url;
    throw new Refused(400, 'invalid_request', 'A sign-in returns to "/connect/authorize" only.');
  }

  return {
    [ROUTES.authorize]: authorize,

    async [ROUTES.token](request) {
      const form = new URLSearchParams(await request.text());
      if (form.get('grant_type') === 'authorization_code') return redeemCode(request, form);
      if (form.get('grant_type') === 'refresh_token') return redeemRefreshToken(request, form);
      throw new Refused(400, 'unsupported_grant_type', 'Only codes and refresh tokens are taken.');
    },

    /** Answers the same whether the token existed or not. */
    async [ROUTES.revocation](request) {
      const form = new URLSearchParams(await request.text());
      const token = form.get('token') ?? '';
      // A client can revoke only its own tokens; an unknown token matches nothing.
      if (state.refreshTokens[token]?.clientId === form.get('client_id')) {
        delete state.refreshTokens[token];
        save();
      }
      return { status: 200 };
    },

    [ROUTES.userInfo](request) {
      const person = tokens.bearerOf(request, 'openid');
      return json({
        sub: person.key,
        name: person.name,
        email: person.email,
        tokenIdentity: { userIdentityId: person.userIdentityId },
        user: { id: person.userId },
        account: { id: person.accountId },
        customer: { id: person.organization.customerId, name: person.organization.name },
      });
    },

    [ROUTES.signInPage]: request => showSignIn(request, PEOPLE, 'Sign in to Vell'),
    [ROUTES.signIn]: request => signInWith(request, PEOPLE),

    [ROUTES.signOut](request) {
      endSession(request);
      // A Max-Age of 0 makes the browser drop the session cookie; device_id stays for the next
      // sign-in.
      return redirect(`${workspaceUrl()}/?signed-out`, { 'Set-Cookie': cookie('connect_session', '', 0) });
    },

    // These run in the system's browser: the desktop app takes them out of its window.
    [ROUTES.externalPage](request) {
      // Never empty, since peopleOf throws first, so people[0] exists.
      const people = peopleOf(request.params.provider);
      return showSignIn(request, people, people[0]!.organization.name);
    },
    [ROUTES.externalSignIn]: request => signInWith(request, peopleOf(request.params.provider)),
    [ROUTES.registrationPage](request) {
      // On the registration routes the parameter named provider carries the invitation.
      return showSignIn(request, invited(request.params.provider), 'Accept your invitation');
    },
    [ROUTES.registrationSignIn]: request => signInWith(request, invited(request.params.provider)),
  };
}

function peopleOf(provider: string | undefined): Person[] {
  const people = PEOPLE.filter(person => person.organization.provider === provider);
  if (people.length === 0) throw new Refused(404, 'not_found', 'No organization signs in there.');
  return people;
}

/**
 * Returns a list of one, so that the sign-in functions treat an invitation like a provider's
 * people.
 */
function invited(invitation: string | undefined): Person[] {
  const person = personNamed(INVITATIONS[invitation ?? '']);
  if (!person) throw new Refused(404, 'not_found', 'This invitation is unknown.');
  return [person];
}

/**
 * Lax still sends the cookie when a redirect leads the browser to the authorize path.
 */
function cookie(name: string, value: string, seconds: number): string {
  return `${name}=${value}; Path=/; Max-Age=${seconds}; HttpOnly; SameSite=Lax`;
}
