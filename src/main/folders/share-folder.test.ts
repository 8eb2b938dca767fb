/*
 * Tests how a conversation comes to hold a folder: by picking one, by taking or making a separate
 * copy, or by continuing another conversation, and how a person adds a Profile folder. A test sets
 * what the dialog will answer, shares through a window, and then compares the returned grant, the
 * window's folders as paths below the home, and the messages shown. Each test has its own home and
 * app from beforeEach. Hooks that run while a dialog is open, a copy is made or a grant is under
 * way put changes into the middle of a flow.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { CopyRecord } from './separate-copies.ts';
import { createFolderApp, createHome, type FolderApp } from './testing/folder-app.ts';

const [ADA, BEN] = ['1:1:1', '2:1:1'];
const [FIRST, SECOND, THIRD] = ['a'.repeat(32), 'b'.repeat(32), 'c'.repeat(32)];

let place: ReturnType<typeof createHome>;
let app: FolderApp;
beforeEach(async () => {
  place = createHome();
  app = createFolderApp(place.home);
  // Without this read, sharing would wait for the policy, which one test below brings about on
  // purpose.
  await app.policy.refresh();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  place.remove();
  vi.restoreAllMocks();
});

describe('picking a folder', () => {
  test('shares it, and opens the next dialog beside it', async () => {
    const window = await app.openWindow(ADA);
    app.pick(place.folder('work/app'));
    expect(await window.share(FIRST)).toMatchObject({ sessionId: FIRST, name: 'app' });
    expect(window.folders(FIRST)).toEqual(['work/app']);

    app.pick(place.folder('other'));
    // Asking for files only wins over asking for a copy: the plain folder is shared itself, and no
    // message appears. Without filesOnly, the same wish for a plain folder fails in the table
    // further down.
    await window.share(SECOND, { filesOnly: true, separateCopy: true });
    expect(app.files.sessionGrants(window.owner).get(SECOND)).toMatchObject([{ filesOnly: true }]);
    // The second dialog starts in "work", the parent of the folder picked before.
    expect(app.desktop.dialogs.shown).toMatchObject([
      { title: 'Let Dovra read a folder' },
      { defaultPath: path.join(place.home, 'work') },
    ]);
    expect(window.messages()).toEqual([]);
  });

  test('ends with nothing shared when the page, the person or the conversation has gone meanwhile', async () => {
    const repository = place.folder('repo');
    // Makes the folder count as a repository, so that a separate copy can be made of it.
    app.repositories.repositories.add(repository);
    const changes: Record<string, (window: Awaited<ReturnType<typeof app.openWindow>>) => unknown> = {
      'a reload': window => window.reload(),
      'another person': window => window.signIn(BEN),
      'the same person again': async window => {
        // The person ends up the same as before, so comparing the person alone would not notice
        // the change. The request must lapse all the same.
        await window.signIn(BEN);
        await window.signIn(ADA);
      },
      'a closed window': ({ window }) => window.destroy(),
      'a deleted conversation': window => window.ask('endConversation', FIRST),
      'all conversations deleted': window => window.ask('endConversation', null),
    };
    for (const [name, change] of Object.entries(changes)) {
      // Six changes at two moments give twelve passes through one app, so each pass must leave no
      // copy behind for the next.
      for (const during of ['dialog', 'copy']) {
        // The change spoils the window, by closing it or signing in someone else for instance, so
        // each pass opens its own.
        const window = await app.openWindow(ADA);
        app.pick(async () => {
          if (during === 'dialog') await change(window);
          return [repository];
        });
        app.repositories.making = async () => {
          if (during === 'copy') await change(window);
        };
        // A deletion that names this conversation lasts as long as the app runs.
        const sessionId = name === 'a deleted conversation' ? FIRST : SECOND;
        expect(
          await window.share(sessionId, { separateCopy: true }),
          `${name} during the ${during}`,
        ).toBeNull();
        expect(window.folders(sessionId)).toEqual([]);
        // A copy that was already made is removed after the share has answered, hence the polling.
        await vi.waitFor(() => expect(app.repositories.records).toEqual([]));
        expect(window.messages()).toEqual([]);
      }
    }
  });

  test('waits for the policy, whose notice goes by itself, and gives remembered folders back then', async () => {
    const before = await app.openWindow(ADA);
    app.pick(place.folder('app'));
    await before.share(FIRST);

    const later = createFolderApp(place.home);
    later.control.policy = null;
    await later.policy.refresh();
    const window = await later.openWindow(ADA);
    window.answer = async () => null;
    // Both shares are left pending on purpose. They end when the policy is read, and are awaited
    // together after that.
    const shares = [window.share(FIRST), window.share(SECOND)];
    await vi.waitFor(() =>
      expect(window.messages()).toEqual(Array(2).fill("Dovra can't share a folder yet")),
    );
    // The first conversation has a folder remembered from the earlier app, so its notice alone can
    // promise a return.
    expect(window.shown.map(({ detail }) => detail.includes('comes back by itself'))).toEqual([true, false]);

    later.control.policy = {};
    await later.policy.refresh();
    // The waiting shares end without a grant or a dialog. The folder checked next comes from the
    // restore that the policy's read set off.
    expect(await Promise.all(shares)).toEqual([null, null]);
    await vi.waitFor(() => expect(window.folders(FIRST)).toEqual(['app']));
    expect(later.desktop.dialogs.shown).toEqual([]);
  });

  test('tells why a folder was not shared', async () => {
    const window = await app.openWindow(ADA);
    const other = await app.openWindow(ADA);
    app.pick(place.folder('.ssh'));
    expect(await window.share(FIRST)).toBeNull();
    expect(window.messages()).toEqual(["Dovra can't read that folder"]);

    app.pick(place.folder('app'));
    // The other window now holds the folder for this same conversation, which keeps the first
    // window from adding one.
    await other.share(FIRST);
    expect(await window.share(FIRST)).toBeNull();
    expect(window.messages().at(-1)).toBe("This conversation can't take another folder");
    // One dialog was for ".ssh" and one for the other window. The last attempt was turned down
    // before a dialog opened.
    expect(app.desktop.dialogs.shown).toHaveLength(2);
  });
});

describe('choosing between a folder and its separate copies', () => {
  /** The home folder holds: a repository and a plain folder that another conversation has, and a copy of each person. */
  async function start() {
    const { repositories } = app;
    const [repo, plain] = [place.folder('repo'), place.folder('plain')];
    repositories.repositories.add(repo);
    const window = await app.openWindow(ADA);
    for (const [sessionId, folder] of [
      [SECOND, repo],
      [THIRD, plain],
    ] as const) {
      app.pick(folder);
      await window.share(sessionId);
    }
    return { window, repo, plain };
  }

  // After the name, the columns are the picked folder, the wishes, the answer to a question, what
  // ends up shared, and how the one message begins. An open repository brings up a question, while
  // an open plain folder is shared at once.
  test.each([
    ['the plain folder of another conversation', 'plain', {}, null, 'plain', null],
    ["another conversation's repository, to use it too", 'repo', {}, 'same', 'repo', 'This folder is open'],
    ["another conversation's repository, to copy it", 'repo', {}, 'copy', 'copy', 'This folder is open'],
    ["another conversation's repository, after all not", 'repo', {}, 'cancel', null, 'This folder is open'],
    ['a repository, as a copy', 'repo', { separateCopy: true }, null, 'copy', null],
    [
      'a plain folder, as a copy',
      'plain',
      { separateCopy: true },
      null,
      null,
      "Dovra couldn't make a separate",
    ],
    [
      'a folder that has gone, as a copy',
      'gone',
      { separateCopy: true },
      null,
      null,
      "Dovra couldn't read this",
    ],
  ] as const)('%s', async (_name, picked, wishes, answer, shared, message) => {
    const { window } = await start();
    // Cases without an answer fall back to the message's own dismissing answer, so an unexpected
    // question does not hang the test.
    window.answer = async ({ dismiss }) => answer ?? dismiss;
    app.pick(path.join(place.home, picked));
    const grant = await window.share(FIRST, wishes);
    const [copy] = app.repositories.records;
    // The word "copy" stands for the path of the copy that was just recorded, since its folder is
    // not known in advance.
    const expected = shared === 'copy' ? path.relative(place.home, copy!.root) : shared;
    expect([grant !== null, window.folders(FIRST)]).toEqual([shared !== null, expected ? [expected] : []]);
    // Checks the number of messages too: one that begins as given yields [true], and none yields
    // an empty list. A message in a case that expects none therefore fails.
    expect(window.messages().map(text => text.startsWith(message ?? ''))).toEqual(message ? [true] : []);
  });

  test('a copy that the conversation has already is shared again, also through a link to its original', async () => {
    const { window, repo } = await start();
    const copy = app.repositories.make(repo, ADA, FIRST);
    symlinkSync(repo, path.join(place.home, 'link'));
    // The link resolves to the repository, of which this conversation already has a copy, so it
    // gets that copy instead of the original.
    app.pick(path.join(place.home, 'link'));
    await window.share(FIRST);
    expect(window.folders(FIRST)).toEqual([path.relative(place.home, copy.root)]);

    // The pick still answers with the link. A copy that cannot be looked at must not be taken for
    // a missing one, so neither the original nor a new copy is shared.
    app.repositories.unknown.add(copy.root);
    expect(await window.share(FIRST)).toBeNull();
    expect(window.messages()).toEqual(["Dovra couldn't check its separate copy"]);
  });

  test('no conversation gets the folder of all copies, and no copy is made in reach of one that has it', async () => {
    const { window, repo } = await start();
    // Brings the folder of all copies into being. While that is not there, holdsAllCopies answers
    // false even for the home folder.
    const copy: CopyRecord = app.repositories.make(repo, ADA, SECOND);
    app.pick(place.home);
    expect(await window.share(FIRST)).toBeNull();
    expect(window.messages()).toEqual(["Dovra can't use this folder"]);

    app.pick(copy.root);
    expect(await window.share(FIRST, { separateCopy: true })).toBeNull();
    expect(window.messages().at(-1)).toBe('This folder is already a separate copy');
    // The same pick without the wish for a copy shares the existing one, and the conversation
    // joins its heirs beside its maker.
    expect(await window.share(FIRST)).toMatchObject({ sessionId: FIRST });
    expect(app.repositories.records[0]!.heirs).toEqual([FIRST]);

    // Grants the folder directly, past the picking flow that has just refused the home folder for
    // such reach. Any copy made now would lie within conversation "x"'s reach.
    await app.files.addGrant({
      owner: window.owner,
      sessionId: 'x',
      folder: path.join(place.home, 'Larkpin'),
    });
    app.pick(repo);
    expect(await window.share(THIRD, { separateCopy: true })).toBeNull();
    expect(window.shown.at(-1)!.detail).toContain('in reach of it');
  });

  test('a copy whose conversation was deleted at once stays for the one that continues it', async () => {
    const { window, repo } = await start();
    const next = 'd'.repeat(32);
    app.pick(repo);
    app.control.follow = async () => {
      // The hook disarms itself first, because continuing the conversation below makes a grant too
      // and would run it again.
      app.control.follow = async () => {};
      await window.ask('copyGrant', FIRST, next);
      // The order matters: the next conversation must be an heir before the first one ends, or
      // nobody would hold the copy and it would be removed.
      await window.ask('endConversation', FIRST);
    };
    // The first conversation was deleted during its own share, so it gets nothing, though its
    // successor keeps the copy.
    expect(await window.share(FIRST, { separateCopy: true })).toBeNull();
    const [copy] = app.repositories.records;
    expect(copy).toMatchObject({ heirs: [next] });
    expect(window.folders(next)).toEqual([path.relative(place.home, copy!.root)]);
  });

  test('a copy that is not recorded for the conversation is not shared', async () => {
    const { window, repo } = await start();
    const copy = app.repositories.make(repo, ADA, SECOND);
    // Lets saving fail, so the conversation cannot be recorded as an heir. Sharing anyway would
    // leave it in a copy whose record does not name it.
    app.repositories.saves = false;
    app.pick(copy.root);
    expect(await window.share(FIRST)).toBeNull();
    expect(window.messages()).toEqual(["Dovra couldn't share the separate copy"]);
    expect(window.folders(FIRST)).toEqual([]);
  });
});

