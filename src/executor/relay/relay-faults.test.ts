/*
 * Sets up a connected computer against local services, puts faults at single routes and checks how
 * each call still ends. A test queues faults with `services.faults.next`, starts a call, connects
 * with `relay.ensure()` and then waits on what the computer recorded: statuses, log lines, runs
 * and settled results. The services are shared by the tests here, so queued faults are cleared
 * before each test and requests are counted per device. The first group breaks single requests,
 * the second breaks the stream itself.
 */
import { Response } from 'undici';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { createLocalServices, type LocalServices } from '../../../local-services/create-local-services.ts';
import type { Fault } from '../../../local-services/faults.ts';
import { ROUTES, type Route } from '../../../local-services/routes.ts';
import { abortableDelay } from '../../foundation/async/retry-with-backoff.ts';
import { type ConnectedComputer, connectComputer } from './testing/connected-computer.ts';

/**
 * In the order in which a call needs them: the nonce opens the stream, the stream brings the call,
 * accept takes it, result answers it. The keys appear in the test titles.
 */
const STEPS = {
  nonce: ROUTES.nonce,
  stream: ROUTES.callStream,
  accept: ROUTES.accept,
  result: ROUTES.result,
};
/**
 * For held requests only: the relay gives up after 200 ms, where its own handshake limit would be
 * 15 seconds.
 */
const IMPATIENT = { handshakeMs: 200, acceptMs: 200, resultAnswerMs: 200 };

let services: LocalServices;
beforeAll(async () => void (services = await createLocalServices()));
beforeEach(() => services.faults.clear());
afterAll(() => services.close());

/**
 * Other tests leave their requests with the same services, so only those that name this device are
 * counted.
 */
const requestsOf = ({ device }: ConnectedComputer, route: Route) =>
  services.faults.arrived(route).filter(({ params }) => params.device === device);
/**
 * Counts every 'open' so far and not the present state: after one disconnect, `connected(computer,
 * 2)` waits for the second opening.
 */
const connected = (computer: ConnectedComputer, times = 1) =>
  vi.waitFor(() => expect(computer.statuses.filter(status => status === 'open')).toHaveLength(times));

