/*
 * Checks how raw answers and pushes about this computer become the values that the page sees. The
 * coercers are called directly with malformed input, while the group runs over a recorded
 * transport whose canned answers are keyed by channel, so a test can compare what was sent as well
 * as what came back. The fixtures are shared and spread into variants, so each case differs from a
 * good value only in what it names.
 */
import { describe, expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import { coerceDeviceState, DEVICE_CHANNELS, parseDeviceIdentity } from './contract.ts';
import { createDeviceGroup } from './group.ts';
import { coerceKavroSelfAnswerResult, coerceKavroSelfView } from './self-enrollment.ts';

/**
 * 64 lowercase hex characters; the last row below relies on the uppercase form being dropped.
 */
const deviceId = 'a1'.repeat(32);
const unanswered = { status: 'unavailable', reason: 'The desktop app could not answer.' };

// Each row is a title, the raw value and the expected state. An unknown status costs the whole
// state, but a bad optional member costs only itself.
test.each<[string, unknown, unknown]>([
  ['nothing', undefined, unanswered],
  ['an unknown status', { status: 'busy', deviceId }, unanswered],
  [
    'everything at once',
    {
      status: 'unavailable',
      deviceId,
      reason: 'x'.repeat(600),
      recoverable: true,
      commands: 'off',
      sandbox: { state: 'setup_required', reason: '', path: '/x' },
      shell: 'missing',
      python: 'found',
      key: 'secret',
    },
    {
      status: 'unavailable',
      deviceId,
      reason: 'x'.repeat(500),
      recoverable: true,
      commands: 'off',
      sandbox: { state: 'setup_required' },
      shell: 'missing',
    },
  ],
  [
    'members out of place',
    { status: 'open', deviceId: deviceId.toUpperCase(), recoverable: true, sandbox: { state: 'gone' } },
    { status: 'open' },
  ],
])('a device state of %s', (_, value, state) => {
  expect(coerceDeviceState(value)).toEqual(state);
});

test('an identity is two positive whole numbers', () => {
  expect(parseDeviceIdentity({ userId: 1, customerId: 2, admin: true })).toEqual({
    userId: 1,
    customerId: 2,
  });
  // 2 ** 53 is one above the largest safe integer, so it fails although it is whole and positive.
  for (const userId of [0, 1.5, '1', 2 ** 53])
    expect(parseDeviceIdentity({ userId, customerId: 5 })).toBeNull();
});

test('the page gets strict answers, pushes in their form, and failures as they are', async () => {
  // 'true' is a string on purpose: the group accepts only the boolean, so the bypass reads as
  // refused.
  const main = recordedTransport({
    [DEVICE_CHANNELS.requestBypass]: 'true',
    [DEVICE_CHANNELS.kavroSelfAnswer]: { view: null },
  });
  const device = createDeviceGroup(main.transport);
  expect(await device.requestBypass()).toBe(false);
  const identity = { userId: 1, customerId: 2 };
  expect(await device.answerKavroSelfEnrollment(identity, 'accept')).toEqual({ view: null });
  // The notice version was left out of the call and travels as null, which keeps its place in the
  // request.
  expect(main.sent.at(-1)).toEqual([DEVICE_CHANNELS.kavroSelfAnswer, identity, 'accept', null]);
  // No answer is recorded for this channel, so the request fails, and the group passes the
  // rejection on.
  await expect(device.connect(identity)).rejects.toThrow();

  const heard: unknown[] = [];
  device.subscribe(state => heard.push(state));
  main.push(DEVICE_CHANNELS.changed, { status: 'open' });
  // A malformed push still reaches the listener, as the unavailable state.
  main.push(DEVICE_CHANNELS.changed, null);
  expect(heard).toEqual([{ status: 'open' }, unanswered]);
});

describe("a company's own enrolment of the computer", () => {
  const notice = { version: 3, title: 'T', collected: ['a'], notCollected: [] };
  const offer = { offered: true, notice, userIdentityId: 7 };
  const enrolled = {
    clientId: 'machine-1',
    tokenEndpoint: 'https://id.test/token',
    customerId: 9,
    userIdentityId: 7,
    noticeVersion: 3,
    acknowledged: true,
  };
  const view = { offer, enrolled, heldByOther: false };

  test('reaches the page without anything more', () => {
    // Without `acknowledged` the record must still read as acknowledged, since only an explicit
    // false counts as no.
    const { acknowledged, ...older } = enrolled;
    expect(acknowledged).toBe(true);
    expect(
      coerceKavroSelfView({ offer, enrolled: { ...older, privateKey: 'x' }, error: 'x'.repeat(600) }),
    ).toEqual({
      ...view,
      error: 'x'.repeat(500),
    });
  });

  // Each change is spread over a good view. Undefined is not null here: a null enrolment would be
  // accepted, a missing one is not.
  test.each<[string, object]>([
    ['an offer without a notice', { offer: { ...offer, notice: undefined } }],
    ["another client's id", { enrolled: { ...enrolled, clientId: 'machine-' } }],
    ['an enrolment that is left out', { enrolled: undefined }],
  ])('%s spoils the whole view', (_, change) => {
    expect(coerceKavroSelfView({ ...view, ...change })).toBeNull();
    expect(coerceKavroSelfAnswerResult({ view: { ...view, ...change } })).toEqual({
      view: null,
      error: 'The desktop app could not answer.',
    });
    // An error that came with the answer wins over the general sentence.
    expect(coerceKavroSelfAnswerResult({ view: { ...view, ...change }, error: 'Why.' })).toEqual({
      view: null,
      error: 'Why.',
    });
  });
});
