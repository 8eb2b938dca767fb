import { parsedUrl } from '../../foundation/http/parsed-url.ts';

/** Sign-ins and registrations with an outside identity provider: those run in the system's browser. */
const CHALLENGE_PREFIX = '/connect/external/';
const REGISTRATION = 'registration';
/** Exchanges of a token that the page has already: they stay in the window. */
const EXCHANGES: ReadonlySet<string> = new Set(['office-sso', 'teams-sso']);

export type ExternalChallenge = { provider: string } | { registrationId: string };

/** The URL, when it is a challenge of the sign-in service itself. */
export function parseExternalChallenge(url: string, signInOrigin: string): URL | null {
  const parsed = parsedUrl(url);
  return parsed?.origin === signInOrigin && parseExternalChallengePath(parsed.pathname) ? parsed : null;
}

export function parseExternalChallengePath(path: string): ExternalChallenge | null {
  if (!path.startsWith(CHALLENGE_PREFIX)) return null;
  const [first = '', second, ...more] = path.slice(CHALLENGE_PREFIX.length).replace(/\/$/, '').split('/');
  if (more.length > 0) return null;
  const provider = decoded(first);
  const registrationId = decoded(second ?? '');
  if (!provider || registrationId === null) return null;
  if (second === undefined) return EXCHANGES.has(provider.toLowerCase()) ? null : { provider };
  return first === REGISTRATION && registrationId !== '' ? { registrationId } : null;
}

function decoded(segment: string): string | null {
  try {
    return decodeURIComponent(segment);
  } catch {
    return null;
  }
}
