import { withDeadline } from '../../foundation/async/deadline.ts';
import { untilAborted } from '../../foundation/async/until-aborted.ts';
import { REQUEST_TIMEOUT_MS } from '../../foundation/http/bearer-requests.ts';
import { errorCode, failureMessage } from '../../foundation/text/failures.ts';
import type { WebSession } from '../../platform/contract.ts';

export interface SessionRequestOptions {
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
}

/** The status, the address of a redirect, or why there is none: "aborted", "timeout" or the network's own word. */
export type SessionAnswer = { status: number } | { redirectTo: string } | { error: string };

export type SessionRequest = (url: string, options?: SessionRequestOptions) => Promise<SessionAnswer>;

/** Requests as the page would make them: with its cookies, and with those that the answer sets kept. */
export function createSessionRequest(
  session: Pick<WebSession, 'request'>,
  timeoutMs = REQUEST_TIMEOUT_MS,
): SessionRequest {
  return async function requestThroughSession(url, { method = 'GET', signal, ...rest } = {}) {
    if (signal?.aborted) return { error: 'aborted' };
    let timedOut = false;
    try {
      const { status, location } = await withDeadline(
        deadline => {
          const ended = signal ? AbortSignal.any([signal, deadline]) : deadline;
          return untilAborted(session.request({ url, method, ...rest, signal: ended }), signal);
        },
        timeoutMs,
        () => {
          timedOut = true;
          return new Error('timeout');
        },
      );
      return isRedirect(status) && location !== null ? { redirectTo: location } : { status };
    } catch (failure) {
      if (timedOut) return { error: 'timeout' };
      return { error: signal?.aborted ? 'aborted' : nameOf(failure) };
    }
  };
}

const isRedirect = (status: number) => status >= 300 && status < 400;

const nameOf = (failure: unknown) => errorCode(failure) ?? (failureMessage(failure) || 'error');
