import { createParser, type EventSourceMessage } from 'eventsource-parser';
import type { Response } from 'undici';
import { abortableDelay } from '../../foundation/async/retry-with-backoff.ts';
import type { TimerHandle } from '../../foundation/async/timers.ts';

export type StreamStatus = 'open' | 'closed' | 'error' | 'signed-out';
/** The server knows the device no longer, or not as this person's. */
export type RefusedStatus = 401 | 403;

export interface EventStreamDeps {
  /** The signal ends the request and the body of its answer. */
  open(signal: AbortSignal): Promise<Response>;
  /** Gets one event at a time, in their order. `stopped` fires when the stream is no longer wanted. */
  onEvent(event: EventSourceMessage, stopped: AbortSignal): void | Promise<void>;
  onStatus?(status: StreamStatus, refusal?: RefusedStatus): void;
  /** The longest silence; without it a stream may be silent for ever. */
  idleMs?: number;
  onStall?(): void;
  sleep?(ms: number, signal: AbortSignal): Promise<void>;
}

const FIRST_BACKOFF_MS = 1_000;
const MAX_BACKOFF_MS = 30_000;

type Outcome = 'opened' | 'failed' | RefusedStatus;

/** Keeps one stream of server-sent events open until it is stopped, or refused by the server. */
export function createEventStream(deps: EventStreamDeps) {
  const { open, onEvent, onStatus, idleMs, onStall, sleep = abortableDelay } = deps;
  let held: AbortController | null = null;

  function ensure(): void {
    if (held) return;
    const loop = new AbortController();
    held = loop;
    void keepOpen(loop.signal).finally(() => {
      if (held === loop) held = null;
    });
  }

  function stop(): void {
    held?.abort();
    held = null;
  }

  async function keepOpen(stopped: AbortSignal): Promise<void> {
    let waitMs = FIRST_BACKOFF_MS;
    while (!stopped.aborted) {
      const outcome = await attempt(stopped).catch((): Outcome => 'failed');
      if (stopped.aborted) return;
      if (isRefusal(outcome)) return onStatus?.('signed-out', outcome);
      onStatus?.(outcome === 'opened' ? 'closed' : 'error');
      waitMs = outcome === 'opened' ? FIRST_BACKOFF_MS : Math.min(waitMs * 2, MAX_BACKOFF_MS);
      await sleep(waitMs, stopped).catch(() => {});
    }
  }

  async function attempt(stopped: AbortSignal): Promise<Outcome> {
    const request = new AbortController();
    const end = () => request.abort(stopped.reason);
    stopped.addEventListener('abort', end, { once: true });
    try {
      const { ok, status, body } = await open(request.signal);
      if (!ok || !body) {
        body?.cancel().catch(() => {});
        return isRefusal(status) ? status : 'failed';
      }
      onStatus?.('open');
      return await readEvents(body.getReader(), stopped, request);
    } finally {
      stopped.removeEventListener('abort', end);
    }
  }

  async function readEvents(
    reader: ReadableStreamDefaultReader<Uint8Array>,
    stopped: AbortSignal,
    request: AbortController,
  ): Promise<Outcome> {
    const decoder = new TextDecoder();
    let handled = Promise.resolve();
    let hasFailed = false;
    let hasStalled = false;
    let watchdog: TimerHandle | undefined;

    const parser = createParser({
      onEvent(event) {
        handled = handled.then(() => (hasFailed ? undefined : onEvent(event, stopped))).catch(giveUp);
      },
    });
    function giveUp(): void {
      hasFailed = true;
      reader.cancel().catch(() => {});
    }
    function watch(): void {
      clearTimeout(watchdog);
      if (idleMs !== undefined) watchdog = setTimeout(endSilence, idleMs);
    }
    function endSilence(): void {
      hasStalled = true;
      onStall?.();
      request.abort();
    }
    request.signal.addEventListener('abort', () => void reader.cancel().catch(() => {}));

    try {
      watch();
      while (!stopped.aborted) {
        const { done, value } = await reader.read();
        watch();
        parser.feed(decoder.decode(value, { stream: !done }));
        if (done) break;
      }
    } finally {
      clearTimeout(watchdog);
      reader.releaseLock();
      await handled;
    }
    return hasFailed || hasStalled ? 'failed' : 'opened';
  }

  return { ensure, stop, running: () => held !== null };
}

const isRefusal = (outcome: unknown): outcome is RefusedStatus => outcome === 401 || outcome === 403;
