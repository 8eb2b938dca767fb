/*
 * Turns the browser's text for a failed load into a number and a name, and these into the error a
 * load's promise rejects with. What netErrorOf returns is what loadError takes; ABORTED enters the
 * same path without any text.
 */
import type { LoadError } from '../contract.ts';

/** The numbers that go with the browser's names of network failures, as far as anybody tells them apart. */
const CODES: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_BLOCKED_BY_ADMINISTRATOR: -22,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_INVALID: -108,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_INVALID_RESPONSE: -320,
  ERR_EMPTY_RESPONSE: -324,
  ERR_NETWORK_IO_SUSPENDED: -331,
};

export interface NetError {
  code: number;
  name: string;
}

export const ABORTED: NetError = { code: -3, name: 'ERR_ABORTED' };

/** Reads "net::ERR_…" as the browser gives it. */
export function netErrorOf(text: string): NetError {
  const name = text.replace(/^net::/, '');
  // An unlisted name keeps its name but takes the number of ERR_FAILED: "net::ERR_FOO" gives -2
  // and "ERR_FOO".
  return { code: CODES[name] ?? CODES.ERR_FAILED!, name };
}

/**
 * The fields change places: the number becomes `errno` and the name becomes `code`, so a timeout
 * carries errno -7 and code "ERR_TIMED_OUT".
 */
export function loadError({ code, name }: NetError, url: string): LoadError {
  return Object.assign(new Error(`${name} (${code}) loading '${url}'`), { errno: code, code: name });
}
