/** A page's way to the main process: all that a group of the page's object knows of how values travel. */
export interface PageTransport {
  /**
   * Sends plain data by position; what is left out at the end arrives left out. Any number may be under way,
   * and answers come in any order. Rejects when no handler answers, when the handler failed, or when the main
   * process is going away.
   */
  request(channel: string, ...values: unknown[]): Promise<unknown>;
  /** Hears every push on the channel, in order, until the returned function is called. */
  subscribe(channel: string, listener: (payload: unknown) => void): () => void;
}

/** The answer, or undefined when the request failed: coercers turn that into their fallback. */
export async function requestOrNothing(
  transport: PageTransport,
  channel: string,
  ...values: unknown[]
): Promise<unknown> {
  try {
    return await transport.request(channel, ...values);
  } catch {
    return undefined;
  }
}

/** For calls whose page waits for nothing: returns at once and drops a failure. */
export function sendWithoutWaiting(transport: PageTransport, channel: string, ...values: unknown[]): void {
  void requestOrNothing(transport, channel, ...values);
}
