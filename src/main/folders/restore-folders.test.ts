/*
 * Tests how conversations get their folders back in a second app started over the same temporary
 * home. Most cases begin with restart(), which shares three folders in one app and returns another
 * whose windows hold no grants yet. The page's request is then sent through the window, and its
 * answer is checked together with the folders it now holds and those still remembered. The home in
 * `place` is shared state, made anew before each test and removed after it. Hooks on the app's
 * controls let a reload, a deletion or a change of person fall into the middle of a restore.
 */
import { renameSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createRestoreFolders } from './restore-folders.ts';
import { noSeparateCopies } from './separate-copies.ts';
import { createFolderApp, createHome, type FolderApp } from './testing/folder-app.ts';

const [ADA, BEN] = ['1:1:1', '2:1:1'];
const [FIRST, SECOND] = ['a'.repeat(32), 'b'.repeat(32)];
type Window = Awaited<ReturnType<FolderApp['openWindow']>>;

let place: ReturnType<typeof createHome>;
beforeEach(() => {
  place = createHome();
});
afterEach(() => place.remove());

/**
 * The policy is read before the window opens, so a restore does not have to wait for it. Passing
 * an earlier app's repositories carries its separate copies over, while the grants of that app are
 * gone.
 */
async function startApp(copies?: FolderApp['repositories']) {
  const app = createFolderApp(place.home, copies);
  await app.policy.refresh();
  return { ...app, window: await app.openWindow(ADA) };
}

/** A run in which the first conversation got three folders, two of the same name, and the run after it. */
async function restart() {
  const { window, pick, repositories } = await startApp();
  for (const name of ['app', 'more/app', 'docs']) {
    // The pick has to be set before the share, whose dialog answers with it.
    pick(place.folder(name));
    await window.share(FIRST);
  }
  return startApp(repositories);
}

const restored = (window: Window, sessionId = FIRST) => window.ask('restoreFolders', sessionId);

test('a conversation gets its folders back, in order and under their names, once', async () => {
  const { window, files } = await restart();
  // Nothing is remembered for this conversation, so it has no folder afterwards, and the answer is
  // false.
  expect(await restored(window, SECOND)).toBe(false);
  expect(await restored(window)).toBe(true);
  const grants = files.sessionGrants(window.owner).get(FIRST)!;
  // The second "app" was numbered in the earlier run. The remembered name is handed to the new
  // grant, so it is still "app-2".
  expect(grants.map(({ name }) => name)).toEqual(['app', 'app-2', 'docs']);

  // The grants outlive the reload, so the second request returns early. Equal grants, ids
  // included, show that nothing was granted twice.
  await window.reload();
  expect(await restored(window)).toBe(true);
  expect(files.sessionGrants(window.owner).get(FIRST)).toEqual(grants);
});

// The last column lists what comes back. Losing the first folder costs the conversation the others
// too, while losing an added one costs just that one.
test.each([
  ['its first folder was moved', () => renameSync(`${place.home}/app`, `${place.home}/app-old`), []],
  [
    'a link took the place of its first folder',
    () => {
      renameSync(`${place.home}/app`, `${place.home}/elsewhere`);
      // The path still leads to a folder, but its real path now ends in "elsewhere", which no
      // longer equals the remembered root.
      symlinkSync(`${place.home}/elsewhere`, `${place.home}/app`);
    },
    [],
  ],
  ['an added folder has gone', () => rmSync(`${place.home}/more/app`, { recursive: true }), ['app', 'docs']],
])('when %s', async (_name, change, expected) => {
  const { window, remembered } = await restart();
  change();
  expect(await restored(window)).toBe(expected.length > 0);
  expect(window.folders(FIRST)).toEqual(expected);
  // A folder that is missing on disk stays remembered. Just a refusal by the policy shortens the
  // list.
  expect(remembered.granted(ADA, FIRST)).toHaveLength(3);
});

test('a folder that another conversation has by now does not come back', async () => {
  const { window, pick } = await restart();
  pick(path.join(place.home, 'docs'));
  await window.share(SECOND);
  // The answer is true although "docs" is missing: a refused folder counts as checked, and no
  // later restore has to try it.
  expect(await restored(window)).toBe(true);
  expect(window.folders(FIRST)).toEqual(['app', 'more/app']);
});

test('what the organization refuses is forgotten; what waits for its policy comes back by itself', async () => {
  const { window, control, policy, remembered } = await restart();
  control.policy = null;
  await policy.refresh();
  // With the policy unread the decision is to wait, so the list keeps its three folders and a new
  // restore is registered for the next successful read.
  expect(await restored(window)).toBe(false);
  expect(remembered.granted(ADA, FIRST)).toHaveLength(3);

  control.policy = { allowedFolders: [[path.join(place.home, 'app'), path.join(place.home, 'docs')]] };
  await policy.refresh();
  // The restore started by the policy's read is not awaited by refresh(), so the result has to be
  // polled.
  await vi.waitFor(() => expect(window.folders(FIRST)).toEqual(['app', 'docs']));
  expect(remembered.granted(ADA, FIRST)).toHaveLength(2);

  // A later read that fails takes the folders away for as long as it lasts.
  control.policy = null;
  await policy.refresh();
  expect(window.folders(FIRST)).toEqual([]);
  control.policy = {};
  await policy.refresh();
  // The policy now has no folder list, yet "more/app" stays away, because the earlier refusal took
  // it off the remembered list.
  await vi.waitFor(() => expect(window.folders(FIRST)).toEqual(['app', 'docs']));
});

