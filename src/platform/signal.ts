import type { Cancellable, Unsubscribe } from './contract.ts';

/** One event that others listen to. Every listener hears it, in the order in which they came. */
export interface Signal<Values extends unknown[]> {
  on(listener: (...values: Values) => void): Unsubscribe;
  emit(...values: Values): void;
}

export function createSignal<Values extends unknown[] = []>(): Signal<Values> {
  let listeners: ((...values: Values) => void)[] = [];
  return {
    on(listener) {
      // A wrapper of its own, so that one function registered twice ends once per registration.
      const entry = (...values: Values) => listener(...values);
      listeners = [...listeners, entry];
      return () => {
        listeners = listeners.filter(other => other !== entry);
      };
    },
    emit(...values) {
      for (const listener of listeners) {
        try {
          listener(...values);
        } catch (error) {
          // One listener's fault keeps no other from hearing; it surfaces as the process's uncaught error.
          queueMicrotask(() => {
            throw error;
          });
        }
      }
    },
  };
}

/** Asks every listener; true when one of them called `preventDefault`. */
export function emitCancellable<Event extends Cancellable>(
  signal: Signal<[Event]>,
  details: Omit<Event, keyof Cancellable>,
): boolean {
  let prevented = false;
  const event = {
    ...details,
    get defaultPrevented() {
      return prevented;
    },
    preventDefault() {
      prevented = true;
    },
  } as Event;
  signal.emit(event);
  return prevented;
}