describe('continuing a conversation', () => {
  test('gives the next one the same folder, once', async () => {
    const window = await app.openWindow(ADA);
    app.pick(place.folder('app'));
    await window.share(FIRST);
    expect(await window.ask('copyGrant', FIRST, SECOND)).toMatchObject({ sessionId: SECOND, name: 'app' });
    // The second conversation has its folder already, and the one asked about next has none to
    // pass on. Both end in null without a message.
    expect(await window.ask('copyGrant', FIRST, SECOND)).toBeNull();
    expect(await window.ask('copyGrant', THIRD, 'other')).toBeNull();

    app.pick(place.folder('more'));
    await window.share(FIRST);
    // With two folders in the first conversation, continuing it passes on neither.
    expect(await window.ask('copyGrant', FIRST, THIRD)).toBeNull();
    expect([window.folders(SECOND), window.messages()]).toEqual([['app'], []]);
  });

  test('gives nothing when the first one lost its folder meanwhile, and ends the copy that this kept', async () => {
    const window = await app.openWindow(ADA);
    const copy = app.repositories.make(place.folder('repo'), ADA, FIRST);
    app.pick(copy.root);
    const source = await window.share(FIRST);
    app.control.follow = async () => {
      app.control.follow = async () => {};
      // Takes away the grant being copied while the new one is under way. The hook is disarmed
      // before this, so it acts once.
      await window.ask('revokeGrant', source!.id);
    };
    expect(await window.ask('copyGrant', FIRST, SECOND)).toBeNull();
    expect(window.folders(SECOND)).toEqual([]);
    // The first conversation lost the copy and the second did not get it, so no one holds it and
    // its record goes, shortly after the answer.
    await vi.waitFor(() => expect(app.repositories.records).toEqual([]));
  });
});

