/*
 * Loads the built bridge script into real pages and compares what `corvantaDesktop` offers and
 * sends with what is expected. Handlers in the main process record each request under the id of
 * the page that sent it, and `openPage` hands that record to the test. The same calls run in an
 * ordinary page and in one that has replaced the built-ins, and an empty page serves for calls
 * with misleading values. The bundle in `dist` has to be built beforehand, since the tests read it
 * from there.
 */
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { serve, startTestShell, type TestShell, until } from './platform/shell-under-test.ts';

/** The page's object as it is shipped, in real pages that do their worst. */
const bridgeScript = fileURLToPath(new URL('../dist/pages/page-bridge.js', import.meta.url));

/**
 * Groups with their methods in the order of `Object.keys`, joined by blanks. The comparison is by
 * order too, so a method that is added, removed or moved in the bridge needs the same change here.
 */
const MEMBERS = {
  getVersion: 'function',
  updates: 'getState check installAndRestart subscribe',
  files:
    'separateCopies getGrants requestGrant copyGrant restoreFolders conversationFolders endConversation revokeGrant call answerFolderQuestion openInDefaultApp setPrincipal subscribe listenFolderQuestions',
  device:
    'connect resetKey getState requestBypass turnOffBypass kavroLarkpinUser kavroSelfEnrollment answerKavroSelfEnrollment subscribe',
  deviceSwitches:
    'list set markTheme setMarkTheme allowMark setMarkIcon allowDesktopControl allowMarkDialog desktopControlApps setDesktopControlApps onChanged',
  terminal: 'open input resize ack close run stopRun listen',
  folderTrust: 'get getRoot set setRoot dismiss',
  customize: 'folders list read write delete recent addRecent browse remove',
  notifications:
    'show onOpen setWorking onAsk askStarted askFailed onDictate dictation markChats onStopChat onMarked onFollowUp followUpFailed',
  browserExtension: 'installed',
  settingsFiles: 'folders read write',
  agentImport: 'detect run',
};

/** Replaces every method that code after it might use. */
const REPLACE_BUILT_INS = `
  const evil = () => 'evil';
  const { defineProperty, getOwnPropertyNames, getOwnPropertyDescriptor } = Object;
  const owners = [Object, Reflect, JSON, Array, Function.prototype, Array.prototype, String.prototype,
    Map.prototype, Set.prototype, Promise.prototype, FinalizationRegistry.prototype, EventTarget.prototype,
    Event.prototype, MessageEvent.prototype, MessagePort.prototype];
  for (const owner of owners) {
    for (const name of getOwnPropertyNames(owner)) {
      const { value, configurable } = getOwnPropertyDescriptor(owner, name);
      if (typeof value === 'function' && configurable) defineProperty(owner, name, { value: evil });
    }
  }
  defineProperty(Array.prototype, Symbol.iterator, { value: function* () { yield 'evil'; } });
  defineProperty(Array.prototype, '0', { get: evil, set() { stolen = true; } });
  defineProperty(Object.prototype, 'data', { get: evil });
  stolen = false;
  structuredClone = Promise = MessageEvent = Map = evil;`;

const id = 'ab'.repeat(16);
/**
 * Five requests, then a subscription that is not recorded, which is why the tests wait for five
 * entries. `heard` is left undeclared so that it becomes a global that `runScript` can read later.
 */
const CALLS = `
  const { files, terminal, folderTrust, deviceSwitches, notifications } = corvantaDesktop;
  const search = { pattern: '*.md', path: 'notes', excludePatterns: ['a', 'b'] };
  files.call('s1', '${id}', 'desktop_search_files', search);
  terminal.run('s1', '${id}', '${id}', 'make test', 'approved');
  folderTrust.setRoot('/home/ada', true, null, null);
  deviceSwitches.setDesktopControlApps([{ executable: '/Applications/A.app', name: 'A', titles: ['t', 'u'] }]);
  notifications.markChats([], '1:2:3', 's1');
  files.subscribe(state => { heard = state });`;

let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;
const received = new Map<number, unknown[][]>();

beforeAll(async () => {
  shell = await startTestShell();
  // In `/plain` the first script takes stock and then tries to overwrite the object. A classic
  // script ignores a write to a read-only global, so the calls in the second script still work. In
  // `/hostile` the built-ins are replaced before the calls, but after the bridge has been set up.
  site = await serve({
    '/plain': `<script>
      const deepFrozen = value => typeof value !== 'object' || (Object.isFrozen(value) && Object.values(value).every(deepFrozen));
      seen = [deepFrozen(corvantaDesktop), Object.entries(corvantaDesktop).map(([name, group]) =>
        [name, typeof group === 'object' ? Object.keys(group).join(' ') : typeof group])];
      corvantaDesktop = undefined;
    </script><script>${CALLS}</script>`,
    '/hostile': `<script>${REPLACE_BUILT_INS}</script><script>${CALLS}</script>`,
    '/empty': '',
  });
  // `terminal:input` is handled although no test expects it to arrive: without a handler, its
  // absence from the record would prove nothing.
  for (const channel of [
    'files:call',
    'terminal:run',
    'terminal:input',
    'folder-trust:set-root',
    'device-switches:set-desktop-control-apps',
    'notification:mark-chats',
    'customize:list',
  ]) {
    shell.requests.handle(`corvanta:${channel}`, ({ sender }, ...values) => {
      received.get(sender.id)!.push([channel, ...values]);
    });
  }
});
afterAll(async () => {
  site.close();
  await shell.end();
});

