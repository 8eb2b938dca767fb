/*
 * Issues signed access tokens and finds the person again when a request brings one. Both
 * directions share one secret through the same signature function, so a token counts only where it
 * was signed with that secret. A token from the header passes the checks of shape, signature and
 * expiry before its person and scope are looked at. No issued token is stored: what the check
 * needs stands in the token itself.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';
import { randomToken } from './kept-state.ts';
import { type Person, personNamed } from './people.ts';
import { Refused, type WebRequest } from './web-server.ts';

export const ACCESS_TOKEN_SECONDS = 60 * 60;

interface Claims {
  sub: string;
  client_id: string;
  scope: string;
  exp: number;
}

/** Access tokens are signed texts (JWT, HS256): the API checks them without asking the authorization server. */
export function createAccessTokens(secret: string) {
  const signatureOf = (text: string) => createHmac('sha256', secret).update(text).digest('base64url');

  function issue(person: Person, clientId: string, scope: string): string {
    const now = Math.floor(Date.now() / 1000);
    const payload = {
      sub: person.key,
      user_id: person.userId,
      customer_id: person.organization.customerId,
      client_id: clientId,
      scope,
      iat: now,
      exp: now + ACCESS_TOKEN_SECONDS,
      jti: randomToken(),
    };
    const text = `${encoded({ alg: 'HS256', typ: 'at+jwt' })}.${encoded(payload)}`;
    return `${text}.${signatureOf(text)}`;
  }

  /** The person whose token came with the request; refuses the request without a good one. */
  function bearerOf({ headers }: WebRequest, neededScope: string): Person {
    const token = /^Bearer (\S+)$/.exec(headers.authorization ?? '')?.[1];
    const claims = token ? read(token) : null;
    const person = personNamed(claims?.sub);
    if (!claims || !person)
      throw new Refused(401, 'invalid_token', 'The access token is missing, wrong or expired.');
    // Whole words are compared: a token for "files.read" does not serve for "files".
    if (!claims.scope.split(' ').includes(neededScope)) {
      throw new Refused(401, 'insufficient_scope', `The access token was not given for "${neededScope}".`);
    }
    return person;
  }

  function read(token: string): Claims | null {
    const [head, payload, signature, ...rest] = token.split('.');
    if (!head || !payload || !signature || rest.length > 0) return null;
    // Checked before the payload is parsed, so JSON.parse only sees text that was signed with this
    // secret.
    if (!isSame(signature, signatureOf(`${head}.${payload}`))) return null;
    const claims: Claims = JSON.parse(Buffer.from(payload, 'base64url').toString());
    // exp counts seconds, Date.now() milliseconds.
    return claims.exp * 1000 > Date.now() ? claims : null;
  }

  return { issue, bearerOf };
}

export type AccessTokens = ReturnType<typeof createAccessTokens>;

const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');

function isSame(text: string, expected: string): boolean {
  const [given, wanted] = [Buffer.from(text), Buffer.from(expected)];
  // timingSafeEqual throws when the lengths differ, so they are compared first.
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}
