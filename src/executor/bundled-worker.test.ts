import { describe, expect, test } from 'vitest';
import { askBundledWorker } from './bundled-worker.ts';

const ended = {
  error: (failure: unknown) => `failed: ${failure instanceof Error ? failure.message : 'error'}`,
  exit: (code: number) => `exit ${code}`,
};
const ask = (source: string, data?: unknown) => askBundledWorker<string>(source, data, ended);
const POSTS_ITS_DATA =
  "const { parentPort, workerData } = require('node:worker_threads'); parentPort.postMessage(workerData);";

describe('one question to a worker', () => {
  test.each([
    ['its first message answers', `${POSTS_ITS_DATA} parentPort.postMessage('late');`, 'data'],
    ['a failure answers', "throw new Error('broken')", 'failed: broken'],
    ['an end without an answer answers', 'process.exit(3)', 'exit 3'],
    ['a script that is none answers', 'not a script', "failed: Unexpected identifier 'a'"],
  ])('%s', async (_case, source, expected) => {
    expect(await ask(source, 'data').answer).toBe(expected);
  });

  test('a verdict from outside ends the worker in the middle of an endless step', async () => {
    const shared = new Int32Array(new SharedArrayBuffer(4));
    const question = ask(
      "const count = require('node:worker_threads').workerData; for (;;) Atomics.add(count, 0, 1);",
      shared,
    );
    while (Atomics.load(shared, 0) === 0) await new Promise(resolve => setTimeout(resolve, 1));
    question.settle('too long');
    expect(await question.answer).toBe('too long');

    const steps = () => Atomics.load(shared, 0);
    const stoppedSoon = async () => {
      for (let before = steps(); ; before = steps()) {
        await new Promise(resolve => setTimeout(resolve, 10));
        if (steps() === before) return true;
      }
    };
    expect(await stoppedSoon()).toBe(true);
  });

  test('start data that cannot be copied answers as a failure', async () => {
    expect(await ask(POSTS_ITS_DATA, () => {}).answer).toMatch(/^failed: /);
  });
});
