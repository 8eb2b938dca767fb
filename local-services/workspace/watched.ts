/** A value that panels follow. */
export function watched<T>(initial: T) {
  let value = initial;
  const listeners = new Set<(value: T) => void>();
  return {
    get: () => value,
    set(next: T): void {
      // Panels are drawn anew at each word, and a click on what is just drawn anew is lost.
      if (JSON.stringify(next) === JSON.stringify(value)) return;
      value = next;
      for (const listener of [...listeners]) listener(next);
    },
    /** Hears the value as it is, and every later one. */
    follow(listener: (value: T) => void): () => void {
      listeners.add(listener);
      listener(value);
      return () => listeners.delete(listener);
    },
  };
}

export type Watched<T> = ReturnType<typeof watched<T>>;
