import { isFiniteNumber, isRecord } from '../../foundation/text/value-guards.ts';

/** An access token of the desktop app itself, and whose it is. */
export interface DesktopToken {
  accessToken: string;
  userId: string;
  customerId: string;
}

export interface TokenIdentity {
  userId: string;
  customerId: string;
}

/** The person that the token names. Its signature is for the API to check: it came straight from the sign-in service. */
export function identityOf(accessToken: string): TokenIdentity | null {
  const { user_id, customer_id } = claimsOf(accessToken);
  const userId = idFrom(user_id);
  const customerId = idFrom(customer_id);
  return userId && customerId ? { userId, customerId } : null;
}

/** In epoch milliseconds, or null when the token tells none. */
export function tokenExpiresAt(accessToken: string): number | null {
  const { exp } = claimsOf(accessToken);
  return isFiniteNumber(exp) && exp > 0 ? exp * 1000 : null;
}

function claimsOf(accessToken: string): Record<string, unknown> {
  const parts = accessToken.split('.');
  if (parts.length !== 3) return {};
  try {
    const claims: unknown = JSON.parse(Buffer.from(parts[1] ?? '', 'base64url').toString('utf8'));
    return isRecord(claims) ? claims : {};
  } catch {
    return {};
  }
}

function idFrom(claim: unknown): string | null {
  if (typeof claim === 'string') return claim;
  return Number.isSafeInteger(claim) ? String(claim) : null;
}
