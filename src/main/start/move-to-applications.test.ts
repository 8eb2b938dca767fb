/*
 * Plays the offer to move through against a recorded platform, with the pressed button and the
 * system's answer given by each row. The real startup dialogs are used, so the check covers what
 * was shown, in which order, and whether the app quit.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppProcess, MessageBox } from '../../platform/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { offerMoveToApplications } from './move-to-applications.ts';
import { createStartup } from './startup.ts';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * Button positions in the offer, counted from 0.
 */
const PRESS_MOVE = 0;
const PRESS_NOT_NOW = 1;

// The last two columns are the messages expected after the offer and the exit codes recorded.
test.each<[string, number, AppProcess['moveToApplicationsFolder'], string[], number[]]>([
  ['not now', PRESS_NOT_NOW, () => true, [], []],
  ['moved', PRESS_MOVE, () => true, [], [0]],
  [
    'a copy is there already',
    PRESS_MOVE,
    onConflict => onConflict('exists'),
    ['Larkpin is already in your Applications folder.'],
    [],
  ],
  [
    'the system refuses',
    PRESS_MOVE,
    () => {
      throw new Error('read-only');
    },
    ['Larkpin could not move itself to your Applications folder.'],
    [],
  ],
])('the offer to move to Applications: %s', async (_how, press, move, told, exits) => {
  const recorded = createRecordedPlatform({ platform: 'darwin', moveToApplicationsFolder: move });
  const { platform } = recorded;
  const { dialogs } = createStartup({ platform, env: {}, exists: () => false });
  recorded.dialogs.press = async () => press;
  offerMoveToApplications({ ...platform, dialogs });
  const window = platform.windows.create({ width: 1, height: 1, bridgeScript: '' });
  // Showing the window twice proves that the offer comes once. The loop ends early if the window
  // is gone.
  for (let times = 0; times < 2 && !window.isDestroyed(); times++) {
    window.show();
    // Gives the handler's pending promises a turn before the next showing or the checks.
    await new Promise(resolve => setImmediate(resolve));
  }
  const messages = recorded.dialogs.shown.map(box => (box as MessageBox).message);
  expect(messages).toEqual(['Move Larkpin to your Applications folder?', ...told]);
  // Only a completed move ends the app; a refusal leaves it running.
  expect(recorded.exits).toEqual(exits);
});