describe('one call, one run, one recorded result', () => {
  // The faults are made by functions because this body runs while tests are collected, before
  // `beforeAll` has set `services`; the redirect needs its address.
  const passing: Record<string, () => Fault> = {
    'a closed connection': () => 'drop',
    'no answer': () => 'hold',
    'a redirect': () => ({ redirectTo: `${services.urls.workspace}/` }),
    'a 429': () => ({ status: 429, retryAfterSeconds: 2 }),
    'a 503': () => ({ status: 503 }),
  };
  // Four steps with five faults each give 20 tests. Only names and routes are paired here; the
  // fault itself is made inside the test.
  const cases = Object.entries(STEPS).flatMap(([step, route]) =>
    Object.keys(passing).map(what => ({ what, step, route })),
  );
  test.each(cases)('after $what at the $step request, twice', async ({ what, route }) => {
    // A held request ends by time limit alone, so this case gets the short limits and the others
    // keep the default ones.
    const isLate = what === 'no answer';
    const computer = await connectComputer(services, isLate ? { limits: IMPATIENT } : {});
    // Two faults are queued, so the third request on the route is the first to get through.
    services.faults.next(route, passing[what]!(), 2);
    const answer = computer.call();
    computer.relay.ensure();
    expect(await answer).toMatchObject({ outcome: 'answered', envelope: { ok: true } });
    await vi.waitFor(() => expect(computer.settled).toHaveLength(1));
    // However often a request was repeated, the tool ran once.
    expect(computer.runs).toEqual(['fs_list_dir']);
    // Each request that runs late replaces the connection, hence at least two replacements. The
    // other faults are answered or broken off at once: exactly three requests, two faulty and one
    // good, and no replacement.
    if (isLate) expect(computer.seen.replaced).toBeGreaterThanOrEqual(2);
    else expect([requestsOf(computer, route).length, computer.seen.replaced]).toEqual([3, 0]);
    computer.relay.stop();
  });

  test.each([
    [ROUTES.nonce, 401],
    [ROUTES.nonce, 403],
    [ROUTES.callStream, 401],
    [ROUTES.callStream, 403],
  ] as const)('after a refusal of the device (%s, %i), once it connects again', async (route, status) => {
    const computer = await connectComputer(services);
    services.faults.next(route, { status });
    const answer = computer.call();
    computer.relay.ensure();
    await vi.waitFor(() => expect(computer.relay.running()).toBe(false));
    // The refusal is the sole status and no wait was recorded, so the relay has stopped and plans
    // no further try of its own.
    expect([computer.statuses, computer.waits]).toEqual([[`signed-out ${status}`], []]);
    // The single fault is used up, so this second `ensure` opens normally, and the call from
    // before the refusal is still answered.
    computer.relay.ensure();
    expect(await answer).toMatchObject({ outcome: 'answered' });
    expect(computer.runs).toHaveLength(1);
    computer.relay.stop();
  });

  test('after a 401 at the accept request, on the next connection', async () => {
    const computer = await connectComputer(services);
    services.faults.next(ROUTES.accept, { status: 401 });
    const answer = computer.call();
    computer.relay.ensure();
    await vi.waitFor(() => expect(computer.lines.join()).toContain('accept answered 401'));
    // The accept request is not repeated on the connection that got the 401. The disconnect below
    // brings a new connection, and with it the next try.
    expect(requestsOf(computer, ROUTES.accept)).toHaveLength(1);
    services.calls.disconnect(computer.device);
    expect(await answer).toMatchObject({ outcome: 'answered' });
    expect(computer.runs).toHaveLength(1);
    computer.relay.stop();
  });

  test('after a 403 at the accept request the call is never taken, also when it comes again', async () => {
    const computer = await connectComputer(services);
    const giveUp = new AbortController();
    // The 403 is queued once. If the call were offered again after the reconnect, its accept
    // request would succeed, so the checks below would notice.
    services.faults.next(ROUTES.accept, { status: 403 });
    const answer = computer.call('fs_list_dir', { signal: giveUp.signal });
    computer.relay.ensure();
    await vi.waitFor(() => expect(computer.lines.join()).toContain('accept answered 403'));
    services.calls.disconnect(computer.device);
    await connected(computer, 2);
    // A second call is taken on the new connection, which shows that the relay is working and
    // leaves out just the refused call.
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    giveUp.abort();
    expect(await answer).toMatchObject({ outcome: 'cancelled' });
    // One request is the refused one of the first call, the other belongs to the second call.
    expect(requestsOf(computer, ROUTES.accept)).toHaveLength(2);
    computer.relay.stop();
  });

  test.each([
    [403, /^fs_list_dir: this computer answered, but .* by a network filter/],
    [
      413,
      /^fs_list_dir: this computer answered, but its answer was refused on its way to Dovra \(HTTP 413\)/,
    ],
  ])('after a %i for the result a notice is recorded in its place', async (status, sentence) => {
    const computer = await connectComputer(services);
    // Just one fault is queued, so the refused result uses it up and the notice posted in its
    // place gets through.
    services.faults.next(ROUTES.result, { status });
    computer.relay.ensure();
    const { envelope } = (await computer.call()) as unknown as { envelope: object };
    expect(envelope).toMatchObject({
      ok: false,
      code: 'result_refused',
      error: expect.stringMatching(sentence),
    });
    // The notice was recorded, but the run's own result was not, so it counts as undelivered.
    await vi.waitFor(() => expect(computer.settled).toMatchObject([{ delivered: false }]));
    computer.relay.stop();
  });

  test('after an accept request whose answer was lost with the stream, however often that breaks', async () => {
    // A wait of 1,000 ms shrinks to 1 ms and any other grows to 60 seconds. An accept request that
    // is repeated in time therefore owes it to the new connection and not to its own wait.
    const computer = await connectComputer(services, {
      // The stream is back long before the next try of the accept request.
      sleep: (ms, signal) => abortableDelay(ms === 1_000 ? 1 : 60_000, signal),
    });
    // Faults are used in the order they are queued: the first accept request is dropped, the
    // second gets the 429, the third passes.
    services.faults.next(ROUTES.accept, 'drop');
    services.faults.next(ROUTES.accept, { status: 429 });
    const answer = computer.call();
    computer.relay.ensure();
    // A dropped request has no HTTP status and is logged as 0. Each round waits for its own
    // failure before it breaks the stream, otherwise the disconnect could come before the request.
    for (const status of [0, 429]) {
      await vi.waitFor(() => expect(computer.lines.join()).toContain(`accept answered ${status}`));
      services.calls.disconnect(computer.device);
    }
    expect(await answer).toMatchObject({ outcome: 'answered' });
    expect(computer.runs).toHaveLength(1);
    computer.relay.stop();
  });

  test('after a 401 for the result, on the next connection', async () => {
    const computer = await connectComputer(services);
    services.faults.next(ROUTES.result, { status: 401 });
    const answer = computer.call();
    computer.relay.ensure();
    // The stream may be broken only after the 401 has been given, so that the second try falls to
    // the next connection.
    await vi.waitFor(() => expect(requestsOf(computer, ROUTES.result)).toMatchObject([{ status: 401 }]));
    services.calls.disconnect(computer.device);
    expect(await answer).toMatchObject({ outcome: 'answered', envelope: { ok: true } });
    await vi.waitFor(() => expect(computer.settled).toMatchObject([{ delivered: true }]));
    // Two posts but one run: the finished result is sent again, not made again.
    expect([computer.runs.length, requestsOf(computer, ROUTES.result).length]).toEqual([1, 2]);
    computer.relay.stop();
  });

  // A 409 is final at the first try, while a 503 is tried six times before the relay gives up.
  test.each([
    ['the call has ended (409)', 409, 1],
    ['the service fails on and on (503)', 503, 6],
  ])('a result is given up when %s', async (_case, status, tries) => {
    const computer = await connectComputer(services);
    // Exactly as many faults as expected tries are queued; one request more would succeed and show
    // up as a delivered result.
    services.faults.next(ROUTES.result, { status }, tries);
    // Not awaited, since no result is recorded that could answer it.
    void computer.call();
    computer.relay.ensure();
    await vi.waitFor(() => expect(computer.settled).toMatchObject([{ delivered: false }]));
    expect(requestsOf(computer, ROUTES.result)).toHaveLength(tries);
    expect(computer.lines.at(-1)).toBe(`device result for a call was not recorded (${status})`);
    computer.relay.stop();
  });
});

