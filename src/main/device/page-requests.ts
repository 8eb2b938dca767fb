import { DEVICE_CHANNELS, DEVICE_REFUSED } from '../../bridge/device/contract.ts';
import type { PageContents } from '../../platform/contract.ts';
import type { FilesHost } from '../folders/files-host-contract.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { DeviceHost } from './host.ts';

export interface DevicePageRequestsDeps {
  senders: Pick<PageSenders, 'handleOwned'>;
  /** Registers the window of a page that asks; answers its owner id. */
  ownerOf(page: PageContents): number;
  files: Pick<FilesHost, 'principalGeneration' | 'documentGeneration'>;
  device: Pick<
    DeviceHost,
    'connect' | 'resetKey' | 'getState' | 'bypassAsked' | 'requestBypass' | 'turnOffBypass'
  >;
  /** Settles once the organization's policy was read for the first time. */
  policyRead(): Promise<void>;
  onBypassLeft(): void;
}

/** Reports to a company's collector, which this app does not carry: what a page hears where there is none. */
const NO_COLLECTOR = [
  [DEVICE_CHANNELS.kavroLarkpinUser, false],
  [DEVICE_CHANNELS.kavroSelfEnrollment, null],
  [DEVICE_CHANNELS.kavroSelfAnswer, { view: null, error: 'Not available here.' }],
] as const;

/** Answers the page's requests about this computer as a device of the assistant. */
export function handleDeviceRequests(deps: DevicePageRequestsDeps): void {
  const { senders, ownerOf, files, device, policyRead, onBypassLeft } = deps;
  const { handleOwned } = senders;

  handleOwned(DEVICE_CHANNELS.connect, DEVICE_REFUSED, async ({ sender }, identity) => {
    const owner = ownerOf(sender);
    const isSameAsker = askerOf(owner);
    await policyRead();
    if (sender.isDestroyed()) return DEVICE_REFUSED;
    return isSameAsker() ? device.connect(owner, identity) : device.getState(owner);
  });

  handleOwned(DEVICE_CHANNELS.getState, DEVICE_REFUSED, ({ sender }) => device.getState(ownerOf(sender)));
  handleOwned(DEVICE_CHANNELS.resetKey, DEVICE_REFUSED, ({ sender }) => device.resetKey(ownerOf(sender)));

  handleOwned(DEVICE_CHANNELS.requestBypass, false, async ({ sender }) => {
    const owner = ownerOf(sender);
    const isSameAsker = askerOf(owner);
    const asked = device.bypassAsked(owner);
    await policyRead();
    return !sender.isDestroyed() && isSameAsker() && device.requestBypass(owner, asked);
  });

  handleOwned(DEVICE_CHANNELS.turnOffBypass, undefined, ({ sender }) => {
    device.turnOffBypass(ownerOf(sender));
    onBypassLeft();
  });

  for (const [channel, answer] of NO_COLLECTOR) handleOwned(channel, answer, () => answer);

  /** Whether the window still has the person and the document that it has now. */
  function askerOf(owner: number): () => boolean {
    const person = files.principalGeneration(owner);
    const page = files.documentGeneration(owner);
    return () => files.principalGeneration(owner) === person && files.documentGeneration(owner) === page;
  }
}
