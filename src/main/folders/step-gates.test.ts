/*
 * Tests the gates that folder work passes through: the queue per person, the holds on folders, the
 * copy steps, the record of ended conversations and the time limit on lookups of remembered
 * folders. createGates joins the real queue, holds and copy steps to a clock that moves only when
 * the gates wait, so half a minute passes in a few turns of the event loop. The lookups bring
 * their own timers and run on vitest's fake ones instead.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { describe, expect, test, vi } from 'vitest';
import { createCopySteps } from '../quit/copy-steps.ts';
import { createBoundedFolderReads } from './bounded-folder-read.ts';
import { createFolderHolds } from './folder-holds.ts';
import { noSeparateCopies } from './separate-copies.ts';
import { createStepGates } from './step-gates.ts';

const [ADA, BEN] = ['1:1:1', '2:1:1'];

function createGates() {
  // Folders with a terminal in them; a test adds or clears entries to start or end one.
  const busy = new Set<string>();
  const copySteps = createCopySteps();
  let now = 0;
  // writingIn reads the same holds that the gates take, so a test can see whether a folder is held
  // at a given moment.
  const { holdFolders, writingIn } = createFolderHolds(() => false);
  const gates = createStepGates({
    files: { holdFolders, rootGrantedAround: () => true },
    copySteps,
    copies: noSeparateCopies,
    isFolder: async () => true,
    terminalRunningIn: root => busy.has(root),
    commandRunningIn: () => false,
    // Moves the clock by the whole pause, then yields one turn so that other steps can run.
    async wait(ms) {
      now += ms;
      await turn();
    },
    now: () => now,
  });
  return { gates, busy, copySteps, writingIn, clock: () => now };
}

describe('steps on copies', () => {
  test("one person's picks, holds and copy steps run one after another, another person's beside them", async () => {
    const { gates, writingIn } = createGates();
    const order: string[] = [];
    const step = (name: string) => async () => {
      // Records whether the folder is held as the step starts: false for a plain pick, which holds
      // nothing, and true for a merge run through held().
      order.push(`${name} ${writingIn('/copies/a')}`);
      await turn();
      order.push(`${name} ends`);
    };
    await Promise.all([
      gates.onePickAtATime(ADA, step('pick')),
      gates.held(ADA, ['/copies/a', '/work/a'], step('merge')),
      gates.onePickAtATime(BEN, step('other')),
    ]);
    // Ben's lines are left out, because his place among Ada's is not fixed.
    expect(order.filter(line => !line.startsWith('other'))).toEqual([
      'pick false',
      'pick ends',
      'merge true',
      'merge ends',
    ]);
    // Ben's step began before Ada's first had ended, so the two queues do not wait for each other.
    expect(order.indexOf('other false')).toBeLessThan(order.indexOf('pick ends'));
  });

  test('a terminal in the folder is waited for, but not for ever', async () => {
    const { gates, busy, clock, writingIn } = createGates();
    busy.add('/copies/a');
    // Tries are made at 0, 1,000 and so on up to 30,000 ms. The last one meets the deadline and
    // gives 'busy', with the hold released.
    expect(await gates.whileHeld(['/copies/a'], () => 'ran')).toBe('busy');
    expect([clock(), writingIn('/copies/a')]).toEqual([30_000, false]);
    // The terminal ends while this call is under way. Whether the first try or a later one
    // notices, the step runs.
    const held = gates.whileHeld(['/copies/a'], () => 'ran');
    busy.clear();
    expect(await held).toBe('ran');
  });

  test('none starts while the app quits, and the quit waits for the one under way', async () => {
    const { gates, copySteps } = createGates();
    let end = () => {};
    const merging = gates.held(ADA, ['/copies/a'], () => new Promise<void>(resolve => (end = resolve)));
    // Lets the merge get under way, so that `end` has become its resolver and the quit finds a
    // step to wait for.
    await turn();
    let quit = false;
    const finished = copySteps.finish().then(() => (quit = true));
    // Refused because of the quit and not because of a terminal: no folder is busy in this test.
    expect(await gates.held(BEN, ['/copies/b'], () => 'ran')).toBe('busy');
    expect(quit).toBe(false);
    end();
    await Promise.all([merging, finished]);
    copySteps.reopen();
    expect(await gates.held(BEN, ['/copies/b'], () => 'ran')).toBe('ran');
  });
});

test('a conversation deleted during a flow, alone or with all others, is known as ended', () => {
  const { gates } = createGates();
  // A flow would keep this count from its start; it is 0, as nothing has ended yet.
  const before = gates.allEndedOf(ADA);
  gates.noteEnded(ADA, 'one');
  expect([gates.conversationEnded(ADA, 'one', before), gates.conversationEnded(ADA, 'two', before)]).toEqual([
    true,
    false,
  ]);
  // Raises Ada's count from 0 to 1. A flow that kept 0 now counts as ended, while one that starts
  // afterwards keeps 1 and does not.
  gates.noteEnded(ADA, null);
  expect(gates.conversationEnded(ADA, 'two', before)).toBe(true);
  expect(gates.conversationEnded(ADA, 'two', gates.allEndedOf(ADA))).toBe(false);
  expect([gates.conversationEnded(BEN, 'one', 0), gates.conversationEnded(null, 'one', 0)]).toEqual([
    false,
    false,
  ]);
});

describe('remembered folders on a share that does not answer', () => {
  const never = () => new Promise<never>(() => {});

  test('cost two seconds each, and the picker does not open there just after', async () => {
    // Only these are faked; setImmediate stays real. The clock of `performance` has to move
    // together with the timers.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
    try {
      // Changed during the test to stand for a page that has loaded another document.
      const generation = { principal: 1, document: 1 };
      const files = {
        principalGeneration: () => generation.principal,
        documentGeneration: () => generation.document,
      };
      const reads = createBoundedFolderReads({ platform: 'win32', files });
      const timeOut = async (folder: string) => {
        const read = reads.boundedFolderRead(7, 1, 1, folder)!;
        // The catch is attached before the clock moves; otherwise the rejection would come with
        // nobody handling it.
        const looked = read(never).catch((error: Error) => error.message);
        await vi.advanceTimersByTimeAsync(2_000);
        expect(await looked).toBe('remembered folder lookup timed out');
        // Once timed out, the same read also refuses a lookup that would answer at once.
        await expect(read(async () => 'late')).rejects.toThrow('timed out');
      };

      await timeOut('/share/a');
      expect(reads.takePickerLookupHint(7, 1, 1)).toBe('/share/a');
      // The first call used the hint up.
      expect(reads.takePickerLookupHint(7, 1, 1)).toBeUndefined();

      await timeOut('/share/a');
      // A lookup of the same folder that answers clears the hint left by the timeout before it.
      expect(await reads.boundedFolderRead(7, 1, 1, '/share/a')!(async () => 'there')).toBe('there');
      expect(reads.takePickerLookupHint(7, 1, 1)).toBeUndefined();

      await timeOut('/share/a');
      // Two more seconds are enough for the hint to lapse.
      await vi.advanceTimersByTimeAsync(2_000);
      expect(reads.takePickerLookupHint(7, 1, 1)).toBeUndefined();

      await timeOut('/share/a');
      // A hint from the former document is not given to the new one, even when asked for with the
      // new generation.
      generation.document = 2;
      expect(reads.takePickerLookupHint(7, 1, 2)).toBeUndefined();
    } finally {
      // In `finally`, so that a failed expectation does not leave fake timers to the tests after
      // it.
      vi.useRealTimers();
    }
  });

  test('are read as they are elsewhere than on Windows', () => {
    const files = { principalGeneration: () => 1, documentGeneration: () => 1 };
    expect(
      createBoundedFolderReads({ platform: 'linux', files }).boundedFolderRead(7, 1, 1, '/a'),
    ).toBeUndefined();
  });
});
