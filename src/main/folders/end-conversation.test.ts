/*
 * Runs the folder flows in a test app with real directories to see what becomes of a separate copy
 * when its conversation is deleted or its folder is no longer shared. Every test starts with one
 * copy that FIRST has been given, then sets the copy's state, the answer to the question or the
 * busy folders, and ends the conversation or revokes the grant. Endings go on after the request is
 * answered, so results on disk, in the records and in the shown messages are mostly waited for.
 */
import { existsSync } from 'node:fs';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { CopyRecord, CopyState } from './separate-copies.ts';
import { createFolderApp, createHome, type FolderApp } from './testing/folder-app.ts';

const ADA = '1:1:1';
const [FIRST, SECOND] = ['a'.repeat(32), 'b'.repeat(32)];
/**
 * Two commits without uncommitted changes is work that may be merged, so the person is offered
 * both keeping and merging.
 */
const WORK: CopyState = { kind: 'known', changes: 0, commits: 2 };
const KEPT = 'Dovra kept the separate copy of "repo"';

let place: ReturnType<typeof createHome>;
let app: FolderApp;
let window: Awaited<ReturnType<FolderApp['openWindow']>>;
let copy: CopyRecord;
// The copy has to exist before it is picked, and `share` then takes the picked folder, so the
// order of these steps matters.
beforeEach(async () => {
  place = createHome();
  app = createFolderApp(place.home);
  await app.policy.refresh();
  window = await app.openWindow(ADA);
  copy = app.repositories.make(place.folder('repo'), ADA, FIRST);
  app.pick(copy.root);
  await window.share(FIRST);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  place.remove();
});

/**
 * Null ends all of the person's conversations.
 */
const end = (sessionId: string | null) => window.ask('endConversation', sessionId);
const record = () => app.repositories.records[0];
const hasWork = () => app.repositories.states.set(copy.root, WORK);

