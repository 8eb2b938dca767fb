import { parentPort, workerData } from 'node:worker_threads';
import { createRelayConnection } from '../executor/relay/relay-connection.ts';
import { createRelayWorker } from '../executor/relay/relay-worker.ts';
import type { ToRelay } from '../executor/relay/thread-messages.ts';

if (!parentPort) throw new Error('The relay runs only as a thread of the device executor.');
const port = parentPort;

const relay = createRelayWorker({
  init: workerData,
  connection: createRelayConnection(),
  post: message => port.postMessage(message),
});
port.on('message', (message: ToRelay) => relay.handle(message));
