import type { RequestInit, Response } from 'undici';
import { withDeadline } from '../../foundation/async/deadline.ts';
import { isDeadlineFailure } from '../../foundation/http/http-error.ts';
import { refusingRedirects } from '../../foundation/http/refusing-redirects.ts';
import type { RelayFetch } from './relay-connection.ts';

/** The longest wait between two tries of one request. */
export const RETRY_MAX_MS = 5_000;
/** Jitter may double each wait. */
export const RETRY_BACKOFF = { baseMs: 500, ceilingMs: RETRY_MAX_MS / 2 };

export interface ServiceRequestsDeps {
  fetch: RelayFetch;
  replaceConnection?(): void;
  apiBase: string;
  deviceId: string;
  customerId: number;
  userId: number;
  log(line: string): void;
}

export interface StatusAnswer {
  /** 0 when there was no answer. */
  status: number;
  answer?: Response;
}

export type ServiceRequests = ReturnType<typeof createServiceRequests>;

/** The relay's requests to the service, all below the device's own address. */
export function createServiceRequests(deps: ServiceRequestsDeps) {
  const { replaceConnection, apiBase, deviceId, log } = deps;
  const fetch = refusingRedirects(deps.fetch);
  const base = `${apiBase.replace(/\/+$/, '')}/v1/devices/${deviceId}`;
  const owner = { 'X-Larkpin-Customer': String(deps.customerId), 'X-Larkpin-User': String(deps.userId) };

  /** A request in the name of the device's owner. */
  function send(path: string, { headers, ...options }: RequestInit & { headers?: Record<string, string> }) {
    return fetch(base + path, { ...options, headers: { ...owner, ...headers } });
  }

  /** No answer in time is a sign that the sockets are dead: later requests get new ones. */
  async function replacingWhenLate<T>(what: string, request: () => Promise<T>): Promise<T> {
    try {
      return await request();
    } catch (failure) {
      if (isDeadlineFailure(failure)) {
        log(`device ${what} got no answer in time; replacing the connection`);
        replaceConnection?.();
      }
      throw failure;
    }
  }

  return {
    send,
    replacingWhenLate,
    requestNonce: (signal: AbortSignal) => fetch(`${base}/nonces`, { method: 'POST', signal }),
  };
}

export function inTime<T>(ms: number, request: (signal: AbortSignal) => Promise<T>): Promise<T> {
  return withDeadline(request, ms, timeIsUp);
}

export const timeIsUp = () => new DOMException('The time is up.', 'TimeoutError');

/** For requests whose answer is all in its status. No answer at all counts as status 0. */
export async function statusOf(request: Promise<Response>): Promise<StatusAnswer> {
  try {
    const answer = await request;
    answer.body?.cancel().catch(() => {});
    return { status: answer.status, answer };
  } catch {
    return { status: 0 };
  }
}
