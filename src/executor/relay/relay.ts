/*
 * Holds one event stream to the service, takes calls from it and sends their results back. Each
 * opening fetches a nonce, has it signed and asks for the stream; the connection counts as open
 * only with its connected frame, which brings the token that the other requests share. That token
 * is cleared when the stream ends or a new opening begins, and set again by the next connected
 * frame. Calls that are still unanswered outlive the stream and are offered again on the next one.
 */
import type { EventSourceMessage } from 'eventsource-parser';
import type { Response } from 'undici';
import type { ConversationAttention } from '../../bridge/notifications/contract.ts';
import { firstToAbort } from '../../foundation/async/first-to-abort.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { ManagedSettingsReport } from '../../policy/managed-settings-report.ts';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import { createCallOffers, type RunCall } from './call-offers.ts';
import { createConnectionToken } from './connection-token.ts';
import { createEventStream, type RefusedStatus, type StreamStatus } from './event-stream.ts';
import { connectionTokenIn, type DeviceCall, parseFrame } from './frames.ts';
import type { RelayFetch } from './relay-connection.ts';
import { createResultPost } from './result-post.ts';
import { createServiceRequests, inTime } from './service-requests.ts';
import { createSettingsReport } from './settings-report.ts';

/** For each request of an opening, and for the connection's first word. */
const HANDSHAKE_TIMEOUT_MS = 15_000;
/**
 * The longest silence on an open stream before it is taken for lost.
 */
const STREAM_IDLE_MS = 35_000;

export interface DeviceRelayDeps {
  fetch: RelayFetch;
  /**
   * Called when a connection seems to be lost, so that the next requests do not go out over the
   * same sockets.
   */
  replaceConnection?(): void;
  apiBase: string;
  customerId: number;
  userId: number;
  deviceId: string;
  /** The device key's signature of a nonce. */
  signConnect(nonce: string): Promise<string>;
  run: RunCall;
  /** Asked before each try to post a result: null, or what must be sent in its place. */
  recheck?(envelope: DeviceEnvelope): Promise<DeviceEnvelope | null>;
  managedSettings?(): ManagedSettingsReport | null;
  /** Told once for every result that is posted or given up. */
  settled?(result: DeviceEnvelope, delivered: boolean): void;
  signedOut?(): void;
  onAttention?(request: ConversationAttention): void;
  onStatus(status: StreamStatus, refusal?: RefusedStatus): void;
  log?(line: string): void;
  limits?: {
    handshakeMs?: number;
    streamIdleMs?: number;
    acceptMs?: number;
    resultIdleMs?: number;
    resultAnswerMs?: number;
  };
  /** Every wait between two tries. */
  sleep?(ms: number, signal?: AbortSignal): Promise<void>;
}

