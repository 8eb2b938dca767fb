import { homedir } from 'node:os';
import { readBundledWorker } from '../executor/bundled-worker.ts';
import { isMainMessage } from '../executor/contract/messages.ts';
import { createDeviceExecutor } from '../executor/process.ts';
import { installCommandsExit } from '../foundation/processes/commands-exit.ts';
import { openParentPort } from '../foundation/processes/parent-port.ts';

const port = openParentPort();
const executor = createDeviceExecutor({
  post: port.post,
  exit: () => process.exit(),
  log: line => console.error(line),
  workers: { relay: readBundledWorker('relay-worker.cjs'), search: readBundledWorker('search-worker.cjs') },
  home: homedir(),
  platform: process.platform,
  env: process.env,
});
installCommandsExit(executor.stopCommands);
port.onMessage(message => {
  if (isMainMessage(message)) executor.handle(message);
});
