/*
 * Tests the app's side of the files server: the child that carries calls to it and the keeper that
 * starts, reuses and ends it. Some tests run the real built server over real folders, others a
 * recorded fork or a made-up child, so that silence and stuck calls can be played with fake
 * timers. createRoots joins a keeper to a spawner and to a log. The keeper reads `granted` through
 * a function, so a test changes that very array and then calls syncRoots to make the change count.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createHelperProcesses } from '../../../platform/system/helper-processes.ts';
import { createRecordedPlatform } from '../../../platform/testing/recorded-platform.ts';
import { createFilesChildSpawner, type FilesChild } from './files-child.ts';
import { createFilesChildRoots } from './files-child-roots.ts';
import { shapeContent } from './local-file-tools.ts';
import { buildFilesServer } from './testing/built-files-server.ts';

let server: Awaited<ReturnType<typeof buildFilesServer>>;
let folder = '';
const output: string[] = [];
const children: FilesChild[] = [];

const startServer = createFilesChildSpawner({
  // Reads `server` only when a process is forked: this object is made while the module loads,
  // before beforeAll has built the script.
  fork: () =>
    createHelperProcesses().fork({
      script: server.script,
      args: ['1.0.0'],
      serviceName: 'Dovra files',
      env: process.env as Record<string, string>,
      stdout: 'pipe',
      stderr: 'pipe',
    }),
  clientVersion: '1.0.0',
  // Gathered over the whole run: beforeEach empties `children` but not this array.
  onStderr: line => output.push(line),
});

function createRoots(granted: { root: string; name: string }[], spawn = startServer) {
  const log: string[] = [];
  const keeper = createFilesChildRoots({
    async spawn(roots) {
      const child = await spawn(roots);
      // Noted here so that afterEach can close it, also when the test fails halfway.
      children.push(child);
      return child;
    },
    granted: () => granted,
    pathToFileUrl: place => pathToFileURL(place).href,
    // `keeper` is read when the callback runs; a call from inside createFilesChildRoots would come
    // before the constant is set and throw.
    onReadyChanged: () => log.push(`ready ${keeper.isReady()}`),
    log: line => log.push(line),
  });
  return { ...keeper, log };
}

/**
 * Answers whatever tool is called with a heading and one folder per line, the form of the real
 * server's list_allowed_directories. Its onExit never calls the listener, so the keeper hears of
 * no exit.
 */
function madeUpServer(folders: () => Promise<string[]>, onClose: () => unknown): FilesChild {
  return {
    pid: 1,
    callTool: async () => ({
      content: [{ type: 'text', text: ['Allowed:', ...(await folders())].join('\n') }],
      isError: false,
    }),
    rootsChanged: async () => {},
    close: async () => void onClose(),
    onExit() {},
  };
}

function makeFolder(name: string, files: Record<string, string> = {}) {
  const root = path.join(folder, name);
  mkdirSync(root, { recursive: true });
  for (const [file, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, file)), { recursive: true });
    writeFileSync(path.join(root, file), text);
  }
  return { root, name };
}

beforeAll(async () => {
  server = await buildFilesServer();
});
afterAll(() => server.remove());
beforeEach(() => {
  // The temporary folder may itself be reached over a link, as on macOS, and the server refuses
  // folders that are not at their real path.
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'larkpin-files-child-')));
  children.length = 0;
});
afterEach(async () => {
  // The servers are closed first, so none is still reading the folder when it is removed.
  await Promise.all(children.map(child => child.close()));
  rmSync(folder, { recursive: true });
});

test('the server reads the granted folders and no other, and follows each change', async () => {
  const app = makeFolder('app', {
    'src/deep/a.ts': '',
    'src/b.js': '',
    'node_modules/x/c.ts': '',
    '.hidden.ts': '',
  });
  const docs = makeFolder('docs', { 'plan.md': '' });
  // The link lies in the granted folder but leads to one that is not granted yet.
  symlinkSync(docs.root, path.join(app.root, 'elsewhere'));
  const granted = [app];
  const keeper = createRoots(granted);
  await keeper.syncRoots();
  const child = (await keeper.ensureChild())!;
  const call = async (tool: string, args: Record<string, unknown>) => {
    const { content, isError } = await child.callTool(tool, args);
    return { text: (content[0] as { text: string }).text, isError };
  };

  // Names are sorted by character code, so the dot comes first, and the link counts as a file
  // because its entry is no directory.
  expect(await call('list_directory', { path: app.root })).toEqual({
    text: '[FILE] .hidden.ts\n[FILE] elsewhere\n[DIR] node_modules\n[DIR] src',
    isError: false,
  });
  const search = { path: app.root, pattern: '**/*.ts', excludePatterns: ['node_modules'] };
  // node_modules is never entered, b.js does not match, and the hidden file does. The top folder's
  // matches come before deeper ones.
  expect((await call('search_files', search)).text.split('\n')).toEqual([
    path.join(app.root, '.hidden.ts'),
    path.join(app.root, 'src/deep/a.ts'),
  ]);
  const outside = { text: 'That path is outside the allowed folders.', isError: true };
  expect(await call('list_directory', { path: docs.root })).toEqual(outside);
  // By its text this path is inside app, so only the check while reading can refuse it.
  expect(await call('list_directory', { path: path.join(app.root, 'elsewhere') })).toEqual(outside);

  granted.push(docs);
  await keeper.syncRoots();
  expect((await call('list_directory', { path: docs.root })).text).toBe('[FILE] plan.md');
  // Whoever shares "docs" may be somebody else: a link leads there no more than before.
  const linked = { path: path.join(app.root, 'elsewhere') };
  expect(await call('list_directory', linked)).toEqual(outside);
  expect(await call('search_files', { ...linked, pattern: '**' })).toEqual(outside);
  // Takes app out and leaves docs, so the same child has to lose a folder as well as gain one.
  granted.shift();
  await keeper.syncRoots();
  expect(await call('list_directory', { path: app.root })).toEqual(outside);

  expect(children).toHaveLength(1);
  // Without folders the server is ended, and the keeper still counts as ready because nothing is
  // waiting to be served. This wanted exit must leave no line in the log.
  granted.length = 0;
  await keeper.syncRoots();
  await vi.waitFor(() => expect(child.pid).toBeUndefined());
  expect([await keeper.ensureChild(), keeper.isReady(), keeper.log, output]).toEqual([null, true, [], []]);
});

