/*
 * Checks how the sign-in item is written and read back, against a login item store kept in memory.
 * Each test builds its store with `system`, then either applies a setting and looks at the writes,
 * the answer and the log lines, or reads a prepared item directly. The store adopts what is
 * written unless a test fixes its answer, which is how a system that disagrees is played.
 */
import { expect, test } from 'vitest';
import type { LoginItemState } from '../../platform/contract.ts';
import {
  applyStartAtSignIn,
  type LoginItemDeps,
  readLoginItem,
  startAtSignInInEffect,
  startAtSignInTurnedOff,
} from './start-at-sign-in.ts';

const LEGACY = 'ai.corvanta.larkpin';
const NOTHING: LoginItemState = { openAtLogin: false, executableWillLaunchAtLogin: false, launchItems: [] };

/** A system that keeps what it is told, unless `stays` says how it answers all the same. */
function system(change: Partial<LoginItemDeps>, stays?: Partial<LoginItemState>) {
  const written: unknown[] = [];
  let state = { ...NOTHING, ...stays };
  const deps: LoginItemDeps = {
    platform: 'win32',
    installed: true,
    legacyName: LEGACY,
    items: {
      read: () => state,
      write({ openAtLogin, ...item }) {
        written.push({ openAtLogin, ...item });
        // A write under the legacy name is recorded but leaves the state alone. Otherwise the
        // removal that follows a registration on Windows would switch the new item off, and
        // `apply(true)` would answer 'refused'.
        if (!stays && item.name !== LEGACY) {
          state = { ...state, openAtLogin, executableWillLaunchAtLogin: openAtLogin };
        }
      },
    },
    ...change,
  };
  const lines: string[] = [];
  const apply = (on: boolean, shown: boolean | null = true) =>
    applyStartAtSignIn(deps, { on, shown, log: line => lines.push(line) });
  return { deps, written, lines, apply };
}

test('on Windows the item starts the app out of sight, and the one of earlier versions goes', () => {
  const { apply, written } = system({});
  expect([apply(true), apply(false)]).toEqual(['applied', 'applied']);
  expect(written).toEqual([
    { openAtLogin: true, args: ['--hidden'] },
    { openAtLogin: false, name: LEGACY },
    { openAtLogin: false, args: ['--hidden'] },
    { openAtLogin: false, name: LEGACY },
  ]);
});

// The last column holds the `openAtLogin` of each write in order. With `shown` false the wish `on
// && shown` is false, so both the own item and the legacy one are removed: two writes. The empty
// lists come from the early return, which answers 'applied' without touching the system.
test.each([
  ['nothing before the organization was heard', {}, null, []],
  ['no item while the organization keeps the app out of sight', {}, false, [false, false]],
  ['nothing for a copy that is not installed', { installed: false }, true, []],
  ['nothing on Linux', { platform: 'linux' }, true, []],
] as const)('%s', (_what, change, shown, wrote) => {
  const { apply, written } = system(change);
  expect(apply(true, shown)).toBe('applied');
  expect(written.map(item => (item as { openAtLogin: boolean }).openAtLogin)).toEqual(wrote);
});

// The status reads as `on: false, approval: true`. Asked for true, that is 'approval'. Asked for
// false, `on` already matches, but an item still waiting for approval is not gone, hence
// 'refused'.
test.each([
  [true, 'approval', 'start at sign-in is waiting for approval in System Settings'],
  [false, 'refused', 'start at sign-in was not removed: the OS reports otherwise'],
])('macOS that waits for approval, asked to be %s, answers %s', (on, answer, line) => {
  const { deps, apply, lines } = system({ platform: 'darwin' }, { status: 'requires-approval' });
  expect([apply(on), lines]).toEqual([answer, [line]]);
  expect(startAtSignInInEffect(deps)).toBe(true);
});

test('a system that refuses the change is told apart from one that took it', () => {
  const { deps, apply, lines } = system({});
  deps.items.write = () => {
    throw new TypeError('denied to ada');
  };
  // Only the class of the error is logged; its message may name a person.
  expect([apply(true), lines]).toEqual(['refused', ['start at sign-in was not registered: TypeError']]);
});

test.each([
  ['turned off in Windows', 'ai.corvanta.desktop', false, { on: false, approval: false, turnedOff: true }],
  ['on', 'ai.corvanta.desktop', true, { on: true, approval: false, turnedOff: false }],
  ['another app’s', 'other', true, { on: false, approval: false, turnedOff: false }],
])('a package reads its own item: %s', (_what, name, enabled, state) => {
  const target = { path: 'C:\\alias.exe', name: 'ai.corvanta.desktop' };
  const { deps } = system({ target }, { launchItems: [{ name, scope: 'user', enabled }] });
  expect(readLoginItem(deps)).toEqual(state);
  expect(startAtSignInTurnedOff(deps)).toBe(state.turnedOff);
});

// One launch item with `executableWillLaunchAtLogin` false counts as disabled, so `on` can come
// only from the legacy name here.
test('the item of an earlier version counts until it is replaced', () => {
  const { deps } = system({}, { launchItems: [{ name: LEGACY, scope: 'user', enabled: true }] });
  expect(readLoginItem(deps)?.on).toBe(true);
});
