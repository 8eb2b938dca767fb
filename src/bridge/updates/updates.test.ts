import { expect, test, vi } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import {
  coerceUpdateState,
  GENERIC_UPDATE_ERROR,
  normalizeUpdateMessage,
  UPDATE_CHANNELS,
} from './contract.ts';
import { createUpdatesGroup } from './group.ts';

const failed = { status: 'error', message: GENERIC_UPDATE_ERROR };

test.each<[string, unknown, unknown]>([
  ['no state', null, failed],
  ['an unknown status', { status: 'paused' }, failed],
  ['a member of the wrong type', { status: 'idle', version: 3 }, failed],
  [
    'empty and extra members',
    { status: 'downloading', version: '', percent: 101.6, message: ' \n', secret: 1 },
    { status: 'downloading', percent: 100 },
  ],
  [
    'no number',
    { status: 'downloading', version: '2.0.0', percent: Number.NaN },
    { status: 'downloading', version: '2.0.0' },
  ],
  [
    'a long message',
    { status: 'error', message: 'x'.repeat(300) },
    { status: 'error', message: `${'x'.repeat(199)}…` },
  ],
])('a page sees %s well formed', (_, given, state) => {
  expect(coerceUpdateState(given)).toEqual(state);
});

test('a message is the text or the failure in one line', () => {
  expect(normalizeUpdateMessage(new Error(' no\n\tspace '))).toBe('no space');
  expect(normalizeUpdateMessage({ message: 'x' })).toBeUndefined();
});

test('pushes reach each listener until its own end, and failures reach the page', async () => {
  const { transport, push } = recordedTransport();
  const group = createUpdatesGroup(transport);
  const [first, second] = [vi.fn(), vi.fn()];
  const end = group.subscribe(first);
  group.subscribe(second);
  push(UPDATE_CHANNELS.changed, { status: 'idle' });
  end();
  end();
  push(UPDATE_CHANNELS.changed, 'broken');
  expect(first.mock.calls).toEqual([[{ status: 'idle' }]]);
  expect(second.mock.calls).toEqual([[{ status: 'idle' }], [failed]]);
  expect(() => group.subscribe('no' as never)).toThrow(
    new TypeError('subscribe(listener) requires a function'),
  );
  await expect(group.check()).rejects.toThrow('No handler');
});
