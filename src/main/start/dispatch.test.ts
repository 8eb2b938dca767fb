/*
 * Runs `dispatch` against a recorded platform and checks how the app answers the process's events:
 * a second start, the last window closing, a lost browser and a failed start. `run` completes a
 * start first; the tests then change the returned state or raise an event, and read what was
 * recorded. Changing the state that late works because the listeners look at it when they are
 * called.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppProcess } from '../../platform/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { dispatch, type Shell } from './dispatch.ts';
import { createStartup } from './startup.ts';

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * The default shell logs its calls in `happened`, and `shell` can replace parts of it. `push`
 * returns the new length, so the default `cancelQuit` always answers true, as if a quit had been
 * under way.
 */
async function run(facts: Partial<AppProcess>, shell: Partial<Shell> = {}) {
  const recorded = createRecordedPlatform(facts);
  const startup = createStartup({ platform: recorded.platform, env: {}, exists: () => false });
  const happened: string[] = [];
  await dispatch(startup, () => ({
    start: async () => void happened.push('start'),
    open: () => void happened.push('open'),
    cancelQuit: () => happened.push('cancel') > 0,
    ...shell,
  }));
  return { recorded, state: startup.state, happened };
}

// Without the lock, `dispatch` exits with 0 before it creates the shell, so nothing is logged.
test('a second start builds nothing and ends well', async () => {
  const { recorded, happened } = await run({ takeSingleInstanceLock: async () => false });
  expect([happened, recorded.exits]).toEqual([[], [0]]);
});

// On win32 `--hidden` alone marks a start as not the person's own; on darwin it takes
// `--kavro-start` as well. Such a start leaves the quit under way.
test.each([
  ['win32', ['--hidden'], false],
  ['win32', [], true],
  ['darwin', ['--hidden'], true],
  ['darwin', ['--hidden', '--kavro-start'], false],
  ['linux', ['--hidden'], true],
] as const)('on %s another start with %j is the person’s own: %s', async (platform, argv, isOwn) => {
  const { recorded, state, happened } = await run({ platform });
  const introduce = vi.fn();
  Object.assign(state, { quitting: true, introduceOnOwnLaunch: introduce });
  recorded.startAgain(argv);
  // The second identical start shows that the introduction runs once, while `cancel` and `open`
  // happen each time.
  recorded.startAgain(argv);
  expect(happened).toEqual(['start', ...(isOwn ? ['cancel', 'open', 'cancel', 'open'] : [])]);
  expect(state.quitting).toBe(!isOwn);
  expect(introduce).toHaveBeenCalledTimes(isOwn ? 1 : 0);
});

// darwin stays without windows whatever the presence; elsewhere the presence `collector` is what
// keeps the app running.
test.each([
  ['linux', 'full', [0]],
  ['win32', null, [0]],
  ['win32', 'collector', []],
  ['darwin', 'full', []],
] as const)(
  'on %s in presence %s, the last window that closes ends the app: %j',
  async (platform, presence, exits) => {
    const { recorded, state } = await run({ platform });
    state.presence = presence;
    recorded.platform.windows.create({ width: 1, height: 1, bridgeScript: '' }).close();
    expect(recorded.exits).toEqual(exits);
  },
);

// The app ends in both cases; the box is left out when it was quitting anyway.
test.each([
  [false, 1],
  [true, 0],
])('a browser that ends while the app quits (%s) is told in %i boxes', async (quitting, boxes) => {
  const { recorded, state } = await run({});
  state.quitting = quitting;
  recorded.loseShell('The browser ended.');
  // The listener awaits the box before it quits, so the exit arrives a little after the event.
  await vi.waitFor(() => expect(recorded.exits).toEqual([0]));
  expect(recorded.dialogs.shown).toHaveLength(boxes);
});

/**
 * The message holds a path on purpose: the last assertion below checks that its folder name does
 * not reach a box.
 */
const fail = async () => {
  throw new Error('no disk at /home/ada/secret');
};

// In the third row the lock itself throws, before a shell exists, and the failure still takes the
// same way out.
test.each([
  ['the start', { argv: [] }, 1],
  ['the start for nobody in particular', { argv: ['--kavro-start', '--hidden'] }, 0],
  ['the question whether the app runs already', { takeSingleInstanceLock: fail }, 1],
])('a failure of %s ends the app', async (_what, facts, boxes) => {
  const { recorded } = await run({ platform: 'win32', ...facts }, { start: fail });
  expect(recorded.exits).toEqual([1]);
  expect(recorded.reports.map(({ kind }) => kind)).toEqual(['exception']);
  expect(recorded.dialogs.shown).toHaveLength(boxes);
  expect(JSON.stringify(recorded.dialogs.shown)).not.toContain('ada');
});
