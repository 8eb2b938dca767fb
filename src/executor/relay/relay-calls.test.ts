import { Response } from 'undici';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { createLocalServices, type LocalServices } from '../../../local-services/create-local-services.ts';
import { ROUTES } from '../../../local-services/routes.ts';
import type { ManagedSettingsReport } from '../../policy/managed-settings-report.ts';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import { type ConnectedComputer, connectComputer } from './testing/connected-computer.ts';

let services: LocalServices;
beforeAll(async () => void (services = await createLocalServices()));
beforeEach(() => services.faults.clear());
afterAll(() => services.close());

const acceptsOf = ({ device }: ConnectedComputer) =>
  services.faults.arrived(ROUTES.accept).filter(({ params }) => params.device === device).length;

/** The service's clock, so many seconds ahead of this computer's. */
const clockAhead = (seconds: number) => (answer: Response, url: string) => {
  if (!url.endsWith('/calls')) return answer;
  const now = Math.floor(Date.now() / 1000) * 1000;
  const headers = { Date: new Date(now + seconds * 1000).toISOString() };
  return new Response(answer.body, { status: answer.status, headers });
};

/** Runs that end when the test says so. */
function heldRuns() {
  const ends: (() => void)[] = [];
  const signals: AbortSignal[] = [];
  const run = (_name: string, _session: string, _args: object, abandoned: AbortSignal) => {
    signals.push(abandoned);
    return new Promise<DeviceEnvelope>(resolve => ends.push(() => resolve({ ok: true })));
  };
  return { run, ends, signals };
}

describe('calls of one computer', () => {
  test('run four at a time; the next one is taken when a run ends', async () => {
    const { run, ends } = heldRuns();
    const computer = await connectComputer(services, { run });
    computer.relay.ensure();
    const answers = Array.from({ length: 6 }, () => computer.call());
    await vi.waitFor(() => expect(ends).toHaveLength(4));
    expect(acceptsOf(computer)).toBe(4);
    ends[0]!();
    await vi.waitFor(() => expect(ends).toHaveLength(5));
    expect(acceptsOf(computer)).toBe(5);
    for (const end of ends) end();
    await vi.waitFor(() => expect(ends).toHaveLength(6));
    ends[5]!();
    expect(await Promise.all(answers)).toMatchObject(Array(6).fill({ outcome: 'answered' }));
    computer.relay.stop();
  });

  test('end at their deadline by the service’s clock, and free their place', async () => {
    const { run, signals } = heldRuns();
    // Their minute is over in a moment.
    const computer = await connectComputer(services, { run, seenAs: clockAhead(59.7) });
    computer.relay.ensure();
    const answers = await Promise.all(Array.from({ length: 5 }, () => computer.call()));
    const late = { ok: false, retryable: true, error: 'fs_list_dir failed: TimeoutError' };
    expect(answers).toMatchObject(Array(5).fill({ outcome: 'answered', envelope: late }));
    expect(signals.every(signal => signal.aborted)).toBe(true);
    computer.relay.stop();
  });

  test('are not run when their deadline has passed', async () => {
    const computer = await connectComputer(services, { seenAs: clockAhead(120) });
    computer.relay.ensure();
    const { envelope } = (await computer.call()) as unknown as { envelope: DeviceEnvelope };
    expect([envelope.error, computer.runs]).toEqual(['fs_list_dir failed: TimeoutError', []]);
    computer.relay.stop();
  });

  test('tell only the class of a failure nobody expected', async () => {
    const run = async () => Promise.reject(new RangeError('/home/mara/secret'));
    const computer = await connectComputer(services, { run });
    computer.relay.ensure();
    const envelope = { ok: false, retryable: true, error: 'fs_list_dir failed: RangeError' };
    expect(await computer.call()).toMatchObject({ envelope });
    expect(computer.lines.join()).not.toContain('secret');
    computer.relay.stop();
  });

  test.each([
    ['waits for a place', 'never taken'],
    ['is being taken', 'fs_write was cancelled'],
    ['runs', 'stopped'],
  ])('a call that is cancelled while it %s: %s', async (when, expected) => {
    const { run, ends, signals } = heldRuns();
    const stop = new AbortController();
    const computer = await connectComputer(services, {
      async run(name, session, args, abandoned) {
        if (name !== 'fs_write') return run(name, session, args, abandoned);
        await new Promise(resolve => abandoned.addEventListener('abort', resolve));
        return { ok: false, cancelled: true, error: 'stopped' };
      },
    });
    computer.relay.ensure();
    if (when === 'waits for a place') {
      for (let count = 0; count < 4; count++) void computer.call();
      await vi.waitFor(() => expect(signals).toHaveLength(4));
    }
    if (when === 'is being taken') services.faults.next(ROUTES.accept, 'hold');
    const accepts = acceptsOf(computer);
    const answer = computer.call('fs_write', { signal: stop.signal });
    await vi.waitFor(() =>
      expect(computer.lines.filter(line => / arrived at /.test(line)).length).toBe(accepts + 1),
    );
    if (when === 'is being taken') await vi.waitFor(() => expect(acceptsOf(computer)).toBe(1));
    if (when === 'runs') await vi.waitFor(() => expect(computer.runs).toContain('fs_write'));
    stop.abort();
    // What comes behind the cancellation on the stream shows that it was read.
    const next = computer.call('fs_after');
    await vi.waitFor(() =>
      expect(computer.lines.filter(line => / arrived at /.test(line)).length).toBe(accepts + 2),
    );
    services.faults.release();
    await vi.waitFor(() => expect(ends.length).toBeGreaterThan(0));
    for (const end of ends) end();

    if (expected === 'never taken') {
      expect(await answer).toMatchObject({ outcome: 'cancelled' });
      await vi.waitFor(() => expect(ends).toHaveLength(5));
      ends[4]!();
    } else expect(await answer).toMatchObject({ envelope: { cancelled: true, error: expected } });
    expect(await next).toMatchObject({ outcome: 'answered' });
    expect(computer.runs.includes('fs_write')).toBe(when === 'runs');
    computer.relay.stop();
  });

  test('a frame that comes twice is one call', async () => {
    const computer = await connectComputer(services);
    computer.relay.ensure();
    await vi.waitFor(() => expect(computer.statuses).toEqual(['open']));
    const id = '0f'.repeat(16);
    const meta = { call_id: id, session_id: 'c1', expires_at: Math.ceil(Date.now() / 1000) + 60 };
    const frame = { jsonrpc: '2.0', id, method: 'tools/call', params: { name: 'twice', _meta: meta } };
    services.calls.writeRaw(computer.device, `data: ${JSON.stringify(frame)}\n\n`.repeat(2));
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    expect(computer.lines.filter(line => line.startsWith(`device call ${id} arrived`))).toHaveLength(1);
    computer.relay.stop();
  });
});