describe('a deleted conversation', () => {
  test('loses its folders for good, and its copy when that has no work', async () => {
    await end(FIRST);
    // Grants and remembered folders are gone as soon as the request is answered; only the removal
    // of the copy from disk needs waiting for.
    expect([window.folders(FIRST), app.remembered.granted(ADA, FIRST)]).toEqual([[], []]);
    await vi.waitFor(() => expect(existsSync(copy.root)).toBe(false));
    expect(window.messages()).toEqual([]);
  });

  // Each row holds the name, what differs from WORK or the settings, the person's answer, the
  // expected option labels and a text that the details must contain.
  test.each([
    ['is merged when the person says so', {}, 'merge', ['Keep the copy', 'Merge into main'], ''],
    ['is kept when they say nothing', {}, 'keep', ['Keep the copy', 'Merge into main'], ''],
    ['is not merged under Bypass', { bypass: true }, 'keep', ['OK'], 'Bypass permissions are on'],
    [
      'is not merged while it has changes',
      { changes: 1 },
      'keep',
      ['OK'],
      '1 uncommitted change and 2 commits',
    ],
  ] as const)('its copy with work %s', async (_name, given, answer, options, sentence) => {
    // The row with `changes: 1` turns WORK into 1 change and 2 commits, which the expected
    // sentence repeats. For the other rows the spread adds nothing.
    app.repositories.states.set(copy.root, { ...WORK, ...('changes' in given && given) });
    if ('bypass' in given) app.settings.setBypass(ADA, true);
    window.answer = async () => answer;
    await end(FIRST);
    // A merged copy loses its record, a kept one stays with `ended` set; either tells that the
    // ending is over.
    await vi.waitFor(() => expect(record() === undefined || record()?.ended).toBe(true));
    expect(window.shown).toMatchObject([{ message: KEPT, ending: true, sessionId: FIRST }]);
    expect(window.shown[0]!.options.map(({ label }) => label)).toEqual(options);
    expect(window.shown[0]!.detail).toContain(sentence);
    expect(app.repositories.merged).toEqual(answer === 'merge' ? [copy.root] : []);
    // With one copy at stake, an empty `merged` list means its directory must still be there.
    expect(existsSync(copy.root)).toBe(app.repositories.merged.length === 0);
  });

  test('leaves its copy to a conversation that still has it', async () => {
    app.pick(copy.root);
    window.answer = async () => 'same';
    await window.share(SECOND);
    await end(FIRST);
    // `ended` marks that the conversation which made the copy is gone, while SECOND remains as
    // heir; that is why nothing is asked.
    await vi.waitFor(() => expect(record()).toMatchObject({ ended: true, heirs: [SECOND] }));
    expect(window.messages()).toEqual([]);
  });

  test('a merge is not made once another conversation took the copy over', async () => {
    hasWork();
    // The takeover happens while the question is open, between its display and the answer "merge",
    // so the flow has to look at the holders again before merging. The notice that follows has a
    // single option and is just dismissed.
    window.answer = async ({ options, dismiss }) => {
      if (options.length === 1) return dismiss;
      app.repositories.copies.inherit(ADA, copy.root, SECOND);
      return 'merge';
    };
    await end(FIRST);
    await vi.waitFor(() => expect(record()).toMatchObject({ ended: true }));
    expect(app.repositories.merged).toEqual([]);
    expect(window.messages().at(-1)).toBe('The copy was not merged');
  });

  test('a copy in which something runs waits for it, and the person hears of it once', async () => {
    // Only these two timers are faked, so the test can move the waiting for a retry forward by
    // hand.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    app.busy.add(copy.root);
    await end(FIRST);
    await vi.waitFor(() => expect(window.messages()).toEqual(['The copy was kept']));
    expect(window.shown[0]!.detail).toContain('asks about it again');
    // Finished copy steps must not start again: the folder is no longer busy and 20 seconds pass,
    // yet the copy stays.
    await app.copySteps.finish();
    app.busy.clear();
    await vi.advanceTimersByTimeAsync(20_000);
    expect(existsSync(copy.root)).toBe(true);

    // The quit was cancelled.
    app.copySteps.reopen();
    // Each try moves the clock 5 seconds on, until the reopened steps come round to the copy and
    // remove it.
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(5_000);
      expect(existsSync(copy.root)).toBe(false);
    });
    // Still the one message from the start: the later removal is silent.
    expect(window.messages()).toHaveLength(1);
  });

  test('a question that reached nobody leaves the copy with its conversation', async () => {
    hasWork();
    window.answer = async () => null;
    await end(FIRST);
    await vi.waitFor(() => expect(window.messages()).toEqual([KEPT]));
    await window.signIn('2:1:1');
    // That something does not happen cannot be waited for, so a short real pause gives a late
    // ending the time to show itself.
    await new Promise(resolve => setTimeout(resolve, 20));
    expect(record()).not.toHaveProperty('ended');
  });

  test('keeps its copy when the person signs out before the copy is looked at', async () => {
    let free = () => {};
    // The pick stays open until `free` is called, which keeps the ending waiting for its turn
    // while the person signs out.
    const picking = app.gates.onePickAtATime(ADA, () => new Promise<void>(resolve => (free = resolve)));
    await end(FIRST);
    await window.signIn(null);
    free();
    await picking;
    await app.copySteps.finish();
    expect([existsSync(copy.root), record()?.ended]).toEqual([true, undefined]);
  });

  test('with all others: every copy ends, each asked about in the conversation that made it', async () => {
    const other = app.repositories.make(place.folder('other'), ADA, SECOND);
    for (const { root } of [copy, other]) app.repositories.states.set(root, WORK);
    await end(null);
    await vi.waitFor(() => expect(app.repositories.records.map(({ ended }) => ended)).toEqual([true, true]));
    // The order follows the records: FIRST's copy was made before SECOND's.
    expect(window.shown.map(({ sessionId }) => sessionId)).toEqual([FIRST, SECOND]);
    expect(window.folders(FIRST)).toEqual([]);
  });

  test('is released again when the list of copies could not be saved', async () => {
    hasWork();
    // With saving switched off, FIRST's release cannot be written down. `ended: true` at the end
    // of the test shows that it was made good later, and the empty `heirs` that SECOND was
    // released too.
    app.repositories.saves = false;
    await end(FIRST);
    await vi.waitFor(() => expect(window.messages()).toEqual([KEPT]));
    await new Promise(resolve => setTimeout(resolve, 20));
    app.repositories.saves = true;
    app.repositories.copies.inherit(ADA, copy.root, SECOND);
    await end(SECOND);
    await vi.waitFor(() => expect(record()).toMatchObject({ ended: true, heirs: [] }));
  });
});

describe('a folder that is no longer shared', () => {
  const stopSharing = () =>
    window.ask('revokeGrant', app.files.sessionGrants(window.owner).get(FIRST)![0]!.id);

  test('ends its copy, unless something runs there', async () => {
    app.busy.add(copy.root);
    await stopSharing();
    await vi.waitFor(() =>
      expect(window.shown[0]?.detail).toContain('Stop it and end the conversation again'),
    );
    app.busy.clear();
    app.pick(copy.root);
    // The first revocation took the grant but left the busy copy in place, so the folder has to be
    // shared again before it can be revoked a second time.
    await window.share(FIRST);
    await stopSharing();
    await vi.waitFor(() => expect(existsSync(copy.root)).toBe(false));
  });

  test('takes the conversation off a copy that others have, and off the move that brought it there', async () => {
    const [grant] = app.files.sessionGrants(window.owner).get(FIRST)!;
    const { copies } = app.repositories;
    copies.inherit(ADA, copy.root, SECOND);
    // The entry names this very grant, so revoking it must drop the entry as well; SECOND as heir
    // keeps the copy itself from being removed.
    copies.recordEntry(ADA, copy.root, FIRST, '/from', [grant!.id]);
    await stopSharing();
    expect(record()).toMatchObject({ ended: true, heirs: [SECOND], entries: [] });
    expect(window.messages()).toEqual([]);
  });
});
