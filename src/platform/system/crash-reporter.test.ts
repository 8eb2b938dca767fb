/*
 * Sends real reports over HTTP to a server on this computer and checks what arrives. The server
 * stores each parsed event in `received` and replies as `answer` says, and both are reset before
 * each test. The clock is shared too but is never reset; that does no harm, because every test
 * starts its own reporter, which keeps its own pause. Sending goes on in the background, so a test
 * must await `flush` before it looks at `received`.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { createCrashReporter } from './crash-reporter.ts';

type Fields = Record<string, unknown>;

const received: { url: string; auth: unknown; event: Fields }[] = [];
const answer = { status: 200, headers: {}, silent: false };
const server = createServer((request, response) => {
  let body = '';
  request.on('data', chunk => (body += chunk));
  request.on('end', () => {
    // The body holds three JSON lines: envelope header, item header, event. The length in the
    // second counts bytes, not characters, so it is compared with the byte length of the third.
    const [, item, payload] = body.split('\n') as [string, string, string];
    expect(JSON.parse(item)).toEqual({ type: 'event', length: Buffer.byteLength(payload) });
    received.push({
      url: request.url!,
      auth: request.headers['x-sentry-auth'],
      event: JSON.parse(payload) as Fields,
    });
    // The event is already stored here, so a silent answer leaves the report received on this side
    // but still pending in the reporter.
    if (!answer.silent) response.writeHead(answer.status, answer.headers).end('{}');
  });
});
let dsn: string;
beforeAll(async () => {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  // Port 0 lets the system choose a free port, so the address is known only after listening. The
  // path splits at its last number: '/reports/42' becomes '/reports/api/42/envelope/', and the
  // user name 'public' becomes the key.
  dsn = `http://public@127.0.0.1:${(server.address() as AddressInfo).port}/reports/42`;
});
beforeEach(() => {
  received.length = 0;
  Object.assign(answer, { status: 200, headers: {}, silent: false });
});
afterAll(() => {
  // A request that was left without an answer is still open, and `close` alone would wait for it.
  server.closeAllConnections();
  server.close();
});

const clock = { now: 1_000_000 };
function started(hooks: Partial<Parameters<ReturnType<typeof createCrashReporter>['start']>[0]> = {}) {
  const reporter = createCrashReporter({ fetch, now: () => clock.now });
  reporter.start({
    dsn,
    release: 'app@1',
    environment: 'production',
    beforeSend: event => event,
    beforeSendTransaction: event => event,
    beforeBreadcrumb: breadcrumb => breadcrumb,
    beforeSendLog: log => log,
    ...hooks,
  });
  return reporter;
}

test('a report carries the error, its cause and what led to it, as the hooks left them', async () => {
  const reporter = started({
    beforeSend: event => ({ ...event, tags: { hook: 'was here' } }),
    beforeBreadcrumb: breadcrumb => (breadcrumb.message === 'secret' ? null : breadcrumb),
  });
  reporter.addBreadcrumb({ category: 'a', level: 'info', message: 'before' });
  reporter.addBreadcrumb({ category: 'a', level: 'info', message: 'secret' });
  reporter.captureException(new TypeError('outer', { cause: new Error('inner') }), { tags: { area: 'x' } });
  // JSON has no form for the large integer or for the reference back to the object itself. They
  // arrive as '1' and '[circular]', while the ordinary array beside them stays whole.
  const circle: Fields = { large: 1n, same: [1], again: {} };
  circle.self = circle;
  reporter.captureMessage('told', { level: 'warning', fingerprint: ['f'], extra: { circle } });
  expect(await reporter.flush(5_000)).toBe(true);

  const told = received.find(({ event }) => event.message === 'told');
  const thrown = received.find(({ event }) => event.exception);
  expect(thrown).toMatchObject({
    url: '/reports/api/42/envelope/',
    auth: 'Sentry sentry_version=7, sentry_key=public',
    event: {
      level: 'error',
      release: 'app@1',
      environment: 'production',
      tags: { hook: 'was here' },
      breadcrumbs: [{ category: 'a', message: 'before' }],
      exception: {
        values: [
          { type: 'Error', value: 'inner' },
          { type: 'TypeError', value: 'outer' },
        ],
      },
    },
  });
  const frames = JSON.stringify(thrown?.event.exception);
  expect(frames).toContain('crash-reporter.test.ts');
  expect(told?.event).toMatchObject({
    level: 'warning',
    fingerprint: ['f'],
    extra: { circle: { large: '1', same: [1], self: '[circular]' } },
  });
});

test('no destination, no report: nothing is asked of the hooks either', async () => {
  for (const dsn of ['', 'nonsense', 'http://public@reports.example/1', 'https://reports.example/1']) {
    const beforeSend = () => expect.unreachable();
    const reporter = started({ dsn, beforeSend, beforeBreadcrumb: beforeSend });
    reporter.addBreadcrumb({ category: 'a', level: 'info', message: 'a' });
    reporter.captureException(new Error('a'));
    expect(await reporter.flush(1)).toBe(true);
  }
});

test('what cannot be scrubbed is not sent, and no thrown value makes reporting fail', async () => {
  const failing = started({
    beforeSend() {
      throw new Error('scrubber');
    },
  });
  failing.captureMessage('secret', { level: 'info' });
  await failing.flush(1_000);
  expect(received).toEqual([]);

  const reporter = started();
  const hostile = Object.defineProperty(new Error('a'), 'message', {
    get() {
      throw new Error('b');
    },
  });
  // Reading the message of `hostile` throws while the event is being built, so that report is
  // dropped and at most five of the six can arrive.
  for (const value of [hostile, undefined, null, Symbol('s'), Object.create(null), 'text']) {
    reporter.captureException(value);
  }
  expect(await reporter.flush(5_000)).toBe(true);
  expect(received.length).toBeGreaterThanOrEqual(4);
});

test('it is quiet for as long as the service asks, and waits no longer than told', async () => {
  const reporter = started();
  Object.assign(answer, { status: 429, headers: { 'Retry-After': '10' } });
  reporter.captureMessage('one', { level: 'info' });
  // The pause begins only when the 429 answer has been read; without this wait 'two' could still
  // be sent.
  await reporter.flush(5_000);
  clock.now += 9_000;
  reporter.captureMessage('two', { level: 'info' });
  // The pause runs for 10 s from 'one'. At 9 s 'two' is dropped for good, not queued; at 11 s
  // 'three' goes out again.
  clock.now += 2_000;
  answer.silent = true;
  reporter.captureMessage('three', { level: 'info' });
  expect(await reporter.flush(300)).toBe(false);
  expect(received.map(({ event }) => event.message)).toEqual(['one', 'three']);
});
