/** Runs the jobs of one key one after another, in the order they came; jobs of other keys run freely. */
export function oneAtATime<Key = string>() {
  /** Per key, what settles when its last job has. Never fails. */
  const tails = new Map<Key, Promise<void>>();

  return function run<T>(key: Key, job: () => T | PromiseLike<T>): Promise<T> {
    const done = (tails.get(key) ?? Promise.resolve()).then(job);
    const forget = () => {
      if (tails.get(key) === tail) tails.delete(key);
    };
    const tail = done.then(forget, forget);
    tails.set(key, tail);
    return done;
  };
}
