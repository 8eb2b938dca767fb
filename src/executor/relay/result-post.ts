import { abortableDelay, retryBackoffMs } from '../../foundation/async/retry-with-backoff.ts';
import { isRetryable } from '../../foundation/http/http-error.ts';
import {
  type DeviceEnvelope,
  fail,
  failedEnvelope,
  MAX_RESULT_BYTES,
  resultBody,
  tooLargeEnvelope,
} from '../contract/envelope.ts';
import type { TakenCall } from './call-offers.ts';
import type { ConnectionToken } from './connection-token.ts';
import { boundedByProgress, RESULT_TIMEOUT_MS, type UploadLimits } from './result-upload.ts';
import { RETRY_BACKOFF, RETRY_MAX_MS, type ServiceRequests, statusOf } from './service-requests.ts';

const RESULT_TRIES = 6;
/** A result whose connection is replaced again and again is given up. */
const RESULT_CONNECTION_CHANGES = 4;

const RESULT_DELIVERY_MAX_MS = (RESULT_TRIES + 1) * RESULT_TIMEOUT_MS + (RESULT_TRIES - 1) * RETRY_MAX_MS;
/** After this time without a word no result is on its way any more. */
export const RESULT_UNSETTLED_MAX_MS = RESULT_DELIVERY_MAX_MS + 60_000;

export interface ResultPostDeps {
  token: ConnectionToken;
  requests: ServiceRequests;
  /** Asked before each try: null, or what must be sent in the envelope's place. */
  recheck?(envelope: DeviceEnvelope): Promise<DeviceEnvelope | null>;
  /** Told once for every result. */
  settled?(result: DeviceEnvelope, delivered: boolean): void;
  log(line: string): void;
  limits?: UploadLimits;
  sleep?: ((ms: number) => Promise<void>) | undefined;
}

/** Brings results to the service, through lost connections and refusals. */
export function createResultPost(deps: ResultPostDeps) {
  const { token, requests, recheck, settled, log, limits, sleep = abortableDelay } = deps;

  async function postResult(taken: TakenCall, takenOn: string, result: DeviceEnvelope): Promise<void> {
    let delivered = false;
    try {
      delivered = await deliver(taken, takenOn, result);
    } finally {
      settled?.(result, delivered);
    }
  }

  /** True when the service recorded this very result, and nothing in its place. */
  async function deliver(taken: TakenCall, takenOn: string, result: DeviceEnvelope): Promise<boolean> {
    const { call, cancelled } = taken;
    let connection = takenOn;
    let refusedOn: string | null = null;
    let connectionChanges = 0;
    let isNotice = false;
    let { envelope, body } = sendable(call.id, call.name, result);

    for (let attempt = 1; ; attempt++) {
      if (attempt > 1 && cancelled.aborted) {
        log('device result for a cancelled call was not retried');
        return false;
      }
      if (token.current() !== connection || refusedOn === connection) {
        const leftMs = taken.deadline - performance.now();
        const next = await token.next(refusedOn, leftMs, cancelled, taken.stopped);
        if (next === null) {
          log('device result for a call was not recorded (no connection before its deadline)');
          return false;
        }
        connection = next;
      }
      const refusal = isNotice ? null : await refusalOf(call.name, envelope);
      if (refusal) {
        envelope = refusal;
        body = encoded(call.id, refusal);
      }

      const status = await post(call.id, connection, body);
      if (status === 204) return envelope === result;
      // The service has a newer connection, or lost this one before that shows here: the next one takes the result.
      if (status === 401 && connectionChanges < RESULT_CONNECTION_CHANGES) {
        connectionChanges += 1;
        refusedOn = connection;
        continue;
      }
      const isFinal = !isRetryable({ status });
      if (isFinal && status !== 401 && status !== 409 && !isNotice) {
        log(`device result for a call was refused on its way (${status}); sending a notice in its place`);
        isNotice = true;
        envelope = refusedOnTheWayEnvelope(call.name, status);
        body = encoded(call.id, envelope);
        continue;
      }
      if (isFinal || attempt >= RESULT_TRIES) {
        log(`device result for a call was not recorded (${status})`);
        return false;
      }
      await sleep(retryBackoffMs(attempt, { ...RETRY_BACKOFF, jitter: true }));
    }
  }

  async function refusalOf(name: string, envelope: DeviceEnvelope): Promise<DeviceEnvelope | null> {
    try {
      return (await recheck?.(envelope)) ?? null;
    } catch (failure) {
      return failedEnvelope(name, failure);
    }
  }

  async function post(callId: string, connection: string, bytes: Uint8Array): Promise<number> {
    const headers = { 'X-Larkpin-Connection': connection, 'Content-Type': 'application/json' };
    const sent = requests.replacingWhenLate('result post', () =>
      boundedByProgress(bytes, limits, (body, signal) =>
        requests.send(`/calls/${callId}/result`, {
          method: 'POST',
          headers,
          body,
          duplex: 'half',
          // With credentials of its own the client would turn a 401 into a failed request.
          credentials: 'omit',
          signal,
        }),
      ),
    );
    return (await statusOf(sent)).status;
  }

  return postResult;
}

const encoded = (callId: string, envelope: DeviceEnvelope): Uint8Array =>
  Buffer.from(resultBody(callId, envelope));

/** Measured on the very bytes that are sent: large results are written out only once. */
function sendable(callId: string, name: string, result: DeviceEnvelope) {
  const body = encoded(callId, result);
  if (body.length <= MAX_RESULT_BYTES) return { envelope: result, body };
  const envelope = tooLargeEnvelope(name);
  return { envelope, body: encoded(callId, envelope) };
}

function refusedOnTheWayEnvelope(name: string, status: number): DeviceEnvelope {
  const why =
    status === 403
      ? 'was blocked on its way to Dovra (HTTP 403) by a network filter between them, which refuses some answers, often ones that quote a shell command, and would block the same answer again'
      : `was refused on its way to Dovra (HTTP ${status})`;
  return fail(
    `${name}: this computer answered, but its answer ${why}, so it cannot be shown. If it was a command, it may have run.`,
    { code: 'result_refused' },
  );
}
