import { parentPort } from 'node:worker_threads';
import { scan } from '../executor/search/scan.ts';

parentPort!.once('message', ({ request, clock }) => parentPort!.postMessage(scan(request, clock)));
