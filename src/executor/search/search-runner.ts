import { ordinaryTimers } from '../../foundation/async/timers.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { askWorker, startBundledWorker } from '../bundled-worker.ts';
import { createSearchClock } from './search-clock.ts';
import type {
  GlobAnswer,
  GlobRequest,
  GrepAnswer,
  GrepRequest,
  SearchFailure,
  SearchRequest,
} from './search-request.ts';
import { createSpareWorker } from './spare-worker.ts';

/** Runs each search on a thread of its own, and answers in its place when it takes too long. Never fails. */
export interface SearchRunner {
  grep(request: GrepRequest): Promise<GrepAnswer | SearchFailure>;
  glob(request: GlobRequest): Promise<GlobAnswer | SearchFailure>;
}

const HARD_STOP_GRACE_S = 30;
const GLOB_CALL_S = 30;
/** Room for the largest files as text; without a limit, a search that fills the memory would end the executor. */
const MEMORY = { maxOldGenerationSizeMb: 2048 };

export function createSearchRunner(workerSource: string): SearchRunner {
  const workers = createSpareWorker(() => startBundledWorker(workerSource, undefined, MEMORY));

  async function run<Answer>(
    request: SearchRequest,
    stepMs: number | null,
    hardStopS: number,
  ): Promise<Answer | SearchFailure> {
    const clock = createSearchClock();
    const start = () => {
      const worker = workers.take();
      worker.postMessage({ request, clock: clock.shared });
      return worker;
    };
    const { answer, settle } = askWorker<Answer | SearchFailure>(start, {
      error: failure => ({ error: `search failed: ${failureClass(failure)}` }),
      exit: code => ({ error: `search failed: the search stopped (${code})` }),
    });
    const watchdog =
      stepMs === null
        ? undefined
        : setInterval(
            () => {
              if (clock.stepMs() > stepMs) settle({ error: 'too_expensive' });
            },
            Math.min(50, Math.max(10, stepMs / 4)),
          );
    const hardStop = ordinaryTimers.setTimeout(
      () => settle({ error: 'the search ran past its time budget' }),
      hardStopS * 1000,
    );
    try {
      return await answer;
    } finally {
      clearInterval(watchdog);
      ordinaryTimers.clearTimeout(hardStop);
      // Only now: on a busy computer its start would slow this search.
      workers.prepare();
    }
  }

  return {
    grep(request) {
      const { budget_s, search_timeout_s } = request.limits;
      return run(request, search_timeout_s * 1000, budget_s + search_timeout_s + HARD_STOP_GRACE_S);
    },
    glob: request => run(request, null, GLOB_CALL_S + HARD_STOP_GRACE_S),
  };
}
