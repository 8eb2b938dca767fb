import { ordinaryTimers } from '../../foundation/async/timers.ts';

export type ConnectionToken = ReturnType<typeof createConnectionToken>;

/** Names the connection on which calls are taken and answered now. There is none while the stream is down. */
export function createConnectionToken() {
  let token: string | null = null;
  const waiting = new Set<() => void>();

  function set(next: string): void {
    token = next;
    for (const wake of [...waiting]) wake();
  }

  /**
   * The token there is, or the next one; null when none comes in time or one of the signals fires first. A token that the
   * service has refused is as good as none.
   */
  function next(refused: string | null, timeMs: number, ...givenUp: AbortSignal[]): Promise<string | null> {
    const usable = () => (token === refused ? null : token);
    return new Promise(resolve => {
      if (usable() !== null || timeMs <= 0 || givenUp.some(signal => signal.aborted))
        return resolve(usable());
      const wake = () => {
        clearTimeout(timer);
        waiting.delete(wake);
        for (const signal of givenUp) signal.removeEventListener('abort', wake);
        resolve(usable());
      };
      const timer = ordinaryTimers.setTimeout(wake, timeMs);
      waiting.add(wake);
      for (const signal of givenUp) signal.addEventListener('abort', wake);
    });
  }

  return {
    current: () => token,
    set,
    clear: () => void (token = null),
    next,
  };
}
