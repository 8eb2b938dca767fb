/*
 * Sends a thousand calls through a connected computer, then forces garbage collection and checks
 * through weak references that their arguments, signals and results are gone.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { createLocalServices } from '../../../local-services/create-local-services.ts';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import { connectComputer } from './testing/connected-computer.ts';

// The flag has to be set before the new context is made, because `gc` is put only into contexts
// created after it.
setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

test('of a thousand ended calls, large ones among them, nothing is kept', async () => {
  const services = await createLocalServices();
  const kept: WeakRef<object>[] = [];
  const computer = await connectComputer(services, {
    async run(name, _session, args, abandoned) {
      const result: DeviceEnvelope = { ok: true, text: 'x'.repeat(name === 'large' ? 15 * 1024 * 1024 : 10) };
      // A listener left on the signal must not keep the call alive.
      abandoned.addEventListener('abort', () => {});
      for (const object of [args, abandoned, result]) kept.push(new WeakRef(object));
      return result;
    },
    settled: () => {},
  });
  computer.relay.ensure();
  for (let count = 1; count <= 1000; count++) {
    // Every hundredth call is large: ten results of 15 MiB, 150 MiB in all, against the limit of
    // 40 MiB below.
    const { outcome } = await computer.call(count % 100 === 0 ? 'large' : 'small');
    expect(outcome).toBe('answered');
  }
  expect(kept).toHaveLength(3000);
  await vi.waitFor(() => {
    // Collects anew at each try, as objects may become free between tries.
    collectGarbage();
    // The last requests may still be on their way out.
    expect(kept.filter(object => object.deref()).length).toBeLessThan(10);
    expect(process.memoryUsage().arrayBuffers).toBeLessThan(40 * 1024 * 1024);
  }, 5_000);
  computer.relay.stop();
  await services.close();
});