test('a page that reloads during a restore finds the rest of the folders with the next one', async () => {
  const { window, control } = await restart();
  let followed = 0;
  control.follow = async () => {
    // Reloads on the first call alone, so that the second restore below can run to its end.
    if (++followed === 1) await window.reload();
  };
  await restored(window);
  // How many came back is left open. If the first folder was refused, the next restore starts from
  // the whole list; otherwise the rest was noted as unchecked and is tried alone.
  expect(window.folders(FIRST).length).toBeLessThan(3);
  expect(await restored(window)).toBe(true);
  expect(window.folders(FIRST)).toEqual(['app', 'more/app', 'docs']);
});

test('a deletion or another person during a restore leaves nothing', async () => {
  const changes = [
    (window: Window) => window.ask('endConversation', FIRST),
    (window: Window) => window.ask('endConversation', null),
    (window: Window) => window.signIn(BEN),
  ];
  for (const change of changes) {
    const { window, control } = await restart();
    let followed = 0;
    control.follow = async () => {
      if (++followed === 1) await change(window);
    };
    expect(await restored(window)).toBe(false);
    expect(window.folders(FIRST)).toEqual([]);
    // The next change needs a home without the remembered folders and deletions of this pass. The
    // afterEach hook then removes the last home.
    place.remove();
    place = createHome();
  }
});

test('a separate copy that cannot be looked at is tried again alone, and stays the one the conversation moved into', async () => {
  const before = await startApp();
  const copy = before.repositories.make(place.folder('repo'), ADA, SECOND);
  for (const folder of [place.folder('app'), copy.root]) {
    before.pick(folder);
    await before.window.share(FIRST);
  }
  // Records a move into the copy under the grant id "old", which no grant of the next app has.
  before.repositories.copies.recordEntry(ADA, copy.root, FIRST, '/from', ['old']);

  const { window, repositories, files } = await startApp(before.repositories);
  repositories.unknown.add(copy.root);
  // "app" came back, but the copy is unchecked, and that alone makes the answer false.
  expect(await restored(window)).toBe(false);
  expect(window.folders(FIRST)).toEqual(['app']);
  const [kept] = files.sessionGrants(window.owner).get(FIRST)!;

  repositories.unknown.clear();
  expect(await restored(window)).toBe(true);
  const grants = files.sessionGrants(window.owner).get(FIRST)!;
  // The second restore tried the copy alone, so the first grant is still the same one.
  expect(grants[0]).toEqual(kept);
  // The id "old" has given way to the new grant's id, while the folder it came from is unchanged.
  expect(repositories.records[0]!.entries).toEqual([
    { sessionId: FIRST, from: '/from', copyGrants: [grants[1]!.id] },
  ]);
});

test('on Windows a folder on a share that does not answer in time is tried again later', async () => {
  const { window, files, gates, remembered, policy } = await restart();
  let answers = false;
  // Built directly rather than through the window, so that the gates can hand out a bounded read
  // that fails for "docs". This instance keeps its own notes of unchecked folders, so both calls
  // must go to it.
  const { restoreFolders } = createRestoreFolders({
    files,
    remembered,
    policy,
    copies: noSeparateCopies,
    gates: {
      ...gates,
      boundedFolderRead: (_owner, _person, _document, folder) => async look => {
        if (!answers && folder.endsWith('docs')) throw new Error('remembered folder lookup timed out');
        return look();
      },
    },
  });
  expect(await restoreFolders(window.owner, FIRST)).toBe(false);
  expect(window.folders(FIRST)).toEqual(['app', 'more/app']);
  answers = true;
  expect(await restoreFolders(window.owner, FIRST)).toBe(true);
  expect(window.folders(FIRST)).toEqual(['app', 'more/app', 'docs']);
});

test('two conversations that share a folder both get it back when the policy can be read again', async () => {
  const { window, pick, control, policy } = await startApp();
  pick(place.folder('app'));
  for (const session of [FIRST, SECOND]) await window.share(session);
  control.policy = null;
  await policy.refresh();
  expect([window.folders(FIRST), window.folders(SECOND)]).toEqual([[], []]);
  control.policy = {};
  await policy.refresh();
  // Whichever conversation comes second finds the folder open elsewhere, which would normally
  // refuse it. It passes because it had the folder until the policy became unreadable.
  await vi.waitFor(() => expect([window.folders(FIRST), window.folders(SECOND)]).toEqual([['app'], ['app']]));
});
