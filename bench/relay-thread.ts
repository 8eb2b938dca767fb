// The relay's thread as the app starts it, with a stopwatch: how long each call took from its arrival to the post of
// its result, and how much of that was spent on the request that takes the call.
import { parentPort, workerData } from 'node:worker_threads';
import { createRelayConnection } from '../src/executor/relay/relay-connection.ts';
import { createRelayWorker } from '../src/executor/relay/relay-worker.ts';

const connection = createRelayConnection();
let arrivedAt = 0;
let acceptMs = 0;

const relay = createRelayWorker({
  init: workerData,
  connection: {
    replace: connection.replace,
    async fetch(url, options) {
      const startedAt = performance.now();
      if (url.endsWith('/result')) {
        parentPort!.postMessage({ kind: 'log', line: `measured ${startedAt - arrivedAt} ${acceptMs}` });
      }
      const answer = await connection.fetch(url, options);
      if (url.endsWith('/accept')) acceptMs = performance.now() - startedAt;
      return answer;
    },
  },
  post(message) {
    if (message.kind === 'log' && / arrived at /.test(message.line)) arrivedAt = performance.now();
    parentPort!.postMessage(message);
  },
});
parentPort!.on('message', relay.handle);
