/*
 * Starts the local services once and drives them over real HTTP, with a test browser for the
 * sign-in side and a test computer for the device side. Both groups sign in a new browser before a
 * test, and the API group also makes a computer with a new key. The services themselves are
 * shared, so requests and planned faults carry over from test to test, and counts are compared
 * with an earlier reading. Some steps skip HTTP: calls, notices and faults are started straight on
 * the `services` object, and the test then watches what the computer receives.
 */
import { request } from 'node:http';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from './create-local-services.ts';
import { PEOPLE } from './people.ts';
import { ROUTES } from './routes.ts';
import { createTestBrowser, createTestComputer } from './testing/test-computer.ts';

/**
 * Takes the first two of PEOPLE by position, so their order there matters. Both belong to customer
 * 31 and differ in the user id, 1101 and 1102, so a refusal of Tomas can't come from the customer.
 */
const [mara, tomas] = PEOPLE.map(person => ({
  key: person.key,
  userId: person.userId,
  customerId: person.organization.customerId,
}));
let services: LocalServices;
// `void` drops the assigned value, because Vitest treats a function returned from this hook as a
// teardown.
beforeAll(async () => void (services = await createLocalServices()));
afterAll(() => services.close());

describe('the authorization server', () => {
  let browser: ReturnType<typeof createTestBrowser>;
  beforeEach(async () => {
    browser = createTestBrowser(services);
    await browser.signIn('mara');
  });

  test('gives a signed-in browser a code, and for it tokens that name the person', async () => {
    const { returned, verifier } = await browser.authorize();
    expect(returned.get('state')).toBe('state-1');
    const answer = await (await browser.redeem(returned.get('code')!, verifier)).json();
    // Only the middle part of the token, its claims, is decoded; the signature isn't checked here.
    const claims = JSON.parse(Buffer.from(answer.access_token.split('.')[1], 'base64url').toString());
    expect(claims).toMatchObject({ user_id: mara!.userId, customer_id: mara!.customerId });
    // 32 random bytes make 43 base64url characters without padding.
    expect(answer.refresh_token).toMatch(/^[\w-]{43}$/);
  });

  test('asks who it is, unless the client wants no question', async () => {
    await browser.request('/sign-out');
    // The test browser asks with `prompt` set to "none" by default, so the server must answer with
    // an error instead of a page.
    expect((await browser.authorize()).returned.get('error')).toBe('login_required');
    expect((await browser.authorize({ prompt: 'login' })).location).toMatch(/^\/sign-in\?returnUrl=/);
  });

  // The first two cases stop at a 400, since no address of a known client is there to carry the
  // error. The others go back to the client with a 303 that names the error in its query.
  test.each([
    ['an unknown client', { client_id: 'other' }, 400, undefined],
    ['an address that is not the client’s', { redirect_uri: 'https://elsewhere.example/' }, 400, undefined],
    ['a scope of another client', { scope: 'openid dovra' }, 303, 'invalid_scope'],
    ['a plain challenge', { code_challenge_method: 'plain' }, 303, 'invalid_request'],
    ['no state', { state: '' }, 303, 'invalid_request'],
  ])('gives no code for %s', async (_case, changes, status, error) => {
    const answer = await browser.authorize(changes);
    expect([answer.status, answer.returned.get('error') ?? undefined]).toEqual([status, error]);
    expect(answer.returned.has('code')).toBe(false);
  });

  test('takes a code once, with its own verifier, client and address', async () => {
    // Gets a new code for each attempt, so that a 400 comes from the changed field and not from a
    // code that was already spent.
    const redeemed = async (changes: Record<string, string>) => {
      const { returned, verifier } = await browser.authorize();
      return (await browser.redeem(returned.get('code')!, verifier, changes)).status;
    };
    expect(await redeemed({ code_verifier: 'another' })).toBe(400);
    expect(await redeemed({ client_id: 'corva-chat' })).toBe(400);
    expect(await redeemed({ redirect_uri: services.urls.workspace })).toBe(400);

    const { returned, verifier } = await browser.authorize();
    const statuses = [];
    for (let time = 1; time <= 2; time++)
      statuses.push((await browser.redeem(returned.get('code')!, verifier)).status);
    expect(statuses).toEqual([200, 400]);
  });

  test('renews once per refresh token, for the same device cookie, until it is revoked or signed out', async () => {
    const device = browser.cookies.get('device_id')!;
    // Sends the device id as a header of its own; the value that fits is the cookie that the
    // sign-in left in the browser.
    const renew = (refresh_token: string, id = device) => {
      const form = { grant_type: 'refresh_token', refresh_token, client_id: 'corva-desktop' };
      return browser.post('/connect/token', form, { 'X-Device-Id': id });
    };
    const { returned, verifier } = await browser.authorize();
    const first = (await (await browser.redeem(returned.get('code')!, verifier)).json()).refresh_token;
    expect((await renew(first, 'another')).status).toBe(400);
    const second = (await (await renew(first)).json()).refresh_token;
    // `first` was spent by the renewal just above, so this is its second use.
    expect(await (await renew(first)).json()).toMatchObject({ error: 'invalid_grant' });

    const third = (await (await renew(second)).json()).refresh_token;
    await browser.post('/connect/revocation', { token: third, client_id: 'corva-desktop' });
    expect((await renew(third)).status).toBe(400);
  });

  test('brings a sign-in of the system’s browser into the app, and only there', async () => {
    const client = { client_id: 'corva-desktop-signin', redirect_uri: 'http://127.0.0.1:5000/callback' };
    const app = createTestBrowser(services);
    // The system's browser obtains the code, but the app, which has its own cookies, redeems it. A
    // new code per call keeps the two attempts independent.
    const redeem = async (headers: Record<string, string>) => {
      const { returned, verifier } = await browser.authorize({ ...client, scope: 'openid' });
      const form = { ...client, grant_type: 'authorization_code', code: returned.get('code')! };
      return app.post('/connect/token', { ...form, code_verifier: verifier }, headers);
    };
    expect((await redeem({})).status).toBe(400);
    expect(app.cookies.has('connect_session')).toBe(false);
    expect((await redeem({ 'X-Corvanta-Desktop-Session': '1' })).status).toBe(200);
    // With `prompt` "none" a code comes back only for a signed-in browser, so this shows that the
    // redemption brought the session into the app's cookies.
    expect((await app.authorize()).returned.has('code')).toBe(true);
  });

  test('sends nobody elsewhere after a sign-in', async () => {
    // The second address starts with a slash like a local path, yet a browser reads it as another
    // host.
    for (const returnUrl of ['https://elsewhere.example/', '//elsewhere.example/connect/authorize?']) {
      expect((await browser.post('/sign-in', { person: 'mara', returnUrl })).status).toBe(400);
    }
  });
});