test('folders whose names hold blanks or line breaks stop nobody else', async () => {
  const granted = [
    makeFolder('app', { 'a.ts': '' }),
    makeFolder(' blank '),
    makeFolder('two\nlines', { 'b.ts': '' }),
  ];
  // The server lists its allowed folders with plain line breaks between them, so the third one
  // fills two lines. The keeper must still recognise it, or it would start a second server.
  const keeper = createRoots(granted);
  await keeper.syncRoots();
  const child = await keeper.ensureChild();
  expect((await child!.callTool('list_directory', { path: granted[0]!.root })).isError).toBe(false);
  const { root } = granted[2]!;
  expect((await child!.callTool('list_directory', { path: root })).isError).toBe(false);
  // The server writes the line break in visible form, and shapeContent writes the root the same
  // way before it compares them.
  const { content } = await child!.callTool('search_files', { path: root, pattern: '*' });
  expect(shapeContent('desktop_search_files', root, content)).toEqual([{ type: 'text', text: 'b.ts' }]);
  expect([children.length, keeper.log]).toEqual([1, []]);
});

test('a server that ends leaves no call waiting and is started again by the next one', async () => {
  const keeper = createRoots([makeFolder('app')]);
  const first = await keeper.ensureChild();
  // A stopped process cannot answer, so the call is surely still open when close kills it.
  process.kill(first!.pid!, 'SIGSTOP');
  const lost = first!.callTool('list_allowed_directories', {});
  await first!.close();
  await expect(lost).rejects.toThrow();
  // The exit arrives as an event some time after close, and the next ensureChild should find the
  // keeper already aware of it.
  await vi.waitFor(() => expect(keeper.isReady()).toBe(false));
  const second = await keeper.ensureChild();
  expect(second).not.toBe(first);
  expect([keeper.isReady(), keeper.log]).toEqual([
    true,
    ['desktop files host exited', 'ready false', 'ready true'],
  ]);
});

test('a server that does not answer at its start is given up in time', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { platform, helpers } = createRecordedPlatform();
  const start = createFilesChildSpawner({
    fork: () =>
      platform.helpers.fork({ script: '', serviceName: '', env: {}, stdout: 'pipe', stderr: 'pipe' }),
    clientVersion: '1.0.0',
    onStderr() {},
  });
  const started = start(() => []).catch(() => 'given up');
  // The fork comes only after the protocol modules have been imported, so the helper is not there
  // at once.
  await vi.waitFor(() => expect(helpers).toHaveLength(1));
  // The client's time limit covers its first request, which is sent once the transport has
  // started; the process must be up before the clock is moved.
  helpers[0]!.start();
  await vi.advanceTimersByTimeAsync(15_000);
  expect([await started, helpers[0]!.kills[0]]).toEqual(['given up', 'now']);
});

test('a server that never lists the folders is given up after two starts, and one nobody needs is not kept', async () => {
  const closed: string[] = [];
  let starts = 0;
  const granted = [{ root: '/work/app', name: 'app' }];
  const keeper = createRoots(granted, async () => {
    const name = `server ${++starts}`;
    // Lists "/other" while "/work/app" is granted, so the keeper can never find its folder in the
    // answer.
    return madeUpServer(
      async () => ['/other'],
      () => closed.push(name),
    );
  });
  // Three callers at once share the starts: the first two closed are servers 1 and 2. Only the
  // first two results are compared, since syncRoots yields no child.
  const callers = [keeper.ensureChild(), keeper.ensureChild(), keeper.syncRoots()];
  expect((await Promise.all(callers)).slice(0, 2)).toEqual([null, null]);
  expect(keeper.isReady()).toBe(false);
  expect(closed.slice(0, 2)).toEqual(['server 1', 'server 2']);

  // The folder goes away while this start is under way. The caller gets null, and as many servers
  // are closed as were started.
  const late = keeper.ensureChild();
  granted.length = 0;
  await keeper.syncRoots();
  expect([await late, keeper.isReady(), closed.length]).toEqual([null, true, starts]);
});

test('a server that a search keeps busy for good is replaced when the folders change', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const granted = [{ root: '/work/app', name: 'app' }];
  const closed: number[] = [];
  let isStuck = false;
  let starts = 0;
  const keeper = createRoots(granted, async () => {
    const start = ++starts;
    // Only the first server can hang, and only once isStuck is set, so the first sync succeeds and
    // the replacement answers at once.
    const listed = async () =>
      start === 1 && isStuck ? new Promise<never>(() => {}) : granted.map(({ root }) => root);
    return madeUpServer(listed, () => closed.push(start));
  });
  await keeper.syncRoots();
  isStuck = true;
  granted.push({ root: '/work/docs', name: 'docs' });
  const synced = keeper.syncRoots();
  // The stuck promise never settles; the sync can end only because the keeper stops waiting within
  // these five seconds.
  await vi.advanceTimersByTimeAsync(5_000);
  await synced;
  expect([starts, closed, keeper.isReady()]).toEqual([2, [1], true]);
});
