/*
 * Follows the recorded sign-in expiry through a cookie change, through storage for one host, and
 * through the launch check that compares it with the cookies found. Each test has its own
 * temporary folder, and `open` makes a record over the same file there, so one record can read
 * what another has set. The final test is separate: it covers how a request through the session
 * may end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Cookie, CookieChangeCause } from '../../platform/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { recordAuthCookiePresence } from './auth-cookie-check.ts';
import { authSessionRecordChange, createAuthSessionRecord } from './auth-session-record.ts';
import { createSessionRequest } from './session-request.ts';

const HOST = 'auth.corvanta.example';
/**
 * In seconds, like a cookie's expiry; `check` multiplies it by 1000 for the clock.
 */
const NOW = 1_000_000;
const session: Cookie = {
  name: 'connect_session',
  value: 'not-for-any-report',
  domain: HOST,
  path: '/',
  secure: true,
  httpOnly: true,
  session: false,
  expirationDate: NOW + 50,
};
/**
 * The rest pattern leaves the expiry out altogether, as for a cookie that ends with the run.
 */
const { expirationDate: _, ...forThisRun } = { ...session, session: true };

let folder: string;
let warned: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'larkpin-auth-session-'));
  // Keeps the output quiet, and lets `check` read the logged line back.
  warned = vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
});

const open = (host = HOST) =>
  createAuthSessionRecord({ file: join(folder, 'auth-session.json'), host, log() {} });

// The last column separates undefined, where the change says nothing about the sign-in, from null,
// where no lasting sign-in remains. Only `overwrite` and `evicted` excuse a removal, so
// `expired-overwrite` gives null.
test.each<[string, Partial<Cookie>, CookieChangeCause, boolean, number | null | undefined]>([
  ['a new sign-in', {}, 'explicit', false, NOW + 50],
  ['the old cookie that a new one replaces', {}, 'overwrite', true, undefined],
  ['one thrown out for room', {}, 'evicted', true, undefined],
  ['a sign-out', {}, 'expired-overwrite', true, null],
  ['another cookie', { name: 'device_id' }, 'explicit', false, undefined],
  ['another host', { domain: 'other.example' }, 'explicit', false, undefined],
])('%s changes what is known of the sign-in', (_, changes, cause, removed, expected) => {
  expect(authSessionRecordChange(HOST, { ...session, ...changes }, cause, removed)).toBe(expected);
});

test('a sign-in for this run only has no expiry, and a record serves its own host', () => {
  expect(authSessionRecordChange(HOST, forThisRun, 'explicit', false)).toBeNull();
  open().set(NOW);
  expect([open().read(), open('other.example').read()]).toEqual([NOW, null]);
});

describe('at launch', () => {
  async function check(readCookies: () => Promise<Cookie[]>, recorded: number | null) {
    const { platform, reports } = createRecordedPlatform();
    const record = open();
    // Puts the record in the state that an earlier run would have left.
    record.set(recorded);
    const reporter = platform.crashReporter;
    await recordAuthCookiePresence({ host: HOST, readCookies, record, reporter, now: () => NOW * 1000 });
    const messages = reports.filter(({ kind }) => kind === 'message').map(({ values }) => values[0]);
    const line = String(warned.mock.lastCall?.[0]);
    // The cookie's value is a marker text, so finding it in a report or in the log line means that
    // a secret got out.
    expect(JSON.stringify(reports) + line).not.toContain(session.value);
    return { messages, line, recorded: record.read() };
  }

  // The columns after the cookies are the expiry recorded before, the number of messages, and the
  // expiry recorded after. In the lost row NOW + 10 is still ahead and the only cookie is for this
  // run, so one message goes out and the record is cleared. NOW - 10 has passed, so it is neither
  // reported nor cleared.
  test.each<[string, Cookie[], number | null, number, number | null]>([
    ['present', [session], null, 0, NOW + 50],
    ['lost', [forThisRun], NOW + 10, 1, null],
    ['signed-out', [], NOW - 10, 0, NOW - 10],
    ['signed-out', [], null, 0, null],
  ])('the sign-in is %s', async (status, cookies, before, told, after) => {
    const { messages, line, recorded } = await check(async () => cookies, before);
    expect([messages.length, recorded]).toEqual([told, after]);
    // The status comes last inside the brackets, so the closing one pins the whole word.
    expect(line).toContain(`${status})`);
  });

  test('a store that cannot be read, or never answers, leaves the record alone', async () => {
    const unreadable = await check(() => Promise.reject(new Error('locked')), NOW);
    expect(unreadable).toMatchObject({
      recorded: NOW,
      line: expect.stringContaining('(unreadable) Error: locked'),
    });
    vi.useFakeTimers();
    const late = check(() => new Promise(() => {}), NOW);
    // One second for the first limit and 29 for the late one: only now does the read count as
    // timed out.
    await vi.advanceTimersByTimeAsync(30_000);
    expect((await late).messages).toEqual(['desktop: auth cookie read timed out at launch']);
    // `restoreAllMocks` does not bring back the real clock, so it is done here.
    vi.useRealTimers();
  });
});

test('a request through the session ends one way, and always ends', async () => {
  const recorded = createRecordedPlatform().session;
  const request = createSessionRequest(recorded.session, 20);
  recorded.answerRequest = async () => ({ status: 302, location: 'app:/x' });
  expect(await request('https://a.example')).toEqual({ redirectTo: 'app:/x' });
  recorded.answerRequest = () => Promise.reject(new Error('net::ERR_FAILED'));
  expect(await request('https://a.example')).toEqual({ error: 'net::ERR_FAILED' });
  // Nothing ever answers, so only the request's own time limit can end it.
  recorded.answerRequest = () => new Promise(() => {});
  expect(await request('https://a.example')).toEqual({ error: 'timeout' });
  const stop = new AbortController();
  const stopped = request('https://a.example', { signal: stop.signal });
  stop.abort();
  expect(await stopped).toEqual({ error: 'aborted' });
  // A signal that is already aborted must stop the request before it reaches the session, so the
  // count may not grow.
  const sent = recorded.sessionRequests.length;
  expect(await request('https://a.example', { signal: stop.signal })).toEqual({ error: 'aborted' });
  expect(recorded.sessionRequests).toHaveLength(sent);
});