/** One person's computer as a device of the assistant: calls come in over one held stream, results go out. */
export function createDeviceRelay(deps: DeviceRelayDeps) {
  const { signConnect, onStatus, log = () => {}, limits = {}, sleep } = deps;
  const { handshakeMs = HANDSHAKE_TIMEOUT_MS } = limits;
  const token = createConnectionToken();
  const requests = createServiceRequests({ ...deps, log });
  const postResult = createResultPost({
    ...deps,
    token,
    requests,
    log,
    limits: { idleMs: limits.resultIdleMs, answerMs: limits.resultAnswerMs },
  });
  const calls = createCallOffers({
    token,
    requests,
    run: deps.run,
    postResult,
    log,
    acceptMs: limits.acceptMs,
    sleep,
  });
  const reportSettings = createSettingsReport({ ...deps, token, requests, log });

  // Outlives the single stream, so that the next opening can tell the service where this one
  // ended.
  let lastEventId = '';
  // What the latest opening named to the service; kept for the log line in `connected`.
  let carriedCalls: string[] = [];
  /** The same moment on the service's clock and on the monotonic one: the person's own clock may be wrong. */
  let anchor = { service: Date.now(), monotonic: performance.now() };
  let firstWord: ReturnType<typeof setTimeout> | undefined;

  async function open(signal: AbortSignal): Promise<Response> {
    // The old connection's token must not be used while a new one is being opened.
    token.clear();
    const { refused, nonce } = await requestNonce(signal);
    // A refusal of the nonce is handed on as if it were the stream's answer, so that both are
    // judged in one place.
    if (refused) return refused;
    const signature = await signConnect(nonce);
    // Signing takes no signal, so a stop that came meanwhile is noticed here, before the stream is
    // asked for.
    signal.throwIfAborted();
    // A timer left from an earlier opening would otherwise replace the connection under this one.
    clearTimeout(firstWord);

    // Read after the nonce and the signature, as calls may have ended during those waits.
    carriedCalls = calls.carried();
    // Ends this one stream when its first word is late, without touching the caller's signal.
    const silent = new AbortController();
    const headers = {
      Accept: 'text/event-stream',
      'X-Larkpin-Nonce': nonce,
      'X-Larkpin-Signature': signature,
      ...(lastEventId && { 'Last-Event-ID': lastEventId }),
      ...(carriedCalls.length > 0 && { 'X-Larkpin-Carried-Calls': carriedCalls.join() }),
    };
    const answer = await requests.replacingWhenLate('connect', () =>
      inTime(handshakeMs, late =>
        requests.send('/calls', { headers, signal: firstToAbort(signal, silent.signal, late) }),
      ),
    );
    // Starts when the answer's headers are in, so the first word gets the full limit for itself.
    // The pool is replaced before the abort, so that the next try already uses the new one.
    firstWord = setTimeout(() => {
      log('device call stream sent no connected frame in time; reconnecting on a new connection');
      deps.replaceConnection?.();
      silent.abort();
    }, handshakeMs);
    // A missing or unreadable date parses to NaN, and the computer's own clock is used in its
    // place.
    const serviceTime = Date.parse(answer.headers.get('Date') ?? '');
    anchor = { service: serviceTime || Date.now(), monotonic: performance.now() };
    return answer;
  }

  function requestNonce(signal: AbortSignal): Promise<{ refused: Response | null; nonce: string }> {
    return requests.replacingWhenLate('connect', () =>
      inTime(handshakeMs, async late => {
        // Request and body share one time limit. An answer that is not ok is returned for `open`
        // to pass on, while a body without a string value throws.
        const answer = await requests.requestNonce(firstToAbort(signal, late));
        if (!answer.ok) return { refused: answer, nonce: '' };
        const body = await answer.json();
        if (!isRecord(body) || typeof body.value !== 'string') throw new Error('The nonce is missing.');
        return { refused: null, nonce: body.value };
      }),
    );
  }

  function onEvent({ id, event, data }: EventSourceMessage, stopped: AbortSignal): void {
    if (stopped.aborted) return;
    // Kept before the event is looked at, so frames that are ignored below move the position too.
    // An event without an id leaves it as it was.
    if (id) lastEventId = id;
    if (event === 'connected') return connected(connectionTokenIn(data));
    // An event without a name is a plain message by the event stream standard; other names are
    // passed over.
    if (event !== undefined && event !== 'message') return;
    const frame = parseFrame(data);
    if (frame?.kind === 'call') calls.arrive(frame.call, deadlineOf(frame.call), stopped);
    else if (frame?.kind === 'cancel') calls.cancel(frame.id);
    else if (frame) deps.onAttention?.(frame.request);
  }

  function connected(connection: string): void {
    clearTimeout(firstWord);
    // The token comes first, because the settings report and the offered calls below go out under
    // it.
    token.set(connection);
    const carrying = carriedCalls.length > 0 ? `, carrying ${carriedCalls.length} unanswered call(s)` : '';
    log(`device call stream connected${carrying}`);
    reportSettings();
    onStatus('open');
    // Offers the calls that an earlier connection left unfinished.
    calls.offerAll();
  }

  function onStreamStatus(status: StreamStatus, refusal?: RefusedStatus): void {
    // An open stream is of no use before its first word.
    if (status === 'open') return;
    clearTimeout(firstWord);
    // From here until the next connected frame there is no connection to send under.
    token.clear();
    // A refusal also ends what the calls were waiting for; other endings leave them for the next
    // connection.
    if (status === 'signed-out') {
      calls.signedOut();
      deps.signedOut?.();
    }
    onStatus(status, refusal);
  }

  // Example: at an anchor of 1,000,000 ms service time and 5,000 ms monotonic, a call with
  // `expiresAt` 1,030 seconds gets 5,000 + 1,030,000 - 1,000,000 = 35,000, which is 30 seconds
  // after the anchor.
  const deadlineOf = ({ expiresAt }: DeviceCall) => anchor.monotonic + expiresAt * 1000 - anchor.service;

  const stream = createEventStream({
    open,
    onEvent,
    onStatus: onStreamStatus,
    idleMs: limits.streamIdleMs ?? STREAM_IDLE_MS,
    // Only changes the pool; opening again is left to the event stream.
    onStall() {
      log('device call stream went silent; reconnecting on a new connection');
      deps.replaceConnection?.();
    },
    ...(sleep && { sleep }),
  });
  return { ...stream, reportSettings };
}
