/** A longer time-out overflows in the engine and fires at once. */
export const MAX_TIMER_MS = 2_147_483_647;

export type TimerHandle = ReturnType<typeof setTimeout>;

export interface Timers {
  setTimeout(run: () => void, ms: number): TimerHandle;
  clearTimeout(handle: TimerHandle): void;
}

/** The process's ordinary timers; a time past the engine's limit of about 24 days ends at that limit. */
export const ordinaryTimers: Timers = {
  setTimeout: (run, ms) => setTimeout(run, Math.min(ms, MAX_TIMER_MS)),
  clearTimeout: handle => clearTimeout(handle),
};

/** Timers that do not keep the process alive. */
export const unrefSchedule: Timers = {
  setTimeout(run, ms) {
    const handle = ordinaryTimers.setTimeout(run, ms);
    handle.unref();
    return handle;
  },
  clearTimeout: ordinaryTimers.clearTimeout,
};

/** Waits without keeping the process alive. */
export function pause(ms: number): Promise<void> {
  return new Promise(resolve => void unrefSchedule.setTimeout(resolve, ms));
}
