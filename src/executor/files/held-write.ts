import { randomHex } from '../../foundation/text/random-hex.ts';
import { statIdentified } from '../../policy/path-verdict.ts';
import { admitWritePath, type WantedState } from '../../policy/write-admission.ts';
import { Refusal, refuse } from '../contract/envelope.ts';
import {
  MANAGED_SETTINGS_CHANGED,
  WRITE_WHILE_COMMAND,
  WRITE_WHILE_WRITE,
} from '../contract/refusal-texts.ts';
import { refusalOf } from '../folder-paths.ts';
import type { CallArgs, OperationServices } from '../operation.ts';

export type HeldWriteServices = Pick<OperationServices, 'turns' | 'holdWrite' | 'commandDone' | 'userData'>;

const HOLD_ID_BYTES = 16;

/** What every change to files passes: nothing else changes or runs in its folder meanwhile, in the whole app. */
export function createHeldWrite({ turns, holdWrite, commandDone, userData }: HeldWriteServices) {
  /** Waits for earlier changes of the same kind of area, and refuses rather than wait for anything else. */
  function asWrite<T>(area: unknown, root: string, change: () => Promise<T>): Promise<T> {
    return turns.inWriteTurn(String(area), async () => {
      const release = turns.claimFolder(root, 'write') ?? busy(WRITE_WHILE_COMMAND);
      try {
        return await (area === 'root' ? heldAcrossApp(root, change) : change());
      } finally {
        release();
      }
    });
  }

  async function heldAcrossApp<T>(root: string, change: () => Promise<T>): Promise<T> {
    const id = randomHex(HOLD_ID_BYTES);
    try {
      return (await holdWrite({ id, root })) ? await change() : busy(WRITE_WHILE_WRITE);
    } finally {
      commandDone(id);
    }
  }

  /** Refuses a change that was decided under other managed settings than those in force. */
  function refuseStale(args: CallArgs): void {
    if (turns.staleReport(args)) refuse(MANAGED_SETTINGS_CHANGED, { code: 'managed_settings_changed' });
  }

  /** Where the change goes and what is there, as the write admission has it now. */
  async function admit(area: unknown, root: string, inside: string, wanted: WantedState) {
    const ownArea = area === 'root' ? null : root;
    const admission = await admitWritePath(root, inside, wanted, statIdentified, userData, ownArea);
    if (!admission.ok) throw new Refusal(refusalOf(admission));
    return admission;
  }

  return { asWrite, refuseStale, admit };
}

export type HeldWrite = ReturnType<typeof createHeldWrite>;

function busy(sentence: string): never {
  return refuse(sentence, { code: 'folder_busy', retryable: true });
}
