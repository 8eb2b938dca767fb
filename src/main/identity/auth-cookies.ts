import type { Cookie } from '../../platform/contract.ts';

/** The page's sign-in, and the browser that it was made in. */
export const SESSION_COOKIE = 'connect_session';
export const DEVICE_COOKIE = 'device_id';
export const AUTH_COOKIE_NAMES = [SESSION_COOKIE, DEVICE_COOKIE] as const;

/** Whether the host gets this cookie, by its domain alone. */
export function isCookieForHost({ domain }: Pick<Cookie, 'domain'>, host: string): boolean {
  const cookieDomain = domain.replace(/^\./, '').toLowerCase();
  if (cookieDomain === '') return false;
  return `.${host.toLowerCase()}`.endsWith(`.${cookieDomain}`);
}

/** A sign-in that outlives the app's run. */
export const isLastingSession = ({ name, session }: Cookie) => name === SESSION_COOKIE && !session;
