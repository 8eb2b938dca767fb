/*
 * Stands in for the main process in tests, keeping sent messages and listeners in memory for each
 * transport it makes.
 */
import type { PageTransport } from '../transport.ts';

/** A main process that answers from a table by channel, keeps what was sent, and can push. */
export function recordedTransport(answers: Record<string, unknown> = {}) {
  const sent: unknown[][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();

  const transport: PageTransport = {
    async request(channel, ...values) {
      sent.push([channel, ...values]);
      // `hasOwn` lets a listed channel answer undefined, while an unlisted one rejects after being
      // recorded.
      if (!Object.hasOwn(answers, channel)) throw new Error(`No handler for ${channel}`);
      return answers[channel];
    },
    subscribe(channel, listener) {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard.add(listener));
      return () => heard.delete(listener);
    },
  };

  return {
    transport,
    sent,
    push(channel: string, payload: unknown) {
      // Iterates over a copy, so a listener added during a push does not hear that payload.
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
    },
    // An ended subscription leaves its empty set in the map, hence the filter.
    listening: () => [...listeners].filter(([, heard]) => heard.size > 0).map(([channel]) => channel),
  };
}
