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

/**
 * The global `pageShell` that the bridge script finds in its own world, which page scripts cannot reach. It
 * runs in every main-frame document before the page's first script, and ends with
 * `pageShell.expose('corvantaDesktop', createDesktopObject(pageShell))`.
 */
export interface PageShell extends PageTransport {
  /**
   * Places a deep-frozen likeness of the object in the page's world, synchronously. Its functions run in the
   * bridge script's world: data goes over as copies; functions among the arguments or the answer, promises
   * and thrown errors (type and message) cross at call time, so a guard may throw or answer at once.
   */
  expose(name: string, value: object): void;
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