describe('the API', () => {
  let token: string;
  let computer: ReturnType<typeof createTestComputer>;
  // A new key gives the computer a new id, so registrations, calls and notices of an earlier test
  // don't touch this one.
  beforeEach(async () => {
    const browser = createTestBrowser(services);
    await browser.signIn('mara');
    token = await browser.token();
    computer = createTestComputer(services, mara!);
  });

  test('registers a computer only for a fresh challenge that its own key signed', async () => {
    const used = await computer.challenge(token);
    expect((await computer.register(token, { challenge: used })).status).toBe(201);
    expect((await computer.register(token, { challenge: used })).status).toBe(400);
    // The challenge is fresh here and the key is right; only the signed text is wrong.
    expect((await computer.register(token, { signature: computer.signed('something else') })).status).toBe(
      400,
    );
    expect((await computer.register('no.such.token')).status).toBe(401);

    // The key is registered for Mara by now, so a valid token of Tomas gets 403, not the 401 of an
    // unknown token.
    const other = createTestBrowser(services);
    await other.signIn('tomas');
    expect((await computer.register(await other.token())).status).toBe(403);
  });

  test('opens a call stream only for the owner, a fresh nonce and its signature', async () => {
    const open = async (changes: Record<string, string>) => (await computer.openStream(changes)).status;
    const unknown = createTestComputer(services, mara!);
    expect(await unknown.nonce()).toBeUndefined();

    await computer.register(token);
    // Kept aside for the last two attempts. The attempts before them fetch nonces of their own and
    // don't spend this one.
    const nonce = await computer.nonce();
    // An empty value makes `openStream` leave the header out altogether.
    expect(await open({ 'X-Larkpin-Customer': '' })).toBe(400);
    expect(await open({ 'X-Larkpin-User': String(tomas!.userId) })).toBe(403);
    // Signs a bare nonce instead of the full text with prefix and device id, so the signature
    // can't match.
    expect(await open({ 'X-Larkpin-Signature': computer.signed(nonce) })).toBe(401);
    expect(await open({ 'X-Larkpin-Nonce': nonce })).toBe(200);
    expect(await open({ 'X-Larkpin-Nonce': nonce })).toBe(401);
  });

  test('sends a call again until it is taken, and brings back its result', async () => {
    await computer.register(token);
    // Not awaited yet: the promise settles only once a result arrives, and no stream is open to
    // deliver the call.
    const answer = services.calls.call({
      device: computer.id,
      sessionId: 'c1',
      name: 'fs_read_text',
      args: { rel_path: 'a.txt' },
    });
    const first = await computer.connect();
    const frame = JSON.parse((await first.next()).data);
    expect(frame).toMatchObject({
      method: 'tools/call',
      id: frame.params._meta.call_id,
      params: { name: 'fs_read_text', arguments: { rel_path: 'a.txt' }, _meta: { session_id: 'c1' } },
    });
    // Nobody has accepted the call, so a new connection receives the same frame with the same id.
    const second = await computer.connect();
    expect(JSON.parse((await second.next()).data)).toEqual(frame);

    const path = `/calls/${frame.id}`;
    const body = (id: string) =>
      JSON.stringify({ jsonrpc: '2.0', id, result: { content: [], structuredContent: { ok: true } } });
    // The order matters from here on. The second connection has replaced the first, whose token
    // now gets 401; a result before the acceptance gets 409; and after the result the call can't
    // be accepted again.
    expect((await first.send('POST', `${path}/accept`)).status).toBe(401);
    expect((await second.send('POST', `${path}/result`, body(frame.id))).status).toBe(409);
    expect((await second.send('POST', `${path}/accept`)).status).toBe(204);
    // The id in the body differs from the one in the path.
    expect((await second.send('POST', `${path}/result`, body('0'.repeat(32)))).status).toBe(400);
    // 16,777,217 bytes, one more than 16 MiB. The refusal leaves the call open, as the next result
    // is still taken.
    expect((await second.send('POST', `${path}/result`, ' '.repeat(2 ** 24 + 1))).status).toBe(413);
    expect((await second.send('POST', `${path}/result`, body(frame.id))).status).toBe(204);
    expect(await answer).toMatchObject({ outcome: 'answered', envelope: { ok: true } });
    expect((await second.send('POST', `${path}/accept`)).status).toBe(409);
  });

  test('gives up on a taken call that the computer no longer carries', async () => {
    await computer.register(token);
    const first = await computer.connect();
    const call = () => services.calls.call({ device: computer.id, sessionId: 'c1', name: 'x', args: {} });
    const answers = [call(), call()];
    // The frames come in the order of the calls, so `dropped` belongs to `answers[0]` and
    // `carried` to `answers[1]`.
    const [dropped, carried] = [JSON.parse((await first.next()).data), JSON.parse((await first.next()).data)];
    for (const { id } of [dropped, carried]) await first.send('POST', `/calls/${id}/accept`);

    // The header names the accepted calls that the computer still works on. The one left out is
    // given up as lost; the named one can be finished over the new connection.
    const second = await computer.connect({ 'X-Larkpin-Carried-Calls': carried.id });
    expect(await answers[0]).toMatchObject({ outcome: 'lost' });
    // `ok: false` still counts as answered: the outcome tells whether a result came, not whether
    // the tool succeeded.
    const result = { content: [], structuredContent: { ok: false } };
    await second.send(
      'POST',
      `/calls/${carried.id}/result`,
      JSON.stringify({ jsonrpc: '2.0', id: carried.id, result }),
    );
    expect(await answers[1]).toMatchObject({ outcome: 'answered' });
  });

  test('repeats the notices that a computer missed', async () => {
    await computer.register(token);
    const first = await computer.connect();
    services.calls.notify(computer.id, { kind: 'finished', sessionId: 'seen' });
    const { id } = await first.next();
    // Ended before the second notice, so that this stream can't hand it over. `Last-Event-ID` then
    // names the last notice seen, and the repeat starts after it.
    await first.end();
    services.calls.notify(computer.id, { kind: 'finished', sessionId: 'missed' });
    const second = await computer.connect({ 'Last-Event-ID': id! });
    expect((await second.next()).data).toContain('"missed"');
  });

  test('decides calls under the newest managed settings that were reported in their exact form', async () => {
    // Written out by hand because spaces and the order of the keys count, not just the parsed
    // value.
    const report = (bypassOff: boolean) =>
      `{"outsideSandboxOff":false,"bypassOff":${bypassOff},"forbiddenCommandPrefixes":[],"promptedCommandPrefixes":[],"unreadable":false}`;
    await computer.register(token);
    const line = await computer.connect();
    const put = async (text: string, sequence: string) =>
      (await line.send('PUT', '/managed-settings', text, { 'X-Larkpin-Report-Sequence': sequence })).status;
    expect(await put(report(true), '2')).toBe(204);
    // Sequence 1 comes after 2: it's accepted with 204 but doesn't replace the newer report.
    expect(await put(report(false), '1')).toBe(204);
    // One added space leaves the JSON equal in meaning, yet it's refused despite the higher
    // sequence.
    expect(await put(report(false).replace(',', ', '), '3')).toBe(400);
    expect(services.calls.reportOf(computer.id)).toBe(report(true));

    void services.calls.call({ device: computer.id, sessionId: 'c1', name: 'x', args: {} });
    const { params } = JSON.parse((await line.next()).data);
    expect(params.arguments.managed_reports).toEqual([expect.stringMatching(/^[0-9a-f]{64}$/)]);
  });

  test('meets the faults that a test planned, in their order, and remembers what arrived', async () => {
    const { faults } = services;
    await computer.register(token);
    // Uses `fetch` directly to see status and headers; "manual" keeps the 307 visible instead of
    // following it.
    const nonceRequest = () =>
      fetch(`${services.urls.api}/v1/devices/${computer.id}/nonces`, { method: 'POST', redirect: 'manual' });
    faults.next(ROUTES.nonce, { status: 429, retryAfterSeconds: 7 });
    faults.next(ROUTES.nonce, { redirectTo: 'https://elsewhere.example/' });
    faults.next(ROUTES.nonce, 'drop');
    faults.next(ROUTES.nonce, 'hold');
    const limited = await nonceRequest();
    expect([limited.status, limited.headers.get('retry-after')]).toEqual([429, '7']);
    expect((await nonceRequest()).status).toBe(307);
    // "drop" does the work but destroys the connection, so `fetch` rejects instead of giving a
    // status.
    await expect(nonceRequest()).rejects.toThrow();

    // The list also holds nonce requests of earlier tests, so only the increase by one means
    // anything.
    const earlier = faults.arrived(ROUTES.nonce).length;
    const held = nonceRequest();
    await expect.poll(() => faults.arrived(ROUTES.nonce).length).toBe(earlier + 1);
    expect(faults.arrived(ROUTES.nonce).at(-1)!.status).toBeUndefined();
    faults.release();
    expect((await held).status).toBe(200);
  });

  test('outlives a path that is no address, and a caller who hangs up in the middle of a fault', async () => {
    const { faults, urls } = services;
    // The path "//" can't be resolved as a URL, and the server must still answer.
    expect((await fetch(`${urls.api}//`)).status).toBe(404);

    // The fault replaces the work, so it doesn't matter that this computer was never registered.
    faults.next(ROUTES.managedSettings, { status: 503 });
    const path = `${urls.api}/v1/devices/${computer.id}/managed-settings`;
    // 100 bytes are announced and one is sent, so the fault keeps waiting for the rest of the body
    // when the caller hangs up.
    const upload = request(path, { method: 'PUT', headers: { 'Content-Length': 100 } });
    // Without a listener, the error raised by `destroy` would be uncaught and fail the run.
    upload.once('error', () => {});
    const earlier = faults.arrived(ROUTES.managedSettings).length;
    upload.write('{');
    await expect.poll(() => faults.arrived(ROUTES.managedSettings).length).toBe(earlier + 1);
    upload.destroy();
    // Any answer shows that the services still run; it's 401 because no token was sent.
    expect((await fetch(`${urls.api}/v1/devices`)).status).toBe(401);
  });
});
