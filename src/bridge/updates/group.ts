import { type EndListening, listenToPush, requireFunctions } from '../push-listeners.ts';
import type { PageTransport } from '../transport.ts';
import { coerceUpdateState, UPDATE_CHANNELS, type UpdateState } from './contract.ts';

/** `updates` of the page's object. A failed request is the page's to handle. */
export function createUpdatesGroup(transport: PageTransport) {
  return {
    async getState(): Promise<UpdateState> {
      return coerceUpdateState(await transport.request(UPDATE_CHANNELS.getState));
    },

    async check(): Promise<UpdateState> {
      return coerceUpdateState(await transport.request(UPDATE_CHANNELS.check));
    },

    async installAndRestart(): Promise<void> {
      await transport.request(UPDATE_CHANNELS.install);
    },

    subscribe(listener: (state: UpdateState) => void): EndListening {
      requireFunctions('subscribe(listener) requires a function', listener);
      return listenToPush(transport, UPDATE_CHANNELS.changed, coerceUpdateState, listener);
    },
  };
}
