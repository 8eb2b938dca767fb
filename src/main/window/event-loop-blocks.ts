/**
 * An interval timer compares the clock between its own ticks and reports a gap of 250 ms or more,
 * which includes the ordinary 50 ms wait.
 */
const EVENT_LOOP_CHECK_MS = 50;
const EVENT_LOOP_BLOCK_MS = 250;

/** Reports each time the event loop stood still; time asleep does not count. */
export function watchEventLoopBlocks(
  report: (gapMs: number) => void,
  tickMs = EVENT_LOOP_CHECK_MS,
  now: () => number = () => performance.now(),
) {
  let timer: NodeJS.Timeout | undefined;
  let lastTick = 0;

  function stop(): void {
    clearInterval(timer);
  }

  function start(): void {
    stop();
    // Starting afresh on resume keeps the pause out of the first gap.
    lastTick = now();
    timer = setInterval(() => {
      const at = now();
      const gap = Math.round(at - lastTick);
      lastTick = at;
      if (gap >= EVENT_LOOP_BLOCK_MS) report(gap);
    }, tickMs);
    // The check alone must not keep the process running.
    timer.unref();
  }

  start();
  return { suspended: stop, resumed: start, stop };
}
