/*
 * Compares the cookies in the store at launch with the expiry that an earlier run recorded, and
 * reports a lasting sign-in that vanished before its time. The read is bounded in time, and a
 * failed one is reported without touching the record. After a good read the cookies become a
 * summary, the record is brought in line with them, and one line is logged. Failed flushes go out
 * through the same two helpers, under the same category.
 */
import { BoundedCallTimeoutError, boundedCallLate } from '../../foundation/async/bounded-call.ts';
import type { Timers } from '../../foundation/async/timers.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import { failureMessage } from '../../foundation/text/failures.ts';
import type { Cookie, CrashReporter } from '../../platform/contract.ts';
import { logWarning } from '../log.ts';
import { AUTH_COOKIE_NAMES, isLastingSession } from './auth-cookies.ts';
import type { AuthSessionRecord, SessionExpiry } from './auth-session-record.ts';
import type { FlushFailure } from './cookie-flush.ts';

export interface AuthCookieReports {
  /** The sign-in host. */
  host: string;
  reporter: Pick<CrashReporter, 'addBreadcrumb' | 'captureMessage'>;
}

export interface AuthCookieCheckDeps extends AuthCookieReports {
  /** The cookies that the store would send to the sign-in host. */
  readCookies(): Promise<Cookie[]>;
  record: AuthSessionRecord;
  /**
   * In epoch milliseconds, whereas the record and the cookies count in seconds.
   */
  now?: () => number;
  timers?: Timers;
}

/** What is told of the cookies: never a value. */
export interface AuthCookieSummary {
  host: string;
  count: number;
  allowlist: readonly string[];
  namesPresent: string[];
  cookies: { name: string; expirationDate: number | null; session: boolean }[];
}

const CATEGORY = 'desktop.auth.cookies';
/**
 * Shared by a lost cookie and a store that could not be read; the message text tells the two
 * apart.
 */
const ABSENT = 'desktop-auth-cookies-absent';
const READ_MS = 1_000;
const LATE_READ_MS = 29_000;
const MAX_COOKIES_LOGGED_CHARS = 1_000;

/** Looks at launch whether the person's sign-in is still there, and reports one that was lost between two runs. */
export async function recordAuthCookiePresence(deps: AuthCookieCheckDeps): Promise<void> {
  const { host, record, now = Date.now } = deps;
  const { breadcrumb, report } = reportsTo(deps);
  // Read before the cookies are awaited: this is the value that `asExpected` later compares with,
  // to notice a change made during the read.
  const expected = record.read();
  let cookies: Cookie[];
  try {
    cookies = await cookiesAtLaunch(deps);
  } catch (error) {
    // A store that could not be read proves no loss, so the record stays for the next launch to
    // compare with.
    return reportUnread(deps, error);
  }

  const summary = summarizeAuthCookies(host, cookies);
  breadcrumb('info', 'launch', { ...summary });
  const lasting = cookies.find(isLastingSession);
  // A recorded 1_000_010 s against a clock of 1_000_000_000 ms gives 1_000_010_000, which is
  // later, so the sign-in is lost. With 999_990 s it had run out by itself, and nothing is
  // reported. A session cookie for this run only does not count as lasting, so it can still mean a
  // loss.
  const isLost = !lasting && expected !== null && expected * 1000 > now();
  // A cookie that changed meanwhile has been recorded already, and knows better.
  const asExpected = (held: SessionExpiry) => held === expected;
  if (isLost) {
    report('info', 'persistent auth cookie lost since the last run', ABSENT, { ...summary, expected });
    // Clearing the record makes one loss count once: the next launch finds null and stays quiet.
    record.set(null, asExpected);
  }
  // Also fills an empty record, so that a sign-in never recorded before can be missed from now on.
  // A lasting cookie without a date leaves the record as it is.
  if (lasting?.expirationDate !== undefined) record.set(lasting.expirationDate, asExpected);

  const names = summary.namesPresent.join(',') || 'none';
  const status = lasting ? 'present' : isLost ? 'lost' : 'signed-out';
  logWarning(
    `auth cookies at launch for ${host}: ${summary.count} (auth: ${names}, ${status}) `,
    summary.cookies.map(inWords).join(', '),
    MAX_COOKIES_LOGGED_CHARS,
  );
}

