/*
 * Checks when the computer is held awake, with a set of ids standing for the blockers in force.
 * The deps read the shared state at each call, so a test changes a setting by assigning to it, and
 * beforeEach puts the defaults back. The sleep tests go through hold, suspended and resumed in
 * that order, because a sleep counts as an interruption only while work is going on and keep-awake
 * is off.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { createKeepAwake } from './keep-awake.ts';

const state = { on: true, locked: false, offered: false, shown: true, saves: true };
let blockers: Set<number>;
let asked: number;
let keepAwake: ReturnType<typeof createKeepAwake>;

beforeEach(() => {
  Object.assign(state, { on: true, locked: false, offered: false, shown: true, saves: true });
  blockers = new Set();
  asked = 0;
  keepAwake = createKeepAwake({
    enabled: () => state.on,
    locked: () => state.locked,
    blocker: {
      // Answers the id just added: with an empty set it adds 1 and returns 1.
      start: () => Math.max(...blockers.add(blockers.size + 1)),
      stop: id => void blockers.delete(id),
    },
    offered: () => state.offered,
    // With saves false nothing is recorded and the answer is false, as when a write fails.
    setOffered: () => state.saves && (state.offered = true),
    canOffer: () => state.shown,
    async offer() {
      asked++;
      return true;
    },
    turnOn: () => (state.on = true),
  });
});

test('one blocker stands while anything works and keep-awake is on', () => {
  keepAwake.hold('commands', true);
  keepAwake.hold('page:7', true);
  // Shares its beginning with page:7 but is another page, so releasing page:7 has to leave it in
  // place.
  keepAwake.hold('page:70', true);
  expect(blockers.size).toBe(1);
  keepAwake.hold('commands', false);
  keepAwake.release('page:7');
  expect(blockers.size).toBe(1);
  state.on = false;
  keepAwake.refresh();
  expect(blockers.size).toBe(0);
  state.on = true;
  keepAwake.refresh();
  expect(blockers.size).toBe(1);
  keepAwake.stop();
  keepAwake.hold('commands', true);
  expect([blockers.size, keepAwake.active()]).toEqual([0, false]);
});

test('a blocker that cannot start or stop is tried again', () => {
  const blocker = {
    start: vi
      .fn(() => 5)
      .mockImplementationOnce(() => {
        throw new Error('no');
      }),
    stop: vi
      .fn(() => {})
      .mockImplementationOnce(() => {
        throw new Error('no');
      }),
  };
  const lines: string[] = [];
  const none = () => false;
  const settings = { enabled: () => true, locked: none, offered: none, setOffered: none, turnOn: none };
  const awake = createKeepAwake({
    ...settings,
    blocker,
    offer: async () => false,
    log: line => lines.push(line),
  });
  awake.hold('commands', true);
  expect(awake.active()).toBe(false);
  // The first start threw and left nothing held, so refresh tries again and gets id 5.
  awake.refresh();
  awake.hold('commands', false);
  // The stop threw, so the id is kept; forgetting it would leave a blocker that nobody could
  // release.
  expect(awake.active()).toBe(true);
  awake.refresh();
  // Two lines: one for the failed start, one for the failed stop.
  expect([awake.active(), lines.length]).toEqual([false, 2]);
});

describe('after a sleep that interrupted work', () => {
  async function sleepAtWork() {
    state.on = false;
    keepAwake.hold('commands', true);
    keepAwake.suspended();
    await keepAwake.resumed();
  }

  test('the person is asked once, and a yes holds at once', async () => {
    await sleepAtWork();
    expect([asked, blockers.size]).toEqual([1, 1]);
    // Keep-awake is off again, but the offer is already recorded, so this sleep is not marked as
    // an interruption.
    await sleepAtWork();
    expect(asked).toBe(1);
  });

  test('the question waits for a window', async () => {
    state.shown = false;
    await sleepAtWork();
    // The work is over, yet the interruption is remembered until a window can carry the question.
    keepAwake.hold('commands', false);
    state.shown = true;
    await keepAwake.resumed();
    expect(asked).toBe(1);
  });

  test.each([
    ['the organization decides', { locked: true }],
    ['that it was asked cannot be saved', { saves: false }],
  ])('nobody is asked when %s', async (_, change) => {
    Object.assign(state, change);
    await sleepAtWork();
    expect([asked, blockers.size]).toEqual([0, 0]);
  });
});
