import { Response } from 'undici';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { createEventStream, type EventStreamDeps } from './event-stream.ts';

type Attempt = (signal: AbortSignal) => Response | Promise<Response>;

const refused = (status: number) => () => new Response(null, { status });
const unreachable = () => Promise.reject(new Error('unreachable'));
const streamOf = (...chunks: (string | Uint8Array)[]) => {
  const encoder = new TextEncoder();
  return () =>
    new Response(
      new ReadableStream({
        start(controller) {
          for (const chunk of chunks) {
            controller.enqueue(typeof chunk === 'string' ? encoder.encode(chunk) : chunk);
          }
          controller.close();
        },
      }),
    );
};

/** Runs the attempts one after another, and stops at the wait that follows the last one. */
async function follow(attempts: Attempt[], changes: Partial<EventStreamDeps> = {}) {
  const statuses: string[] = [];
  const waits: number[] = [];
  let opened = 0;
  const stream = createEventStream({
    open: async signal => attempts[opened++]!(signal),
    onEvent: () => {},
    onStatus: (status, refusal) => statuses.push(refusal ? `${status} ${refusal}` : status),
    async sleep(ms) {
      waits.push(ms / 1000);
      if (opened === attempts.length) stream.stop();
    },
    ...changes,
  });
  stream.ensure();
  stream.ensure();
  await vi.waitFor(() => expect(stream.running()).toBe(false));
  return { statuses, waits, opened };
}

describe('a held event stream', () => {
  afterEach(() => vi.useRealTimers());

  test('waits longer after each failure, and briefly after a stream that ended well', async () => {
    const down = [unreachable, refused(503), refused(409), unreachable, refused(500), refused(302)];
    const { statuses, waits } = await follow([...down, streamOf(': hello\n\n'), unreachable]);
    expect(waits).toEqual([2, 4, 8, 16, 30, 30, 1, 2]);
    expect(statuses).toEqual([...Array(6).fill('error'), 'open', 'closed', 'error']);
  });

  test.each([401, 403])('ends once the server refuses it with %i', async status => {
    const followed = await follow([unreachable, refused(status), unreachable]);
    expect(followed).toEqual({ statuses: ['error', `signed-out ${status}`], waits: [2], opened: 2 });
  });

  test('hands on events whole, one at a time and in order, before it reports the end', async () => {
    const bytes = new TextEncoder().encode('id: 7\ndata: {"name":"Jürgen"}\n\nevent: connected\ndata: b\n\n');
    const cut = bytes.indexOf(0xc3) + 1;
    const happened: unknown[] = [];
    await follow([streamOf(bytes.slice(0, cut), bytes.slice(cut))], {
      async onEvent({ id, event, data }) {
        happened.push([id, event, data]);
        await new Promise(resolve => setImmediate(resolve));
        happened.push('handled');
      },
      onStatus: status => happened.push(status),
    });
    const first = ['7', undefined, '{"name":"Jürgen"}'];
    expect(happened).toEqual(['open', first, 'handled', [undefined, 'connected', 'b'], 'handled', 'closed']);
  });

  test('drops what follows an event that could not be handled, and connects anew', async () => {
    const handled: string[] = [];
    const { statuses, waits } = await follow([streamOf('data: 1\n\ndata: 2\n\ndata: 3\n\n')], {
      async onEvent({ data }) {
        handled.push(data);
        if (data === '2') throw new Error('broken');
      },
    });
    expect([handled, statuses, waits]).toEqual([['1', '2'], ['open', 'error'], [2]]);
  });

  test('ends a stream that went silent, but not one that only sends comments', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    let line!: ReadableStreamDefaultController<Uint8Array>;
    const statuses: string[] = [];
    const stalled = vi.fn();
    const stream = createEventStream({
      open: async () => new Response(new ReadableStream({ start: controller => void (line = controller) })),
      onEvent: () => {},
      onStatus: status => statuses.push(status),
      idleMs: 35_000,
      onStall: stalled,
      sleep: () => new Promise(() => {}),
    });
    stream.ensure();
    for (let minute = 0; minute < 4; minute++) {
      await vi.advanceTimersByTimeAsync(30_000);
      line.enqueue(new TextEncoder().encode(': still here\n'));
      await vi.advanceTimersByTimeAsync(0);
    }
    expect([statuses, stalled.mock.calls.length]).toEqual([['open'], 0]);
    await vi.advanceTimersByTimeAsync(35_000);
    expect([statuses, stalled.mock.calls.length]).toEqual([['open', 'error'], 1]);
  });

  test('says nothing more once it was stopped, and can start afresh at once', async () => {
    const statuses: string[] = [];
    const signals: AbortSignal[] = [];
    const stream = createEventStream({
      open(signal) {
        signals.push(signal);
        return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
      },
      onEvent: () => {},
      onStatus: status => statuses.push(status),
    });
    stream.ensure();
    stream.stop();
    stream.ensure();
    await new Promise(resolve => setImmediate(resolve));
    expect(signals.map(signal => signal.aborted)).toEqual([true, false]);
    expect([stream.running(), statuses]).toEqual([true, []]);
    stream.stop();
  });
});
