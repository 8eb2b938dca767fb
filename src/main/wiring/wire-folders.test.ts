/*
 * Runs the folder hosts with real files, a real files server process and local sign-in services,
 * and talks to them over the page channels as a page would. The services and the built server are
 * shared by the tests, while a new home folder before each test holds the stores and the one
 * folder that can be picked. startApp wires one app; calling it twice over the same home plays a
 * restart, provided the first files host is disposed in between. What the neighbouring hosts are
 * told is collected in happened, in order.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createLocalServices, type LocalServices } from '../../../local-services/create-local-services.ts';
import { createTestBrowser } from '../../../local-services/testing/test-computer.ts';
import { FILES_CHANNELS, type FilesCallRequest, type FilesState } from '../../bridge/files/contract.ts';
import { createHelperProcesses } from '../../platform/system/helper-processes.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { resolveDesktopOrigins } from '../../policy/origins.ts';
import { handleFilesRequests } from '../folders/files-handlers.ts';
import { noFolderBranches } from '../folders/files-host.ts';
import { buildFilesServer } from '../folders/files-server/testing/built-files-server.ts';
import type { FolderFlows } from '../folders/folder-flows-contract.ts';
import { noSeparateCopies } from '../folders/separate-copies.ts';
import { createCopySteps } from '../quit/copy-steps.ts';
import { createPageSenders } from '../requests/page-senders.ts';
import { type FolderHub, wireFolders } from './wire-folders.ts';

/**
 * The principals under which the local services know mara and ines. A token of one doesn't confirm
 * the other.
 */
const MARA = '2101:3101:31';
const INES = '2203:3203:47';
/**
 * Well-formed conversation ids of 32 characters; the last test shows that '../x' is refused.
 */
const [FIRST, SECOND] = ['a'.repeat(32), 'b'.repeat(32)];

let services: LocalServices;
let server: Awaited<ReturnType<typeof buildFilesServer>>;
const tokens: Record<string, string> = {};
beforeAll(async () => {
  [services, server] = await Promise.all([createLocalServices(), buildFilesServer()]);
  for (const [principal, person] of [
    [MARA, 'mara'],
    [INES, 'ines'],
  ] as const) {
    // Each person gets a separate browser, so the second sign-in can't replace the session of the
    // first.
    const browser = createTestBrowser(services);
    await browser.signIn(person);
    tokens[principal] = await browser.token();
  }
});
afterAll(async () => {
  server.remove();
  await services.close();
});

let home = '';
const started: FolderHub[] = [];
beforeEach(() => {
  // The temporary folder can be a symbolic link, as on macOS. The files host resolves real paths,
  // so the test has to start from the real one for the two to match.
  home = realpathSync(mkdtempSync(path.join(tmpdir(), 'larkpin-folders-app-')));
  mkdirSync(path.join(home, 'app'));
  writeFileSync(path.join(home, 'app', 'notes.md'), '');
});
afterEach(async () => {
  // splice empties the list for the next test while handing over its hosts. They are disposed
  // before the folder is removed, since their server processes may still use it. The restart test
  // disposes its first host itself, so dispose has to bear a second call.
  await Promise.all(started.splice(0).map(({ files }) => files.dispose()));
  rmSync(home, { recursive: true });
});

