import { firstToAbort } from '../../foundation/async/first-to-abort.ts';
import { abortableDelay, retryBackoffMs } from '../../foundation/async/retry-with-backoff.ts';
import { isRetryable } from '../../foundation/http/http-error.ts';
import { readRetryAfterSeconds } from '../../foundation/http/retry-after.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { cancelledEnvelope, type DeviceEnvelope, failedEnvelope } from '../contract/envelope.ts';
import { createSlots } from './call-slots.ts';
import type { ConnectionToken } from './connection-token.ts';
import type { DeviceCall } from './frames.ts';
import { inTime, RETRY_BACKOFF, type ServiceRequests, statusOf } from './service-requests.ts';

const ACCEPT_TIMEOUT_MS = 10_000;
const MAX_CONCURRENT_CALLS = 4;
const MAX_CARRIED_CALLS = 16;
const SEEN_CALLS = 4_096;

export type RunCall = (
  name: string,
  sessionId: string,
  args: Record<string, unknown>,
  /** Fires when the call is cancelled or its time is up. */
  abandoned: AbortSignal,
) => Promise<DeviceEnvelope>;

export interface TakenCall {
  call: DeviceCall;
  /** On the monotonic clock, in milliseconds. */
  deadline: number;
  /** Fires when the relay is told to stop. */
  stopped: AbortSignal;
  /** Fires when the service cancels the call or signs the device out. */
  cancelled: AbortSignal;
}

/** One call, from its arrival until its result has been posted or given up. */
interface Entry extends TakenCall {
  cancel(): void;
  /** "taken" for good once the service gave the call to this computer. */
  state: 'waiting' | 'offering' | 'accepting' | 'taken';
  /** A try to take it got no answer of the service itself, which may have given it to this computer all the same. */
  mayBeTaken: boolean;
  tries: number;
  throttled: number;
  /** The service asked to be left alone until then. */
  notBefore: number;
  /** Ends the wait before the next try. */
  backOff?: AbortController;
}

export interface CallOffersDeps {
  token: ConnectionToken;
  requests: ServiceRequests;
  run: RunCall;
  /** Brings the result to the service, on the connection on which the call was taken or a newer one. */
  postResult(taken: TakenCall, connection: string, result: DeviceEnvelope): Promise<void>;
  log(line: string): void;
  acceptMs?: number | undefined;
  sleep?: ((ms: number, signal: AbortSignal) => Promise<void>) | undefined;
}

