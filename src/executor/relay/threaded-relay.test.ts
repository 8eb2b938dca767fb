import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { describe, expect, test, vi } from 'vitest';
import { createLocalServices } from '../../../local-services/create-local-services.ts';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import { registeredComputer } from './testing/connected-computer.ts';
import { createThreadedDeviceRelay, type ThreadedRelayDeps } from './threaded-relay.ts';

const quiet: ThreadedRelayDeps = {
  apiBase: 'http://127.0.0.1:1',
  customerId: 1,
  userId: 2,
  deviceId: '0'.repeat(64),
  signConnect: async () => '',
  run: async () => ({ ok: true }),
  managedSettings: () => null,
  settled: () => {},
  onStatus: () => {},
  log: () => {},
};

test('a call travels through the thread and back, as large as a result may be', async () => {
  const entry = fileURLToPath(new URL('../../entries/relay-worker.ts', import.meta.url));
  const options = { bundle: true, platform: 'node', format: 'cjs', target: 'node20', write: false } as const;
  const { outputFiles } = await build({ ...options, entryPoints: [entry] });
  const services = await createLocalServices();
  const computer = await registeredComputer(services);
  const made: DeviceEnvelope = { ok: true, text: 'ü'.repeat(8 * 1024 * 1024 - 100) };
  const rechecked: boolean[] = [];
  const settled = vi.fn();
  const statuses: string[] = [];
  const relay = createThreadedDeviceRelay(outputFiles[0]!.text, {
    ...quiet,
    ...computer,
    run: async () => made,
    async recheck(envelope) {
      rechecked.push(envelope === made);
      return null;
    },
    settled,
    onStatus: status => statuses.push(status),
  });
  relay.ensure();
  const call = { device: computer.deviceId, sessionId: 'c1', name: 'fs_read_text', args: {} };
  expect(await services.calls.call(call)).toMatchObject({ outcome: 'answered', envelope: made });
  await vi.waitFor(() => expect(settled).toHaveBeenCalledOnce());
  expect(settled.mock.calls[0]![0]).toBe(made);
  expect([settled.mock.calls[0]![1], rechecked, statuses]).toEqual([true, [true], ['open']]);
  relay.stop();
  await services.close();
});

describe('a thread that ends', () => {
  /** Says what it is told to say, and ends when new settings come. */
  const script = (status: string) => `
    const { parentPort, workerData } = require('node:worker_threads');
    parentPort.on('message', ({ kind }) => {
      if (kind === 'managed-settings') process.exit(3);
      parentPort.postMessage({ kind: 'log', line: kind + ' ' + JSON.stringify(workerData.managedSettings) });
      parentPort.postMessage({ kind: 'status', status: '${status}' });
    });`;

  function start(source: string) {
    const heard: string[] = [];
    const restarts: (() => void)[] = [];
    let report: unknown = null;
    const relay = createThreadedDeviceRelay(source, {
      ...quiet,
      managedSettings: () => report as null,
      onStatus: status => heard.push(status),
      log: line => heard.push(line),
      timers: {
        setTimeout(run, ms) {
          if (ms === 2_000) restarts.push(run);
          return 0 as never;
        },
        clearTimeout: () => {},
      },
    });
    return { relay, heard, restarts, setReport: (next: unknown) => void (report = next) };
  }

  test('is followed by one that knows the newest settings and connects', async () => {
    const { relay, heard, restarts, setReport } = start(script('open'));
    relay.ensure();
    await vi.waitFor(() => expect(heard).toEqual(['connect null', 'open']));
    relay.reportSettings();
    await vi.waitFor(() => expect(restarts).toHaveLength(1));
    expect(heard.splice(0)).toEqual(['connect null', 'open', 'device relay thread stopped (3)', 'error']);
    setReport('new');
    relay.reportSettings();
    restarts[0]!();
    await vi.waitFor(() => expect(heard).toEqual(['connect "new"', 'open']));
    relay.reportSettings();
  });

  test('after the device was refused is followed by one that waits to be asked', async () => {
    const { relay, heard, restarts } = start(script('signed-out'));
    relay.ensure();
    await vi.waitFor(() => expect(heard).toEqual(['connect null', 'signed-out']));
    relay.reportSettings();
    await vi.waitFor(() => expect(restarts).toHaveLength(1));
    restarts[0]!();
    relay.ensure();
    await vi.waitFor(() => expect(heard.at(-1)).toBe('signed-out'));
    expect(heard.slice(2)).toEqual(['device relay thread stopped (3)', 'connect null', 'signed-out']);
    relay.reportSettings();
  });

  test('with a failure is told by the class of it, and tried again', async () => {
    const { heard, restarts } = start("throw new RangeError('/home/mara')");
    await vi.waitFor(() => expect(restarts).toHaveLength(1));
    expect(heard).toEqual(['device relay thread failed: RangeError']);
  });
});
