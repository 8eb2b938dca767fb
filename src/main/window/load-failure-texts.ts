/*
 * Turns what a failed page load leaves behind, a numeric code, a thrown value or an HTTP status,
 * into decisions and into a sentence for the person. Numeric codes are looked up directly, while a
 * thrown error is known by the ERR_ name that leadingNetError finds at the start of its message.
 * The describe functions take that name through inWords to a readable phrase, and fall back to
 * plainer text when no name or phrase is known. Nothing is kept between calls.
 */
import { redactDiagnostic } from '../../foundation/redaction/redact-diagnostic.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { LoadFailure } from '../../platform/contract.ts';

/** The code of a cancelled navigation. */
const ERR_ABORTED = -3;
const UNKNOWN_LOAD_FAILURE_DETAIL = 'The workspace could not be reached.';

/** Failures of the network itself, which pass: the only ones that are retried. */
const TRANSIENT_NET_ERRORS = new Map([
  [-21, 'ERR_NETWORK_CHANGED'],
  [-105, 'ERR_NAME_NOT_RESOLVED'],
  [-106, 'ERR_INTERNET_DISCONNECTED'],
  [-137, 'ERR_NAME_RESOLUTION_FAILED'],
  [-331, 'ERR_NETWORK_IO_SUSPENDED'],
]);
/**
 * The same failures by name, for errors that are judged by their message; taking them from the map
 * keeps both checks in step.
 */
const TRANSIENT_NAMES = new Set(TRANSIENT_NET_ERRORS.values());

/**
 * A name without an entry here is still shown, only bare: ERR_NETWORK_IO_SUSPENDED has no phrase,
 * so inWords returns the name itself.
 */
const NET_ERROR_TEXT = new Map([
  ['ERR_INTERNET_DISCONNECTED', 'No internet connection'],
  ['ERR_NETWORK_CHANGED', 'The network changed while loading'],
  ['ERR_NAME_NOT_RESOLVED', 'The server address could not be found'],
  ['ERR_NAME_RESOLUTION_FAILED', 'The server address could not be found'],
  ['ERR_ADDRESS_UNREACHABLE', 'The server could not be reached'],
  ['ERR_CONNECTION_REFUSED', 'The server refused the connection'],
  ['ERR_CONNECTION_RESET', 'The connection was reset'],
  ['ERR_CONNECTION_CLOSED', 'The connection closed unexpectedly'],
  ['ERR_CONNECTION_ABORTED', 'The connection was interrupted'],
  ['ERR_CONNECTION_FAILED', 'The connection failed'],
  ['ERR_CONNECTION_TIMED_OUT', 'The connection timed out'],
  ['ERR_TIMED_OUT', 'The request timed out'],
  ['ERR_EMPTY_RESPONSE', 'The server sent no response'],
  ['ERR_TOO_MANY_REDIRECTS', 'The server redirected too many times'],
  ['ERR_PROXY_CONNECTION_FAILED', 'The proxy could not be reached'],
  ['ERR_TUNNEL_CONNECTION_FAILED', 'The proxy refused the connection'],
  ['ERR_SSL_PROTOCOL_ERROR', 'The secure connection failed'],
  ['ERR_CERT_AUTHORITY_INVALID', "The server's certificate is not trusted"],
  ['ERR_CERT_COMMON_NAME_INVALID', "The server's certificate does not match its address"],
  ['ERR_CERT_DATE_INVALID', "The server's certificate has expired or is not yet valid"],
  ['ERR_CERT_REVOKED', "The server's certificate has been revoked"],
  ['ERR_BLOCKED_BY_CLIENT', 'The request was blocked on this device'],
  ['ERR_BLOCKED_BY_ADMINISTRATOR', 'The request was blocked by policy'],
  ['ERR_FILE_NOT_FOUND', 'The page could not be found'],
]);

export const humanizeNetErrorName = (name: string) => NET_ERROR_TEXT.get(name);