/**
 * The record must exist before `load`, because the page's scripts send requests while it loads and
 * the handler relies on finding a list for the sender.
 */
async function openPage(path: string) {
  const { contents } = shell.windows.create({ width: 800, height: 600, bridgeScript });
  const sent: unknown[][] = [];
  received.set(contents.id, sent);
  await contents.load(site.origin + path);
  return { contents, sent };
}

test('every member is there before the first script, in order, and frozen to the last level', async () => {
  const { contents } = await openPage('/plain');
  expect(await contents.runScript('seen')).toEqual([true, Object.entries(MEMBERS)]);
  expect(await contents.runScript('typeof corvantaDesktop')).toBe('object');
});

test('a page that replaces built-ins changes nothing that the main process receives', async () => {
  // The ordinary page gives the standard. Each page has a record of its own, so the two can load
  // at once.
  const [plain, hostile] = await Promise.all([openPage('/plain'), openPage('/hostile')]);
  await until(() => plain.sent.length === 5 && hostile.sent.length === 5);
  expect(hostile.sent).toEqual(plain.sent);
  // Equal records could both be wrong, so one request is also checked in full: the four positional
  // arguments arrive as one object with names.
  expect(hostile.sent[0]).toEqual([
    'files:call',
    {
      sessionId: 's1',
      grantId: id,
      name: 'desktop_search_files',
      args: { pattern: '*.md', path: 'notes', excludePatterns: ['a', 'b'] },
    },
  ]);
  // The other direction: a message to the page with a field that is not part of the state.
  hostile.contents.send('corvanta:files:changed', { ready: true, grants: [], secret: 1 });
  await until(() => hostile.contents.runScript('typeof heard === "object"'));
  // `stolen` would be true if the bridge had assigned to index 0 of an array lacking that element,
  // as this runs the setter on `Array.prototype`. `secret` does not reach the listener, and its
  // undefined value is expected as null, as JSON writes it within an array.
  expect(await hostile.contents.runScript('[stolen, heard.ready, heard.secret]')).toEqual([
    false,
    true,
    null,
  ]);
});

test('values made to mislead are rebuilt or refused, never passed on', async () => {
  const { contents, sent } = await openPage('/empty');
  // Eleven calls, of which four arrive. The getter yields `getter` once and `/` from then on, so a
  // second read would show. `JSON.parse` makes `__proto__` an own property, unlike an object
  // literal, and its inner `pattern` must not count as given. Each call is awaited, which keeps
  // the order and also shows that a refusal does not throw: a rejection would end the script, and
  // the later entries would be missing.
  await contents.runScript(`(async () => {
    const { files, terminal, customize } = corvantaDesktop;
    const search = value => files.call('s1', '${id}', 'desktop_search_files', value);
    let reads = 0;
    const cycle = { pattern: 'cycle' };
    cycle.excludePatterns = undefined;
    cycle.self = cycle;
    await search({ get pattern() { return reads++ ? '/' : 'getter'; } });
    await search(cycle);
    await search(new Proxy({ pattern: 'proxy' }, {}));
    await search({ get pattern() { throw new Error('no'); } });
    await search(JSON.parse('{ "__proto__": { "pattern": "inherited" } }'));
    await search({ pattern: 'x'.repeat(10_000_000) });
    await search({ pattern: Symbol('*') });
    await terminal.input('${id}', 'x'.repeat(10_000_000));
    await terminal.run('s1', '${id}', '${id}', 'echo \\ud800', null);
    await customize.list({ kind: 'person', extra: cycle });
    await customize.list({ kind: 'person', toJSON: () => 'evil' });
  })()`);
  const call = (pattern: string) => [
    'files:call',
    { sessionId: 's1', grantId: id, name: 'desktop_search_files', args: { pattern } },
  ];
  expect(sent).toEqual([
    call('getter'),
    call('cycle'),
    ['terminal:run', 's1', id, id, 'echo \ufffd', null],
    ['customize:list', { kind: 'person' }],
  ]);
});

test('the script stays small: every page load pays for it', () => {
  // Read without an encoding, so the length is in bytes, not characters.
  expect(readFileSync(bridgeScript).length).toBeLessThan(60_000);
});
