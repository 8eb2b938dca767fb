import { parentPort, workerData } from 'node:worker_threads';
import { scan } from '../executor/search/scan.ts';

const { request, clock } = workerData;
parentPort!.postMessage(scan(request, clock));
