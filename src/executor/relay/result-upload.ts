import { ordinaryTimers, type TimerHandle } from '../../foundation/async/timers.ts';
import { timeIsUp } from './service-requests.ts';

/** One upload, whole. */
export const RESULT_TIMEOUT_MS = 120_000;
/** The longest wait until the next piece is taken. */
const RESULT_IDLE_MS = 15_000;
/** The longest wait for the answer after the last piece. */
const RESULT_ANSWER_MS = 30_000;
const UPLOAD_CHUNK_BYTES = 64 * 1024;

export interface UploadLimits {
  idleMs?: number | undefined;
  answerMs?: number | undefined;
}

/**
 * Sends a body piece by piece, as fast as the client takes it, so that a slow line is told from a dead one: the time
 * is up when nothing moves.
 */
export async function boundedByProgress<Answer>(
  bytes: Uint8Array,
  { idleMs = RESULT_IDLE_MS, answerMs = RESULT_ANSWER_MS }: UploadLimits = {},
  send: (body: ReadableStream<Uint8Array>, signal: AbortSignal) => Promise<Answer>,
): Promise<Answer> {
  const request = new AbortController();
  const end = () => request.abort(timeIsUp());
  let sent = 0;
  let progress: TimerHandle | undefined;
  const allow = (ms: number) => {
    clearTimeout(progress);
    progress = ordinaryTimers.setTimeout(end, ms);
  };
  const body = new ReadableStream<Uint8Array>(
    {
      pull(controller) {
        if (sent >= bytes.length) {
          allow(answerMs);
          return controller.close();
        }
        allow(idleMs);
        controller.enqueue(bytes.subarray(sent, (sent += UPLOAD_CHUNK_BYTES)));
      },
    },
    { highWaterMark: 0 },
  );

  allow(idleMs);
  const whole = ordinaryTimers.setTimeout(end, RESULT_TIMEOUT_MS);
  try {
    return await send(body, request.signal);
  } finally {
    clearTimeout(progress);
    clearTimeout(whole);
  }
}
