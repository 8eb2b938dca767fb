import { spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Bus, openBus } from '../message-bus.ts';

/** Why tests that need a message bus are passed over, or "". */
export const NO_BUS =
  spawnSync('dbus-daemon', ['--version']).status === 0 ? '' : 'dbus-daemon is not installed';

/** A message bus of the test's own, on which it plays the desktop's services. */
export async function startPrivateBus() {
  const folder = mkdtempSync(join(tmpdir(), 'larkpin-bus-'));
  const address = `unix:path=${join(folder, 'bus')}`;
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address', `--address=${address}`], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const connections: Bus[] = [];
  await new Promise((resolve, reject) => {
    daemon.stdout.once('data', resolve);
    daemon.once('exit', code => reject(new Error(`dbus-daemon ended with ${code}`)));
  });
  return {
    address,
    async open() {
      const bus = await openBus(address);
      connections.push(bus);
      return bus;
    },
    async stop() {
      for (const bus of connections) bus.close();
      daemon.kill();
      await new Promise(resolve => daemon.once('exit', resolve));
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
