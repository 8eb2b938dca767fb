/*
 * Sends a page's requests through a recorded platform to the real handlers, with a fake device
 * that notes its calls. The policy read is a promise that the test settles by hand, so the page
 * can be changed while its requests wait.
 */
import { expect, test } from 'vitest';
import { DEVICE_CHANNELS } from '../../bridge/device/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { resolveDesktopOrigins } from '../../policy/origins.ts';
import { createPageSenders } from '../requests/page-senders.ts';
import { handleDeviceRequests } from './page-requests.ts';

type Channel = keyof typeof DEVICE_CHANNELS;

/** A page that asks while the organization's policy is not read yet. */
function createWaitingPage() {
  const desktop = createRecordedPlatform();
  const { platform } = desktop;
  const origins = resolveDesktopOrigins({ desktopTargetUrl: 'https://workspace.test' });
  const { page } = desktop.recordOf(platform.windows.create({ width: 1, height: 1, bridgeScript: '' }));
  page.commit('https://workspace.test/');
  // Raising either number makes the window count as having another person or another document.
  const facts = { person: 1, document: 1 };
  const calls: string[] = [];
  // Replaced at once, since a promise runs its executor synchronously; the returned readPolicy is
  // therefore the real resolver.
  let readPolicy = () => {};
  const policyRead = new Promise<void>(resolve => {
    readPolicy = resolve;
  });
  const state = (status: 'off' | 'connecting') => (owner: number) => {
    calls.push(`${status} ${owner}`);
    return { status };
  };
  handleDeviceRequests({
    senders: createPageSenders({ ...platform, origins }),
    ownerOf: ({ id }) => id,
    files: { principalGeneration: () => facts.person, documentGeneration: () => facts.document },
    device: {
      connect: async owner => state('connecting')(owner),
      getState: state('off'),
      resetKey: state('off'),
      // Counts the calls at the moment of asking. In the first row that is 0, and requestBypass
      // agrees. Were it read after the wait, connect would already have made it 1, and the answer
      // would be false.
      bypassAsked: () => ({ principal: 'ada', leaves: calls.length }),
      requestBypass: (_owner, { leaves }) => leaves === 0,
      turnOffBypass: () => void calls.push('bypass off'),
    },
    policyRead: () => policyRead,
    onBypassLeft: () => void calls.push('terminals'),
  });
  const ask = (channel: Channel, ...values: unknown[]) =>
    desktop.ask(page.contents, DEVICE_CHANNELS[channel], ...values);
  return { page, facts, calls, readPolicy, ask };
}

// The last two columns are the answers to connect and to requestBypass. A page that changed hears
// the plain state, a destroyed one the refusal.
test.each<[string, (page: ReturnType<typeof createWaitingPage>) => void, object, boolean]>([
  ['is still the one that asked', () => {}, { status: 'connecting' }, true],
  ['has another person', ({ facts }) => void (facts.person = 2), { status: 'off' }, false],
  ['was loaded again', ({ facts }) => void (facts.document = 2), { status: 'off' }, false],
  ['is gone', ({ page }) => page.destroy(), { status: 'unavailable', reason: 'Not available here.' }, false],
])(
  'nothing is decided before the policy is read, and then only for a page that %s',
  async (_, change, ...answers) => {
    const waiting = createWaitingPage();
    const asked = [waiting.ask('connect', { userId: 1, customerId: 1 }), waiting.ask('requestBypass')];
    // Lets pending promise callbacks run first, so the empty list shows that the handlers wait,
    // not that they have yet to begin.
    await new Promise(resolve => setImmediate(resolve));
    expect(waiting.calls).toEqual([]);
    change(waiting);
    waiting.readPolicy();
    expect(await Promise.all(asked)).toEqual(answers);
  },
);

test('terminals are judged again after Bypass ended, and a foreign page ends nothing', async () => {
  const { page, ask, calls } = createWaitingPage();
  // The policy stays unread in this test: turning Bypass off does not wait for it.
  await ask('turnOffBypass');
  expect(calls).toEqual(['bypass off', 'terminals']);
  page.commit('https://elsewhere.test/');
  expect(await ask('turnOffBypass')).toBeUndefined();
  expect(await ask('connect', { userId: 1, customerId: 1 })).toMatchObject({ status: 'unavailable' });
  expect(calls).toHaveLength(2);
});
