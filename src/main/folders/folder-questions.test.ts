/*
 * Checks how folder questions end, by running the real question and page-ask code together and
 * playing the page by hand. Each test gets its own set-up from `start`, registers window 1 with
 * `listen`, reads the question's id from `sent` and answers or withdraws it. Ordinary questions
 * settle with null as soon as the page is lost, while those marked `ending` are asked again under
 * a new id until they are answered or no longer matter.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FILES_CHANNELS, type FolderQuestion } from '../../bridge/files/contract.ts';
import { createFolderQuestions, type FolderAsk } from './folder-questions.ts';
import { createPageAsks } from './page-asks.ts';

const QUESTION: FolderAsk = {
  message: 'Merge it?',
  detail: '',
  options: [
    { id: 'yes', label: 'Yes' },
    { id: 'no', label: 'No' },
  ],
  dismiss: 'no',
};

let log: string[];
beforeEach(() => {
  log = [];
  vi.spyOn(console, 'warn').mockImplementation(line => void log.push(line));
});
afterEach(() => vi.restoreAllMocks());

/** Window 1 is signed in; `sent` and `closed` hold what its page was shown. */
function start() {
  const sent: FolderQuestion[] = [];
  const closed: string[] = [];
  // Both values are read at each call, so a test can change them while a question is open.
  const state = { principal: '1:1:1', reachable: true };
  const asks = createPageAsks({
    pushToOwnedPage(_owner, channel, value) {
      if (channel === FILES_CHANNELS.folderQuestion) sent.push(value as FolderQuestion);
      else closed.push(value as string);
      return state.reachable;
    },
  });
  const windows = { owners: new Set([1]), endingPages: new Set([1]) };
  const questions = createFolderQuestions({ asks, windows, files: { principalOf: () => state.principal } });
  // Gives 'waits' when the promise is still open after 5 ms. The pause also lets the asking loop
  // run on to its next wait.
  const settled = async (promise: Promise<unknown>) =>
    Promise.race([promise, new Promise(resolve => setTimeout(resolve, 5, 'waits'))]);
  return { asks, windows, sent, closed, state, settled, ...questions };
}

test('takes one offered answer, from the page that was asked', async () => {
  const { asks, askFolder, sent, closed, settled } = start();
  asks.listen(1, true);
  const answer = askFolder(1, 'a', QUESTION);
  const [{ id }] = sent as [FolderQuestion];
  // None of these three settles it: another window's answer, an id that was not offered, and a
  // list, which is not strictly equal to the string 'yes'.
  asks.answer(2, id, 'yes');
  asks.answer(1, id, 'maybe');
  asks.answer(1, id, ['yes']);
  expect([await settled(answer), closed]).toEqual(['waits', []]);
  asks.answer(1, id, 'yes');
  // The first answer removed the question, so this one finds nothing and no second closing message
  // is sent.
  asks.answer(1, id, 'no');
  expect([await answer, closed]).toEqual(['yes', [id]]);
});

test('an ordinary question reads as no answer when its page cannot show it, leaves it or is left', async () => {
  const { asks, askFolder, tellAboutFolder, sent, closed, state } = start();
  expect(await askFolder(1, 'a', QUESTION)).toBeNull();
  expect([sent, log[0]]).toEqual([
    [],
    '[desktop] a folder question had no page to ask; it reads as Cancel: Merge it?',
  ]);

  asks.listen(1, true);
  // Shared by all four rounds, so the abort has to come last: an aborted signal would stop any
  // later question from being shown.
  const withdrawn = new AbortController();
  const ends = [
    () => asks.listen(1, false),
    () => asks.withdrawAll(1),
    () => asks.pageGone(1),
    () => withdrawn.abort(),
  ];
  for (const end of ends) {
    // Registers again in each round, because `listen(1, false)` and `pageGone` take the page off
    // the list.
    asks.listen(1, true);
    const told = tellAboutFolder(1, 'a', 'Kept', '', {}, withdrawn.signal);
    end();
    expect(await told).toBe(false);
  }
  asks.listen(1, true);
  state.reachable = false;
  expect(await askFolder(1, 'a', QUESTION)).toBeNull();
  // The question whose push failed is in both lists too, since it is closed like the four notices.
  expect(closed).toEqual(sent.map(({ id }) => id));
});

test("an ended conversation's question waits for a page that shows it, through navigations", async () => {
  const { asks, windows, askFolder, sent, closed, settled } = start();
  windows.endingPages.clear();
  asks.listen(1, true);
  const answer = askFolder(1, 'a', { ...QUESTION, ending: true });
  expect([await settled(answer), sent.length]).toEqual(['waits', 0]);
  expect(log).toEqual(["[desktop] an ended conversation's question waits for a page to show it: Merge it?"]);

  windows.endingPages.add(1);
  // Adding to `endingPages` wakes nobody; registering again does.
  asks.listen(1, true);
  await settled(answer);
  // A navigation that is cancelled, then one that goes through.
  asks.withdrawAll(1);
  await settled(answer);
  windows.endingPages.clear();
  asks.pageGone(1);
  await settled(answer);
  windows.endingPages.add(1);
  asks.listen(1, true);
  await settled(answer);
  // Shown at first, after the withdrawal and after the new page registered: three ids, of which
  // the first two were closed.
  expect(new Set(sent.map(({ id }) => id)).size).toBe(3);
  expect(closed).toHaveLength(2);
  asks.answer(1, sent.at(-1)!.id, 'yes');
  expect(await answer).toBe('yes');
});

test("an ended conversation's question ends with its window or person", async () => {
  for (const who of ['window', 'person']) {
    const { asks, windows, askFolder, state } = start();
    asks.listen(1, true);
    const answer = askFolder(1, 'a', { ...QUESTION, ending: true });
    if (who === 'window') windows.owners.clear();
    else state.principal = '2:1:1';
    // The question was already shown, so withdrawing it makes the loop check window and person
    // again; with either changed, it gives null instead of asking anew.
    asks.withdrawAll(1);
    expect(await answer).toBeNull();
  }
});