test('a Profile folder must be there and allowed, and theirs who asked', async () => {
  const { addOwnFolder } = app.ownFolders;
  const folder = place.folder('notes');
  const yes = () => true;
  expect(await addOwnFolder(ADA, path.join(place.home, 'gone'), yes)).toMatchObject({ ok: false });
  expect(await addOwnFolder(ADA, place.folder('.ssh'), yes)).toMatchObject({ ok: false });
  // The folder itself is fine here. The callback says that the asking person is no longer the one
  // present, and that alone prevents the addition.
  expect(await addOwnFolder(ADA, folder, () => false)).toMatchObject({ ok: false });
  // None of the three failed attempts may leave a trace in the settings.
  expect(app.settings.profileFolderRoots(ADA)).toEqual([]);
  expect(await addOwnFolder(ADA, folder, yes)).toEqual({
    ok: true,
    folder: { root: folder, label: 'notes' },
  });
  expect(app.settings.profileFolderRoots(ADA)).toEqual([folder]);

  app.control.policy = null;
  await app.policy.refresh();
  // Even a folder already on the list is turned down while the policy is unread, with an error
  // that tells the person to wait.
  expect(await addOwnFolder(ADA, folder, yes)).toMatchObject({
    error: expect.stringContaining('until it has read'),
  });
});
