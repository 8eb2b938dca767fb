import { isPositiveSafeInteger } from '../foundation/text/value-guards.ts';
import { membersOf } from './plain-data.ts';

/** As a page claims it; only the sign-in service's answer makes one that counts. */
export const PRINCIPAL = /^[A-Za-z0-9_.:@-]{1,256}$/;

export function parsePrincipal(value: unknown): string | null {
  return typeof value === 'string' && PRINCIPAL.test(value) ? value : null;
}

/**
 * Names the person signed in to a window. It changes with a sign-out, another user, or another active customer
 * of the same user, and everything that a window holds is tied to it.
 */
export function filesPrincipalKey(
  userIdentityId: unknown,
  accountId: unknown,
  customerId: unknown,
): string | null {
  const ids = [userIdentityId, accountId, customerId];
  return ids.every(isPositiveSafeInteger) ? ids.join(':') : null;
}

/** Reads the key out of the sign-in service's userinfo answer. */
export function filesPrincipalFromUserInfo(userInfo: unknown): string | null {
  const { tokenIdentity, account, customer } =
    membersOf(userInfo, 'tokenIdentity', 'account', 'customer') ?? {};
  return filesPrincipalKey(
    membersOf(tokenIdentity, 'userIdentityId')?.userIdentityId,
    membersOf(account, 'id')?.id,
    membersOf(customer, 'id')?.id,
  );
}
