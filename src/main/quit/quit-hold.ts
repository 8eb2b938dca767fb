import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type { Timers } from '../../foundation/async/timers.ts';
import type { Cancellable } from '../../platform/contract.ts';

export interface QuitHoldOptions {
  /** The work that a quit waits for. Its failure does not stop the quit. */
  flushStore(): Promise<unknown>;
  timeoutMs: number;
  timers?: Timers;
}

/**
 * Holds the first quit request back until the work before it has ended, then asks again. The handler listens to
 * the app's quit requests.
 */
export function createFlushBeforeQuit(quit: () => void, { flushStore, timeoutMs, timers }: QuitHoldOptions) {
  let state: 'idle' | 'flushing' | 'flushed' = 'idle';
  let cancelled = false;
  /** What the work has stopped runs again. */
  let undone = false;

  function beforeQuit(event: Cancellable): void {
    if (state === 'flushed') {
      state = 'idle';
      return;
    }
    event.preventDefault();
    // A repeated request confirms the quit.
    cancelled = false;
    if (state === 'idle') void hold();
  }

  async function hold(): Promise<void> {
    state = 'flushing';
    do {
      undone = false;
      await boundedCall(flushStore, timeoutMs, 'cookie store flush before quit', timers).catch(() => {});
      // Cancelled and then asked for once more: the work begins anew.
    } while (undone && !cancelled);
    if (cancelled) {
      cancelled = false;
      state = 'idle';
      return;
    }
    state = 'flushed';
    quit();
  }

  /** True when a quit was held and will not happen. */
  function cancelPendingQuit(): boolean {
    if (state !== 'flushing') return false;
    cancelled = undone = true;
    return true;
  }

  return Object.assign(beforeQuit, { cancelPendingQuit });
}
