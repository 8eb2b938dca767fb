import type { Worker } from 'node:worker_threads';
import { type Timers, unrefSchedule } from '../../foundation/async/timers.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import type { ManagedSettingsReport } from '../../policy/managed-settings-report.ts';
import { startBundledWorker } from '../bundled-worker.ts';
import type { RelayStatus } from '../contract/messages.ts';
import type { RefusedStatus } from './event-stream.ts';
import { createRelayHost, type RelayHostDeps } from './relay-host.ts';
import { createRelayState } from './relay-state.ts';
import type { RelayInit, ToRelay } from './thread-messages.ts';

export interface ThreadedRelayDeps
  extends Omit<RelayHostDeps, 'post' | 'onStatus' | 'now'>,
    Omit<RelayInit, 'managedSettings'> {
  managedSettings(): ManagedSettingsReport | null;
  onStatus(status: RelayStatus, refusal?: RefusedStatus): void;
  timers?: Timers;
}

const RESTART_MS = 2_000;
const SWEEP_MS = 60_000;

/** The relay on a thread of its own, so that no long operation delays it. A thread that ends is followed by another. */
export function createThreadedDeviceRelay(source: string, deps: ThreadedRelayDeps) {
  const { apiBase, customerId, userId, deviceId, managedSettings, log, timers = unrefSchedule } = deps;
  const state = createRelayState(deps.onStatus);
  let thread: { post(message: ToRelay): void; host: ReturnType<typeof createRelayHost> } | null = null;

  function start(): void {
    const init: RelayInit = { apiBase, customerId, userId, deviceId, managedSettings: managedSettings() };
    let worker: Worker;
    try {
      worker = startBundledWorker(source, init);
    } catch (failure) {
      log(`device relay thread could not start: ${failureClass(failure)}`);
      timers.setTimeout(start, RESTART_MS);
      return;
    }
    worker.unref();
    const post = (message: ToRelay) => worker.postMessage(message);
    const host = createRelayHost({ ...deps, post, onStatus: state.fromStream });
    thread = { post, host };

    let failed: string | undefined;
    worker.on('message', host.handle);
    worker.on('error', failure => (failed = failureClass(failure)));
    worker.on('exit', code => {
      log(`device relay thread ${failed === undefined ? `stopped (${code})` : `failed: ${failed}`}`);
      thread = null;
      host.lost();
      state.move('retrying');
      timers.setTimeout(start, RESTART_MS);
    });
    if (state.listening()) post({ kind: 'connect' });
  }

  function sweep(): void {
    void thread?.host.expire();
    timers.setTimeout(sweep, SWEEP_MS);
  }

  start();
  timers.setTimeout(sweep, SWEEP_MS);
  return {
    /** Connects, and stays connected. */
    ensure(): void {
      state.move('connecting');
      thread?.post({ kind: 'connect' });
    },
    stop(): void {
      state.move('dead');
      thread?.post({ kind: 'stop' });
    },
    running: state.listening,
    /** A thread that starts later brings the report of that moment along. */
    reportSettings: () => thread?.post({ kind: 'managed-settings', report: managedSettings() }),
  };
}