/** What the change flusher calls when the cookies may not have reached the disk. */
export function reportFlushFailure(to: AuthCookieReports) {
  // The host and reporter are fixed by the outer call, so the flusher only has to pass the error
  // and its reason.
  return (error: unknown, reason: FlushFailure): void => {
    const how =
      reason === 'settle-timeout' ? 'did not settle (native call still in flight)' : 'failed after retry';
    const { breadcrumb, report } = reportsTo(to);
    const data = { host: to.host, error: failureMessage(error, String(error)), reason };
    logWarning(`cookie store flush ${how} for ${to.host}: `, data.error);
    breadcrumb('warning', `cookie store flush ${how}`, data);
    // Both reasons share a fingerprint, and the tag keeps them distinguishable.
    report('warning', `auth cookie store flush ${how}`, 'desktop-auth-cookie-flush-failed', data, { reason });
  };
}

function cookiesAtLaunch({ host, reporter, readCookies, timers }: AuthCookieCheckDeps): Promise<Cookie[]> {
  const { breadcrumb } = reportsTo({ host, reporter });
  // The two limits add up to 30 seconds. Passing the first only leaves a breadcrumb; a message
  // follows when the late wait fails too.
  const bounds = {
    firstMs: READ_MS,
    lateMs: LATE_READ_MS,
    what: 'cookie read',
    lateWhat: 'late cookie read',
    onSlow: () => breadcrumb('warning', 'cookie store read was slow at launch', { host, timeoutMs: READ_MS }),
  };
  return boundedCallLate(readCookies, bounds, timers);
}

function reportUnread(to: AuthCookieReports, error: unknown): void {
  // A timeout says nothing about the state of the store, which is why the log line calls it
  // unknown and not unreadable.
  const isLate = error instanceof BoundedCallTimeoutError;
  const { breadcrumb, report } = reportsTo(to);
  const data = { host: to.host, error: failureMessage(error, String(error)) };
  breadcrumb('warning', `cookie store ${isLate ? 'read timed out' : 'unreadable'} at launch`, data);
  report('info', `auth cookie ${isLate ? 'read timed out' : 'store unreadable'} at launch`, ABSENT, data);
  logWarning(
    `could not read auth cookies at launch for ${to.host} (${isLate ? 'unknown' : 'unreadable'}) `,
    describeUnknownError(error),
  );
}

function reportsTo({ host, reporter }: AuthCookieReports) {
  type Data = Record<string, unknown>;
  return {
    breadcrumb(level: 'info' | 'warning', message: string, data: Data): void {
      reporter.addBreadcrumb({ category: CATEGORY, level, message, data });
    },
    // `tags` is spread last, so a caller's tag named `area` or `host` would replace the common
    // one.
    report(
      level: 'info' | 'warning',
      what: string,
      fingerprint: string,
      extra: Data,
      tags: Record<string, string> = {},
    ): void {
      reporter.captureMessage(`desktop: ${what}`, {
        level,
        fingerprint: [fingerprint],
        tags: { area: CATEGORY, host, ...tags },
        extra,
      });
    },
  };
}

/**
 * `namesPresent` follows the order of the allowlist and holds a name once, even when several
 * cookies carry it; `count` and `cookies` cover everything that was read. A missing expiry becomes
 * null.
 */
export function summarizeAuthCookies(host: string, cookies: readonly Cookie[]): AuthCookieSummary {
  return {
    host,
    count: cookies.length,
    allowlist: AUTH_COOKIE_NAMES,
    namesPresent: AUTH_COOKIE_NAMES.filter(name => cookies.some(cookie => cookie.name === name)),
    cookies: cookies.map(({ name, expirationDate = null, session }) => ({ name, expirationDate, session })),
  };
}

const inWords = ({ name, expirationDate }: AuthCookieSummary['cookies'][number]) =>
  `${name} ${expirationDate === null ? 'for this run' : `until ${expirationDate}`}`;