/** The app as far as folders go, with real people, files server and stores; a pick takes the one folder at once. */
function startApp() {
  const desktop = createRecordedPlatform({
    mainScriptFolder: server.folder,
    path: which => path.join(home, which),
  });
  const platform = { ...desktop.platform, helpers: createHelperProcesses() };
  const origins = resolveDesktopOrigins({
    authServerUrl: services.urls.auth,
    desktopTargetUrl: services.urls.workspace,
  });
  const senders = createPageSenders({ ...platform, origins });
  const happened: string[] = [];
  // Returns a callback that adds its name to happened, so a test can check which calls came and in
  // what order.
  const note = (what: string) => () => void happened.push(what);
  const questions = {
    listen: note('listen'),
    answer: note('answer'),
    withdrawAll: note('withdraw'),
    pageGone: note('page gone'),
  };
  const folders = wireFolders({
    platform,
    senders,
    policy: { current: () => ({}) },
    signIn: { origin: services.urls.auth, fetch },
    copies: noSeparateCopies,
    branches: noFolderBranches,
    copySteps: createCopySteps(),
    questions,
    device: { commandRunningIn: () => false, refresh: note('refresh') },
    terminals: { busyIn: () => false, dropOwner: note('terminals'), reconcile() {} },
    onPrincipalApplied: ({ before, after, why }) =>
      void happened.push(`${before} to ${after} ${why ?? ''}`.trim()),
  });
  const { files, remembered } = folders;
  // Only the two flows that the tests reach are here. The cast below hides that the others are
  // undefined, so a test that needs another one must add it.
  const flows: Partial<FolderFlows> = {
    requestGrant: (owner, sessionId) => files.addGrant({ owner, sessionId, folder: path.join(home, 'app') }),
    async restoreFolders(owner, sessionId) {
      // Looks up the conversation under the person who is bound to the page now. Somebody else's
      // conversation therefore yields an empty list and the answer false, and nothing is granted.
      const had = remembered.granted(files.principalOf(owner) ?? '', sessionId);
      for (const { root, name } of had)
        await files.addGrant({ owner, sessionId, folder: root, restore: { name } });
      return had.length > 0;
    },
  };
  handleFilesRequests({ senders, folders, questions, flows: flows as FolderFlows });

  function openWindow(url = services.urls.workspace) {
    const window = platform.windows.create({ width: 800, height: 600, bridgeScript: '' });
    // The address committed here decides whether the requests count as coming from the app's own
    // page.
    const { page } = desktop.recordOf(window);
    page.commit(url);
    const ask = (channel: keyof typeof FILES_CHANNELS, ...values: unknown[]) =>
      desktop.ask(page.contents, FILES_CHANNELS[channel], ...values);
    return {
      window,
      page,
      ask,
      signIn: (principal: string) => ask('setPrincipal', principal, tokens[principal]),
      // Gives the conversations with a live grant in this window first, then those in the person's
      // stored record. The two can differ: [[], [SECOND]] means that SECOND is remembered but not
      // granted here.
      async conversations() {
        const { grants } = (await ask('getGrants')) as FilesState;
        return [
          grants.map(({ sessionId }) => sessionId),
          Object.keys((await ask('conversationFolders')) as object),
        ];
      },
      /** What the page was told last. */
      told: () =>
        page.pushes.findLast(({ channel }) => channel === FILES_CHANNELS.changed)?.values[0] as FilesState,
    };
  }
  started.push(folders);
  return { folders, openWindow, happened };
}

test("two people who share one folder never see each other's conversations, also after a restart", async () => {
  const before = startApp();
  const [left, right] = [before.openWindow(), before.openWindow()];
  await Promise.all([left.signIn(MARA), right.signIn(INES)]);
  const grant = (await left.ask('requestGrant', FIRST)) as { id: string };
  await right.ask('requestGrant', SECOND);
  expect(await left.conversations()).toEqual([[FIRST], [FIRST]]);
  expect(await right.conversations()).toEqual([[SECOND], [SECOND]]);

  const call: FilesCallRequest = {
    sessionId: FIRST,
    grantId: grant.id,
    name: 'desktop_search_files',
    args: { pattern: '*.md' },
  };
  expect(await left.ask('call', call)).toEqual({ ok: true, content: [{ type: 'text', text: 'notes.md' }] });
  // The grant id is a real one, but it belongs to the left window, so knowing it doesn't help the
  // right one.
  expect(await right.ask('call', call)).toMatchObject({ code: 'NO_GRANT' });

  // Another person signs in to the left window, with a token of their own.
  await left.signIn(INES);
  expect(left.told().grants).toEqual([]);
  // Grants go by window and the record goes by person: the left window lost its grant when Ines
  // signed in, yet it now lists the conversation that she began in the right window.
  expect(await left.conversations()).toEqual([[], [SECOND]]);
  // REVOKED and not NO_GRANT, because this window did hold the grant before the person changed.
  expect(await left.ask('call', call)).toMatchObject({ code: 'REVOKED' });
  // The first app has to let go of its files host before the second one opens the same stores.
  await before.folders.files.dispose();

  const after = startApp();
  const [mara, ines] = [after.openWindow(), after.openWindow()];
  // Nothing is shown before somebody has signed in, although both records are on disk by now.
  expect(await mara.conversations()).toEqual([[], []]);
  await Promise.all([mara.signIn(MARA), ines.signIn(INES)]);
  expect(await Promise.all([mara.ask('restoreFolders', SECOND), ines.ask('restoreFolders', FIRST)])).toEqual([
    false,
    false,
  ]);
  expect(await mara.ask('restoreFolders', FIRST)).toBe(true);
  expect(await mara.conversations()).toEqual([[FIRST], [FIRST]]);
  expect(await ines.conversations()).toEqual([[], [SECOND]]);
});

