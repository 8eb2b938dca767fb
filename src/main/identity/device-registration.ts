import { type DeviceIdentity, parseChallenge } from '../../bridge/device/contract.ts';
import { type HttpFetch, postJsonWithBearer } from '../../foundation/http/bearer-requests.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { TokenAnswer } from './desktop-token-source.ts';
import type { DeviceKey } from './device-key.ts';
import { SIGNED_OUT } from './token-minting.ts';

export const SIGN_IN_MISMATCH = "This window's sign-in does not match the account asked for.";

/** What the service means when it does not accept a device. */
export const DEVICE_REFUSALS = {
  401: 'Dovra could not authenticate this computer. It may have been removed from Vell.',
  403: 'Your organization does not allow Dovra to use this computer.',
} as const;

const NOT_REGISTERED = 'The desktop app could not register this computer with Vell. Try again.';
const REMOVED = 'This computer was removed from Vell, so it cannot be registered again.';

export interface RegistrationDeps {
  apiBase: string;
  token(): Promise<TokenAnswer>;
  /** The token source's own, which renews a token that the service no longer takes. */
  fetch: HttpFetch;
  timeoutMs?: number;
}

/** "refused" stays so however often it is tried; "unavailable" may pass. */
export interface RegistrationRefusal {
  status: 'refused' | 'unavailable';
  reason: string;
}

/** Makes this computer a device of the person; null when it is one. Never throws. */
export async function registerThisComputer(
  { apiBase, token, fetch, timeoutMs }: RegistrationDeps,
  key: DeviceKey,
  identity: DeviceIdentity,
): Promise<RegistrationRefusal | null> {
  try {
    const bearer = personBearer(await token(), identity);
    if ('error' in bearer) return unavailable(bearer.error);
    const post = (path: string, body?: object) =>
      postJsonWithBearer(fetch, apiBase + path, bearer.accessToken, body, timeoutMs);

    const asked = await post('/v1/devices/challenges');
    if (!asked.ok) return refusalFor(asked.status);
    const answer: unknown = await asked.json();
    const challenge = parseChallenge(isRecord(answer) ? answer.value : null);
    if (challenge === null) return unavailable(NOT_REGISTERED);

    const { publicKey } = key;
    const signature = key.signRegistration(challenge);
    const registered = await post('/v1/devices', { publicKey, challenge, signature });
    if (registered.ok) return null;
    return registered.status === 409 ? refused(REMOVED) : refusalFor(registered.status);
  } catch {
    return unavailable(NOT_REGISTERED);
  }
}

/** The token, when it belongs to the person who is asked for. */
export function personBearer(
  token: TokenAnswer,
  { userId, customerId }: DeviceIdentity,
): { accessToken: string } | { error: string } {
  if ('error' in token) return token;
  const isTheirs = token.userId === String(userId) && token.customerId === String(customerId);
  return isTheirs ? { accessToken: token.accessToken } : { error: SIGN_IN_MISMATCH };
}

function refusalFor(status: number): RegistrationRefusal {
  if (status === 401) return unavailable(SIGNED_OUT);
  return status === 403 ? refused(DEVICE_REFUSALS[403]) : unavailable(NOT_REGISTERED);
}

const refused = (reason: string): RegistrationRefusal => ({ status: 'refused', reason });
const unavailable = (reason: string): RegistrationRefusal => ({ status: 'unavailable', reason });
