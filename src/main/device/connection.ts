import type { DeviceIdentity, DeviceState } from '../../bridge/device/contract.ts';
import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import type { ToExecutor } from '../../executor/contract/messages.ts';
import type { HelperProcess } from '../../platform/contract.ts';
import type { DeviceKey } from '../identity/device-key.ts';
import type { ReportedCommands } from './command-stops.ts';

/** One person's executor, from its start until the last of it has stopped. */
export interface Connection {
  readonly principal: string;
  readonly identity: DeviceIdentity;
  readonly key: DeviceKey;
  readonly executor: ExecutorProcess;
  /** The commands it runs, which outlive it when it is killed. */
  readonly commands: ReportedCommands;
  /** The app's own runs through it, by their id. */
  readonly runs: Map<number, (answer: DeviceEnvelope) => void>;
  /** What it asked for and may call off, by the question's id. */
  readonly asks: Map<number, AbortController>;
  readonly exited: Promise<void>;
  state: DeviceState;
  /** What it found out about this computer, as the person is shown it. */
  sandbox: Pick<DeviceState, 'sandbox'>;
  missing: Pick<DeviceState, 'shell' | 'python'>;
  /** The text of the managed settings that it was told last. */
  toldSettings: string;
}

export interface ExecutorProcess extends Omit<HelperProcess, 'post'> {
  post(message: ToExecutor): void;
}