test('a page that claims somebody else is nobody', async () => {
  const app = startApp();
  const { ask, page } = app.openWindow();
  // The claim and the token disagree, and the next call brings no token at all. Neither may bind
  // the page.
  await ask('setPrincipal', MARA, tokens[INES]);
  await ask('setPrincipal', MARA, null);
  expect(app.folders.files.principalOf(page.contents.id)).toBeNull();
  // Both sides are null in each entry, so the page was bound to nobody at any point, not even for
  // a moment between the two calls.
  expect(app.happened.filter(what => what.includes(' to '))).toEqual([
    'null to null unconfirmed',
    'null to null',
    'null to null unconfirmed',
  ]);
  expect([await ask('requestGrant', FIRST), await ask('conversationFolders')]).toEqual([null, {}]);
});

test('grants outlive a reload of the page, not its window', async () => {
  const app = startApp();
  const { ask, page, window, signIn } = app.openWindow();
  await signIn(MARA);
  await ask('requestGrant', FIRST);
  // With endings set, the page is listed in endingPages until its document goes away.
  await ask('listenFolderQuestions', true, { endings: true });
  const { files, windows } = app.folders;
  const owner = page.contents.id;
  expect([...windows.endingPages]).toEqual([owner]);

  // The reload raises this number and takes the page off endingPages, because the new document
  // hasn't asked to listen yet. The grant hangs on the window and stays.
  const document = files.documentGeneration(owner);
  page.contents.reload();
  expect([...windows.endingPages]).toEqual([]);
  expect(files.documentGeneration(owner)).toBeGreaterThan(document);
  expect(((await ask('getGrants')) as FilesState).grants).toHaveLength(1);

  // Clears what the sign-in and the grant left behind, so that the list shows only what closing
  // the window causes.
  app.happened.length = 0;
  window.destroy();
  expect([windows.owners.size, files.sessionGrants(owner).size, files.principalOf(owner)]).toEqual([
    0,
    0,
    null,
  ]);
  expect(app.happened).toEqual(['page gone', 'terminals']);
  // The refresh comes later than the two calls above, so it has to be waited for.
  await vi.waitFor(() => expect(app.happened.at(-1)).toBe('refresh'));
});

test('strangers and malformed requests get the neutral answer and leave no trace', async () => {
  const app = startApp();
  const [stranger, own] = [app.openWindow('https://elsewhere.example/'), app.openWindow()];
  // What a page of another site gets on each channel, even if the ids it sends are well formed.
  const neutral = {
    getGrants: { ready: false, grants: [] },
    requestGrant: null,
    copyGrant: null,
    restoreFolders: false,
  };
  for (const [channel, answer] of Object.entries(neutral)) {
    expect(await stranger.ask(channel as keyof typeof neutral, FIRST, SECOND)).toEqual(answer);
  }
  // The sender is checked before the arguments: the same kind of malformed call gives
  // HOST_UNAVAILABLE to a stranger and INVALID_ARGUMENTS to the app's own page.
  expect(await stranger.ask('call', {})).toMatchObject({ code: 'HOST_UNAVAILABLE' });
  expect(await own.ask('requestGrant', '../x')).toBeNull();
  expect(await own.ask('call', 'no request')).toMatchObject({ code: 'INVALID_ARGUMENTS' });
  expect(await own.ask('openInDefaultApp', FIRST, 'run.sh')).toMatchObject({ code: 'INVALID_ARGUMENTS' });
  // Refused requests don't make a page an owner. The first valid one from the app's own page does,
  // which takes the count from 0 to 1.
  expect(app.folders.windows.owners.size).toBe(0);
  expect(await own.ask('getGrants')).toMatchObject({ ready: true, grants: [] });
  expect(app.folders.windows.owners.size).toBe(1);
});
