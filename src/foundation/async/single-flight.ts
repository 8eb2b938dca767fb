export interface KeyedSingleFlight<T, Key> {
  /** The call in flight for the key, or the one that `start` begins. */
  (key: Key, start: () => T | PromiseLike<T>): Promise<T>;
  has(key: Key): boolean;
  pending(key: Key): Promise<T> | undefined;
}

/** Lets everyone who asks for the same thing while it is being fetched share that one call. */
export function createKeyedSingleFlight<T, Key = string>(): KeyedSingleFlight<T, Key> {
  const inFlight = new Map<Key, Promise<T>>();

  function join(key: Key, start: () => T | PromiseLike<T>): Promise<T> {
    const flying = inFlight.get(key);
    if (flying) return flying;
    let started: T | PromiseLike<T>;
    try {
      started = start();
    } catch (error) {
      return Promise.reject(error);
    }
    const call = Promise.resolve(started).finally(() => inFlight.delete(key));
    call.catch(() => {});
    inFlight.set(key, call);
    return call;
  }

  return Object.assign(join, {
    has: (key: Key) => inFlight.has(key),
    pending: (key: Key) => inFlight.get(key),
  });
}

/** Joins concurrent invocations of one call. */
export function createSingleFlightCall<T>(call: () => T | PromiseLike<T>): () => Promise<T> {
  const join = createKeyedSingleFlight<T, 'call'>();
  return () => join('call', call);
}