describe('a stream that breaks while a call runs', () => {
  test('leaves the run alone; the next connection names the call and takes its result', async () => {
    // Assigned when the run begins, so the test waits for the run before it may call this.
    let finish!: (envelope: { ok: true }) => void;
    const run = () => new Promise<{ ok: true }>(resolve => (finish = resolve));
    const computer = await connectComputer(services, { run });
    computer.relay.ensure();
    const answer = computer.call();
    await vi.waitFor(() => expect(computer.runs).toHaveLength(1));
    services.calls.disconnect(computer.device);
    await connected(computer, 2);
    expect(computer.lines).toContain('device call stream connected, carrying 1 unanswered call(s)');
    // Holding the nonce request keeps the next opening from completing, so the run can end while
    // there is no connection.
    services.faults.next(ROUTES.nonce, 'hold');
    services.calls.disconnect(computer.device);
    await vi.waitFor(() => expect(computer.statuses.at(-1)).toBe('closed'));
    // The result exists before the nonce is released; it has to wait for the new connection to go
    // out.
    finish({ ok: true });
    services.faults.release();
    expect(await answer).toMatchObject({ outcome: 'answered', envelope: { ok: true } });
    expect(computer.runs).toHaveLength(1);
    await vi.waitFor(() => expect(computer.settled).toMatchObject([{ delivered: true }]));
    computer.relay.stop();
  });

  test('sends nothing of a folder that was taken back before the next connection', async () => {
    let isShared = true;
    const revoked = { ok: false, retryable: false, error: 'Not shared any more.', code: 'no_grant' };
    const computer = await connectComputer(services, {
      async run() {
        // The run breaks the stream itself and returns only after 'closed' was reported. Its
        // result thus meets no open connection, and the folder is taken back before the result can
        // be posted.
        services.calls.disconnect(computer.device);
        await vi.waitFor(() => expect(computer.statuses).toContain('closed'));
        isShared = false;
        return { ok: true, text: 'secret' };
      },
      recheck: async () => (isShared ? null : revoked),
    });
    computer.relay.ensure();
    expect(await computer.call()).toMatchObject({ outcome: 'answered', envelope: revoked });
    // What was recorded is the refusal from `recheck`, so the run's result counts as undelivered.
    await vi.waitFor(() => expect(computer.settled).toMatchObject([{ delivered: false }]));
    computer.relay.stop();
  });

  test('is replaced when it falls silent', async () => {
    const computer = await connectComputer(services, { limits: { streamIdleMs: 200 } });
    computer.relay.ensure();
    await connected(computer);
    services.calls.silence(computer.device);
    // This call is made while the old stream is silent, so its answer shows that a new stream took
    // over.
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    expect(computer.lines).toContain('device call stream went silent; reconnecting on a new connection');
    expect(computer.statuses.slice(0, 3)).toEqual(['open', 'error', 'open']);
    computer.relay.stop();
  });

  test('is replaced when it never says its first word', async () => {
    let streams = 0;
    // The stream keeps sending, so it is not silent, but its connected frame is lost among the
    // heartbeats. That leaves the limit for the first word to end it.
    const mute = ({ body }: Response) => new Response(heartbeatsOf(body!));
    const computer = await connectComputer(services, {
      limits: { handshakeMs: 200 },
      // `streams` goes up only for addresses ending in `/calls`, because the first condition is
      // checked before it. The first stream is muted, later ones pass unchanged.
      seenAs: (answer, url) => (url.endsWith('/calls') && ++streams === 1 ? mute(answer) : answer),
    });
    computer.relay.ensure();
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    expect(computer.lines[0]).toMatch(/^device call stream sent no connected frame in time/);
    expect(computer.statuses[0]).toBe('error');
    computer.relay.stop();
  });

  test('is replaced when its first word makes no sense', async () => {
    const computer = await connectComputer(services);
    computer.relay.ensure();
    await connected(computer);
    // A second connected frame, with an empty token, on a stream that is already open: it must end
    // that stream with an error, and the next one opens normally.
    services.calls.writeRaw(computer.device, 'event: connected\ndata: {"connectionToken":""}\n\n');
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    expect(computer.statuses).toEqual(['open', 'error', 'open']);
    computer.relay.stop();
  });
});

/** Heartbeats only. */
async function* heartbeatsOf(body: AsyncIterable<unknown>): AsyncGenerator<Uint8Array> {
  // One heartbeat for each chunk, ending with the body. A line that begins with a colon is a
  // comment in an event stream and gives no event.
  for await (const _chunk of body) yield new TextEncoder().encode(':\n');
}