describe('a busy service', () => {
  test('is asked again after a growing wait', async () => {
    const computer = await connectComputer(services);
    services.faults.next(ROUTES.accept, { status: 503 }, 5);
    computer.relay.ensure();
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    const ranges = [1, 2, 2.5, 2.5, 2.5].map(least => [least * 1000, least * 2000]);
    for (const [index, [least, most]] of ranges.entries()) {
      expect(computer.waits[index]).toBeGreaterThanOrEqual(least!);
      expect(computer.waits[index]).toBeLessThan(most!);
    }
    expect(computer.waits).toHaveLength(5);
    computer.relay.stop();
  });

  test('is asked by one timer for each call, however often the stream breaks', async () => {
    const waits: (() => void)[] = [];
    const computer = await connectComputer(services, {
      // The stream is opened again at once.
      sleep: ms => (ms === 1_000 ? Promise.resolve() : new Promise(resolve => waits.push(resolve))),
    });
    services.faults.next(ROUTES.accept, { status: 503 }, 2);
    computer.relay.ensure();
    const answer = computer.call();
    await vi.waitFor(() => expect(waits).toHaveLength(1));
    services.calls.disconnect(computer.device);
    await vi.waitFor(() => expect(waits).toHaveLength(2));
    waits[0]!();
    await computer.call();
    expect(acceptsOf(computer)).toBe(3);
    waits[1]!();
    expect(await answer).toMatchObject({ outcome: 'answered' });
    expect(acceptsOf(computer)).toBe(4);
    computer.relay.stop();
  });

  test.each([
    ['for as long as it asks', 60, 7, 7_000, 7_000],
    ['but only until shortly before the deadline', 3, 60, 1, 3_000],
  ])('is left alone %s', async (_case, seconds, retryAfterSeconds, least, most) => {
    const computer = await connectComputer(services);
    services.faults.next(ROUTES.accept, { status: 429, retryAfterSeconds });
    computer.relay.ensure();
    expect(await computer.call('fs_list_dir', { seconds })).toMatchObject({ outcome: 'answered' });
    expect(computer.waits).toHaveLength(1);
    expect(computer.waits[0]).toBeGreaterThanOrEqual(least);
    expect(computer.waits[0]).toBeLessThanOrEqual(most);
    expect(computer.lines.join('\n')).toContain(`(429, try 1, retry after ${retryAfterSeconds} s); offering`);
    computer.relay.stop();
  });

  test('a new connection does not break the peace that it asked for', async () => {
    let release = () => {};
    const computer = await connectComputer(services, {
      sleep: ms => (ms === 7_000 ? new Promise(resolve => (release = resolve)) : Promise.resolve()),
    });
    services.faults.next(ROUTES.accept, { status: 429, retryAfterSeconds: 7 });
    computer.relay.ensure();
    const answer = computer.call();
    await vi.waitFor(() => expect(computer.lines.join()).toContain('rate limited'));
    services.calls.disconnect(computer.device);
    await vi.waitFor(() => expect(computer.statuses).toEqual(['open', 'closed', 'open']));
    expect(await computer.call()).toMatchObject({ outcome: 'answered' });
    expect(acceptsOf(computer)).toBe(2);
    release();
    expect(await answer).toMatchObject({ outcome: 'answered' });
    expect(acceptsOf(computer)).toBe(3);
    computer.relay.stop();
  });
});

describe('the organization’s rules', () => {
  const rules = (bypassOff: boolean): ManagedSettingsReport => ({
    outsideSandboxOff: false,
    bypassOff,
    forbiddenCommandPrefixes: [],
    promptedCommandPrefixes: [],
    unreadable: false,
  });

  test('are reported on each connection and when they change; a newer report ends the older one', async () => {
    let inForce = rules(false);
    const computer = await connectComputer(services, {
      managedSettings: () => inForce,
      // The wait of the first report never ends by itself.
      sleep: (_ms, signal) =>
        new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason))),
    });
    services.faults.next(ROUTES.managedSettings, { status: 503 });
    computer.relay.reportSettings();
    computer.relay.ensure();
    const reports = () =>
      services.faults
        .arrived(ROUTES.managedSettings)
        .filter(({ params }) => params.device === computer.device);
    await vi.waitFor(() => expect(reports()[0]?.status).toBe(503));
    inForce = rules(true);
    computer.relay.reportSettings();
    await vi.waitFor(() => expect(services.calls.reportOf(computer.device)).toBe(JSON.stringify(inForce)));
    // The first was asked for without a connection.
    expect(reports().map(({ headers }) => headers['x-larkpin-report-sequence'])).toEqual(['2', '3']);
    computer.relay.stop();
  });
});
