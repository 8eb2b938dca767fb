/** Tells whether the computer slept during a wait. */
export function createSleepWatch() {
  let asleep = false;
  let sleeps = 0;

  return {
    suspended() {
      asleep = true;
      sleeps += 1;
    },
    resumed() {
      asleep = false;
    },
    /** Answers a check: did the computer sleep since now? */
    begin(): () => boolean {
      const wasAsleep = asleep;
      const before = sleeps;
      return () => wasAsleep || asleep || sleeps !== before;
    },
  };
}

export type SleepWatch = ReturnType<typeof createSleepWatch>;
