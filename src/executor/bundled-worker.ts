import { readFileSync } from 'node:fs';
import { type ResourceLimits, Worker } from 'node:worker_threads';

/** The text of a worker's script, which the build puts beside the running one. */
export function readBundledWorker(name: string): string {
  return readFileSync(new URL(name, import.meta.url), 'utf8');
}

export function startBundledWorker(
  source: string,
  workerData: unknown,
  resourceLimits: ResourceLimits = {},
): Worker {
  return new Worker(source, { eval: true, workerData, resourceLimits });
}

/** What a worker's end stands for when it gave no answer. */
export interface EndedWorker<Answer> {
  error(failure: unknown): Answer;
  exit(code: number): Answer;
}

export interface WorkerQuestion<Answer> {
  /** Never fails. */
  answer: Promise<Answer>;
  /** Answers in the worker's place and ends it, also in the middle of its work. */
  settle(value: Answer): void;
}

/** Starts a worker for one answer: its first message. Whatever settles the question first ends the worker. */
export function askBundledWorker<Answer>(
  source: string,
  workerData: unknown,
  ended: EndedWorker<Answer>,
  resourceLimits?: ResourceLimits,
): WorkerQuestion<Answer> {
  return askWorker(() => startBundledWorker(source, workerData, resourceLimits), ended);
}

/** The same for a worker that may have been started before. */
export function askWorker<Answer>(start: () => Worker, ended: EndedWorker<Answer>): WorkerQuestion<Answer> {
  let worker: Worker | undefined;
  let settle: (value: Answer) => void = () => {};
  const answer = new Promise<Answer>(resolve => {
    settle = value => {
      resolve(value);
      void worker?.terminate();
    };
  });
  try {
    worker = start();
    worker.once('message', settle);
    worker.once('error', failure => settle(ended.error(failure)));
    worker.once('exit', code => settle(ended.exit(code)));
  } catch (failure) {
    settle(ended.error(failure));
  }
  return { answer, settle };
}
