import { Agent, fetch, type RequestInit, type Response } from 'undici';

export type RelayFetch = (url: string, options: RequestInit) => Promise<Response>;

/**
 * One pool of connections for all requests of the relay. After a change of network its sockets may be dead without a
 * word, so it can be replaced; requests in flight go on in the old pool, which closes after them.
 */
export function createRelayConnection() {
  let pool = new Agent();
  return {
    fetch: ((url, options) => fetch(url, { ...options, dispatcher: pool })) satisfies RelayFetch,
    replace(): void {
      const old = pool;
      pool = new Agent();
      old.close().catch(() => {});
    },
  };
}