/** Takes the calls that arrive, a few at a time, and has each of them run and answered once. */
export function createCallOffers(deps: CallOffersDeps) {
  const { token, requests, run, postResult, log } = deps;
  const { acceptMs = ACCEPT_TIMEOUT_MS, sleep = abortableDelay } = deps;
  const slots = createSlots(MAX_CONCURRENT_CALLS);
  /** In the order of arrival. */
  const live = new Map<string, Entry>();
  /** The service sends a call again until somebody takes it. */
  const seen = new Set<string>();

  function arrive(call: DeviceCall, deadline: number, stopped: AbortSignal): void {
    if (seen.has(call.id) || live.has(call.id)) return;
    remember(call.id);
    log(`device call ${call.id} arrived at ${new Date().toISOString()}`);
    const cancel = new AbortController();
    const entry: Entry = {
      call,
      deadline,
      stopped,
      cancelled: cancel.signal,
      cancel: () => cancel.abort(),
      state: 'waiting',
      mayBeTaken: false,
      tries: 0,
      throttled: 0,
      notBefore: 0,
    };
    live.set(call.id, entry);
    void offer(entry);
  }

  function remember(id: string): void {
    seen.add(id);
    const [oldest] = seen;
    if (seen.size > SEEN_CALLS) seen.delete(oldest!);
  }

  function cancel(id: string): void {
    const entry = live.get(id);
    entry?.cancel();
    if (entry?.state === 'waiting') drop(entry);
  }

  function offerAll(): void {
    for (const entry of [...live.values()]) void offer(entry);
  }

  /** Ends every call. Those that were not taken may come again once the device is signed in. */
  function signedOut(): void {
    for (const entry of [...live.values()]) {
      entry.cancel();
      if (entry.state === 'waiting') forget(entry);
    }
  }

  /** The calls that a new connection must know of, because this computer still owes their results. */
  function carried(): string[] {
    const isCarried = ({ state, mayBeTaken }: Entry) =>
      state === 'accepting' || state === 'taken' || mayBeTaken;
    return [...live.values()]
      .filter(isCarried)
      .map(entry => entry.call.id)
      .slice(0, MAX_CARRIED_CALLS);
  }

  async function offer(entry: Entry): Promise<void> {
    if (entry.state !== 'waiting' || live.get(entry.call.id) !== entry) return;
    if (entry.stopped.aborted) return forget(entry);
    if (entry.cancelled.aborted) return drop(entry);
    if (token.current() === null || performance.now() < entry.notBefore) return;

    entry.state = 'offering';
    entry.backOff?.abort();
    const giveBack = await slots.take();
    const connection = token.current();
    if (connection === null || entry.stopped.aborted || entry.cancelled.aborted) {
      entry.state = 'waiting';
      giveBack();
      if (entry.cancelled.aborted) drop(entry);
      return;
    }

    entry.cancelled.addEventListener('abort', giveBack);
    const { status, retryAfterSeconds } = await accept(entry, connection);
    entry.cancelled.removeEventListener('abort', giveBack);
    if (status === 204) {
      entry.state = 'taken';
      await runTaken(entry, connection, giveBack);
      live.delete(entry.call.id);
      return;
    }
    entry.state = 'waiting';
    entry.mayBeTaken ||= status === 0 || status >= 500;
    giveBack();
    // 401: the service knows a newer connection, on which the call is offered again.
    if (status === 401) {
      if (token.current() !== connection) void offer(entry);
    } else if (isRetryable({ status })) offerLater(entry, status, retryAfterSeconds);
    else {
      if (entry.throttled > 0) {
        const after = `after ${entry.throttled} rate-limited accept(s)`;
        log(`device call was closed (${status}) before it was taken, ${after}`);
      }
      drop(entry);
    }
  }

  async function accept(entry: Entry, connection: string) {
    const { id } = entry.call;
    entry.tries += 1;
    entry.state = 'accepting';
    log(`device call ${id} accept sent (try ${entry.tries})`);
    const sentAt = performance.now();
    const { status, answer } = await statusOf(
      requests.replacingWhenLate('accept', () =>
        inTime(acceptMs, signal =>
          requests.send(`/calls/${id}/accept`, {
            method: 'POST',
            headers: { 'X-Larkpin-Connection': connection },
            signal,
          }),
        ),
      ),
    );
    log(`device call ${id} accept answered ${status} in ${Math.round(performance.now() - sentAt)} ms`);
    return { status, retryAfterSeconds: answer ? readRetryAfterSeconds(answer) : null };
  }

  function offerLater(entry: Entry, status: number, retryAfterSeconds: number | null): void {
    const waitMs = acceptWaitMs(entry, retryAfterSeconds);
    if (retryAfterSeconds !== null) entry.notBefore = performance.now() + waitMs;
    if (status === 429) {
      entry.throttled += 1;
      const asked = retryAfterSeconds === null ? '' : `, retry after ${retryAfterSeconds} s`;
      log(
        `device accept for a call was rate limited (429, try ${entry.tries}${asked}); offering it again in ${Math.round(waitMs / 1000)} s`,
      );
    }
    const backOff = new AbortController();
    entry.backOff = backOff;
    const offerAgain = () => {
      // A connection that came meanwhile may have offered the call already, and then this wait counts no more.
      if (backOff.signal.aborted) return;
      entry.notBefore = 0;
      void offer(entry);
    };
    sleep(waitMs, backOff.signal).then(offerAgain, () => {});
  }

  async function runTaken(entry: Entry, connection: string, giveBack: () => void): Promise<void> {
    const result = await resultOf(entry).finally(giveBack);
    try {
      await postResult(entry, connection, result);
    } catch (failure) {
      log(`device result failed: ${failureClass(failure)}`);
    }
  }

  async function resultOf({ call, deadline, cancelled }: TakenCall): Promise<DeviceEnvelope> {
    const { name, sessionId, args } = call;
    if (cancelled.aborted) return cancelledEnvelope(name);
    try {
      return await inTime(deadline - performance.now(), late =>
        run(name, sessionId, args, firstToAbort(late, cancelled)),
      );
    } catch (failure) {
      log(`device call failed: ${failureClass(failure)}`);
      return failedEnvelope(name, failure);
    }
  }

  /** The call is over for this computer, also when its frame comes again. */
  function drop(entry: Entry): void {
    live.delete(entry.call.id);
    entry.backOff?.abort();
  }

  /** As if the call had never come. */
  function forget(entry: Entry): void {
    drop(entry);
    seen.delete(entry.call.id);
  }

  return { arrive, cancel, offerAll, signedOut, carried };
}

/** Leaves the service alone for as long as it asks, but tries once more before the call's deadline. */
function acceptWaitMs({ tries, deadline }: Entry, retryAfterSeconds: number | null): number {
  const failure = Math.min(tries, 10);
  if (retryAfterSeconds === null) return retryBackoffMs(failure, { ...RETRY_BACKOFF, jitter: true });
  const leftMs = deadline - 1_000 - performance.now();
  const waitMs = retryBackoffMs(failure, {
    ...RETRY_BACKOFF,
    floorMs: Math.min(retryAfterSeconds * 1_000, leftMs),
  });
  return leftMs > 0 ? Math.min(waitMs, leftMs) : waitMs;
}
