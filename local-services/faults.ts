import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import type { Route } from './routes.ts';
import type { WebAnswer } from './web-server.ts';

/**
 * What can go wrong with one request. A status or a redirect comes instead of the work; "drop" and "hold" do the
 * work and then close the connection, or wait for `release`, before the answer is sent.
 */
export type Fault =
  { status: number; retryAfterSeconds?: number } | { status?: 307; redirectTo: string } | 'drop' | 'hold';

export interface ArrivedRequest {
  route: Route;
  headers: IncomingHttpHeaders;
  params: Record<string, string>;
  /** 0: the connection was closed without an answer. Undefined: not answered yet. */
  status?: number;
}

export type Faults = ReturnType<typeof createFaults>;

const MAX_ARRIVED = 10_000;

/** Makes requests fail on demand, and remembers what arrived. */
export function createFaults() {
  const planned = new Map<Route, Fault[]>();
  const arrived: ArrivedRequest[] = [];
  let held: (() => void)[] = [];

  async function around(
    route: Route,
    incoming: IncomingMessage,
    params: Record<string, string>,
    response: ServerResponse,
    work: () => Promise<WebAnswer>,
  ): Promise<WebAnswer | null> {
    const seen: ArrivedRequest = { route, headers: incoming.headers, params };
    arrived.push(seen);
    if (arrived.length > MAX_ARRIVED) arrived.shift();

    const fault = planned.get(route)?.shift();
    if (typeof fault === 'object') {
      const answer = refusalOf(fault);
      // A filter on the way takes the whole body too, before it refuses it.
      for await (const _chunk of incoming);
      seen.status = answer.status;
      return answer;
    }
    const answer = await work();
    if (fault === 'hold') await new Promise<void>(resolve => held.push(resolve));
    seen.status = fault === 'drop' ? 0 : answer.status;
    if (fault !== 'drop') return answer;
    response.destroy();
    return null;
  }

  return {
    around,
    /** The next requests of this route meet this fault. */
    next(route: Route, fault: Fault, times = 1): void {
      planned.set(route, [...(planned.get(route) ?? []), ...Array<Fault>(times).fill(fault)]);
    },
    /** Sends every answer that was held. */
    release(): void {
      for (const resolve of held) resolve();
      held = [];
    },
    /** Forgets the faults that no request has met, and releases what was held. */
    clear(): void {
      planned.clear();
      this.release();
    },
    /** The requests of a route, in the order in which they came. */
    arrived: (route: Route): readonly ArrivedRequest[] => arrived.filter(request => request.route === route),
  };
}

function refusalOf(fault: Exclude<Fault, string>): WebAnswer {
  if ('redirectTo' in fault) return { status: 307, headers: { Location: fault.redirectTo } };
  const { status, retryAfterSeconds } = fault;
  return { status, ...(retryAfterSeconds && { headers: { 'Retry-After': String(retryAfterSeconds) } }) };
}
