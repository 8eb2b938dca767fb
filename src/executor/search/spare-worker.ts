import type { Worker } from 'node:worker_threads';
import { type TimerHandle, unrefSchedule } from '../../foundation/async/timers.ts';

/** The assistant searches in bursts; a thread that waits longer only holds memory. */
const KEEP_MS = 60_000;

/**
 * Has the next search's worker started before it is asked for: starting one takes longer than many a search. Every
 * worker is handed out once.
 */
export function createSpareWorker(start: () => Worker) {
  let spare: Worker | null = null;
  let release: TimerHandle | undefined;

  function take(): Worker {
    const worker = spare ?? start();
    forget();
    worker.ref();
    return worker;
  }

  function prepare(): void {
    if (spare) return;
    const worker = startedOrNull();
    if (!worker) return;
    spare = worker;
    worker.unref();
    // One that ends by itself is not missed: the next search starts its own.
    for (const end of ['error', 'exit']) worker.on(end, () => spare === worker && forget());
    release = unrefSchedule.setTimeout(() => {
      forget();
      void worker.terminate();
    }, KEEP_MS);
  }

  /** The next search will say what is wrong. */
  function startedOrNull(): Worker | null {
    try {
      return start();
    } catch {
      return null;
    }
  }

  function forget(): void {
    spare = null;
    if (release) unrefSchedule.clearTimeout(release);
  }

  return { take, prepare };
}