const HTTP_STATUS_TEXT = new Map([
  [500, 'Internal Server Error'],
  [501, 'Not Implemented'],
  [502, 'Bad Gateway'],
  [503, 'Service Unavailable'],
  [504, 'Gateway Timeout'],
  [505, 'HTTP Version Not Supported'],
  [506, 'Variant Also Negotiates'],
  [507, 'Insufficient Storage'],
  [508, 'Loop Detected'],
  [510, 'Not Extended'],
  [511, 'Network Authentication Required'],
  [520, 'Web Server Returned an Unknown Error'],
  [521, 'Web Server Is Down'],
  [522, 'Connection Timed Out'],
  [523, 'Origin Is Unreachable'],
  [524, 'A Timeout Occurred'],
  [525, 'SSL Handshake Failed'],
  [526, 'Invalid SSL Certificate'],
  [530, 'Origin DNS Error'],
]);

export const humanizeHttpStatusText = (status: number) => HTTP_STATUS_TEXT.get(status);

/**
 * The name counts only at the start, after an optional prefix such as "TypeError: " and an
 * optional "net::", so a message that merely mentions a code further on does not match. There is
 * no global flag, so exec keeps no position from one call to the next.
 */
const LEADING_NET_ERROR = /^\s*(?:[A-Za-z0-9]*(?:Error|Exception):\s*)?(?:net::)?(ERR_[A-Z0-9_]{1,48})\b/;

export function isTransientNetworkFailure(code: unknown): boolean {
  return typeof code === 'number' && TRANSIENT_NET_ERRORS.has(code);
}

export function isTransientNetworkError(error: unknown): boolean {
  const name = error instanceof Error ? leadingNetError(error.message) : undefined;
  return name !== undefined && TRANSIENT_NAMES.has(name);
}

/** The numeric network error code that a rejected load carries. */
export function loadUrlRejectionCode(error: unknown): number | undefined {
  if (!isRecord(error)) return undefined;
  // A numeric errno wins, because code may hold a string on the same error; a string code ends as
  // undefined.
  const code = typeof error.errno === 'number' ? error.errno : error.code;
  return typeof code === 'number' ? code : undefined;
}

export function isExpectedNavigationCancellation(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code } = error as Error & { code?: unknown };
  // Any one sign is enough: the number -3, the name as a string code, or the name anywhere in the
  // message, which is looser than leadingNetError.
  return (
    loadUrlRejectionCode(error) === ERR_ABORTED ||
    code === 'ERR_ABORTED' ||
    error.message.includes('ERR_ABORTED')
  );
}

/**
 * An undefined code is not transient, so such a rejection is reported unless a retry is on its
 * way. A transient one stays unreported even when the retries are used up.
 */
export function shouldReportLoadUrlRejection(code: number | undefined, retryScheduled: boolean): boolean {
  return !retryScheduled && !isTransientNetworkFailure(code);
}

/**
 * A failed subframe leaves the page standing, and a cancelled navigation is no failure to show.
 */
export function shouldShowLoadFailure({ mainFrame, code }: Pick<LoadFailure, 'mainFrame' | 'code'>): boolean {
  return mainFrame && code !== ERR_ABORTED;
}

export function shouldShowHttpFailure(status: unknown): status is number {
  // Both ends are included: 500 and 599 give true, 404 gives false.
  return typeof status === 'number' && status >= 500 && status <= 599;
}

export function describeLoadFailure(code: number, description: string): string {
  // Redaction comes before the search, so the name is taken from the cleaned text; the rest of the
  // description is dropped, and without a name only the number is told.
  const name = leadingNetError(redactDiagnostic(description.trim()));
  return name === undefined ? `Network error ${code}` : inWords(name);
}

export function describeLoadUrlRejection(error: unknown): string {
  const name = leadingNetError(messageOf(error));
  return name === undefined ? UNKNOWN_LOAD_FAILURE_DETAIL : inWords(name);
}

export function describeHttpFailure(status: number): string {
  const phrase = humanizeHttpStatusText(status);
  // A status outside the table keeps its number: 503 gives "HTTP 503 Service Unavailable", 509
  // gives "HTTP 509".
  return phrase === undefined ? `HTTP ${status}` : `HTTP ${status} ${phrase}`;
}

function inWords(name: string): string {
  const text = humanizeNetErrorName(name);
  // The name stays in brackets behind the phrase, as in "The request timed out (ERR_TIMED_OUT)".
  return text === undefined ? name : `${text} (${name})`;
}

function leadingNetError(text: string): string | undefined {
  return LEADING_NET_ERROR.exec(text)?.[1];
}

/** A thrown value may be anything, also something that throws when it is read. */
function messageOf(error: unknown): string {
  try {
    return error instanceof Error ? error.message : String(error);
  } catch {
    return '';
  }
}
