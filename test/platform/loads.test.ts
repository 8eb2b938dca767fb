/*
 * Drives page loads against a local HTTP server and checks the events, errors and state reported
 * for them. One shell and one server last for the whole run, while each test gets newly opened
 * contents that have already settled on the start page. Listeners then append short strings to one
 * shared list, so a single comparison covers both which events came and in what order.
 */
import type { ServerResponse } from 'node:http';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { PageContents } from '../../src/platform/contract.ts';
import { once, serve, startTestShell, type TestShell, until } from './shell-under-test.ts';

let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;
let contents: PageContents;
let heard: string[];

beforeAll(async () => {
  shell = await startTestShell();
  site = await serve({
    '/': '<title>start</title>',
    '/next': '<title>next</title>',
    '/never': () => {},
    '/worker.js': sendWorker,
  });
});
afterAll(async () => {
  site.close();
  await shell.end();
});
beforeEach(async () => {
  contents = shell.open().contents;
  await contents.load(`${site.origin}/`);
  // The listeners go on only after loading has ended, which keeps the start page's own events out
  // of the list.
  await until(() => !contents.isLoading());
  heard = [];
  const path = (url: string) => url.replace(site.origin, '');
  contents.onNavigationStarted(({ url, sameDocument }) =>
    heard.push(`started ${path(url)}${sameDocument ? ' here' : ''}`),
  );
  contents.onNavigated(({ url, status }) => heard.push(`navigated ${path(url)} ${status}`));
  contents.onWillNavigate(({ url }) => heard.push(`will navigate ${path(url)}`));
  contents.onFinishedLoad(() => heard.push('finished'));
  contents.onLoadFailed(({ code, description }) => heard.push(`failed ${code} ${description}`));
  contents.onStoppedLoading(() => heard.push('stopped'));
});

test('own loads, links, reloads and places in a page are told apart', async () => {
  await contents.load(`${site.origin}/missing`);
  await until(() => heard.at(-1) === 'stopped');
  // `splice(0)` empties the list while handing it over; otherwise the next wait would at once find
  // this old 'stopped'. An answer of 404 still counts as navigated and finished, not as failed.
  expect(heard.splice(0)).toEqual(['started /missing', 'navigated /missing 404', 'finished', 'stopped']);

  await contents.runScript(`location.href = '/next'; 1`);
  await until(() => heard.at(-1) === 'stopped');
  expect(heard.splice(0)).toEqual([
    'will navigate /next',
    'started /next',
    'navigated /next 200',
    'finished',
    'stopped',
  ]);

  await contents.runScript(`history.pushState(null, '', '/deeper'); 1`);
  // A move within the document brings a single event and no 'stopped', so the wait goes by the
  // list's length.
  await until(() => heard.length === 1);
  expect(heard.splice(0)).toEqual(['started /deeper here']);
  expect(contents.url()).toBe(`${site.origin}/deeper`);

  contents.reload();
  await until(() => heard.at(-1) === 'stopped');
  // The reload asks the server for the pushed address, which has no route there, hence 404.
  expect(heard.splice(0)).toEqual(['started /deeper', 'navigated /deeper 404', 'finished', 'stopped']);

  // The browser writes both addresses in its own way.
  await contents.load('data:text/html,two\nlines');
  await contents.load(`${site.origin}/a|b`);
  // Nothing empties the list between the two loads, so this covers both. An address that comes
  // back spelled differently, such as the data address without its line break, must still count as
  // the app's own load.
  expect(heard.filter(event => event.startsWith('will'))).toEqual([]);
});

test('a failed load is told, then the end of loading, then the promise rejects', async () => {
  const url = 'http://nowhere.invalid/';
  // The rejection goes into the same list as the events, which puts its place after 'stopped'
  // under test too.
  await contents.load(url).catch(error => heard.push(`${error.errno} ${error.message}`));

  expect(heard).toEqual([
    `started ${url}`,
    'failed -105 ERR_NAME_NOT_RESOLVED',
    'stopped',
    `-105 ERR_NAME_NOT_RESOLVED (-105) loading '${url}'`,
  ]);
  await expect(contents.load('no address')).rejects.toMatchObject({ errno: -300, code: 'ERR_INVALID_URL' });
  expect(contents.isLoading()).toBe(false);
  // The browser's own error page is nobody's document.
  expect(contents.url()).not.toContain('nowhere');
});

test('a newer load takes over from one that waits', async () => {
  const waiting = contents.load(`${site.origin}/never`).catch(error => error.code);
  // Once the server has been asked, the first load is surely under way when the second replaces
  // it.
  await until(() => site.asked.includes('/never'));
  await contents.load(`${site.origin}/next`);
  expect(await waiting).toBe('ERR_ABORTED');
  expect(await contents.runScript('document.title')).toBe('next');
});

test('a page has its own service worker', async () => {
  const answer = contents.runScript(`(async () => {
    const answered = new Promise(resolve => (navigator.serviceWorker.onmessage = ({ data }) => resolve(data)));
    navigator.serviceWorker.startMessages();
    await navigator.serviceWorker.register('/worker.js');
    (await navigator.serviceWorker.ready).active.postMessage(1);
    return answered;
  })()`);
  // The worker adds one to what it gets, so the 1 that was posted returns as 2.
  expect(await answer).toBe(2);
});

test('a page that hangs can be reloaded', async () => {
  // This script does not end by itself, so it is not awaited, and a rejection caused by the reload
  // is swallowed.
  contents.runScript('for (;;);').catch(() => {});
  const finished = once(contents.onFinishedLoad);
  contents.reload();
  await finished;
  expect(await contents.runScript('document.title')).toBe('start');
});

test('style sheets last as long as their document, edits and copies act as a person’s', async () => {
  const color = () => contents.runScript('getComputedStyle(document.body).color');
  const sheet = await contents.insertStyleSheet('body { color: rgb(1, 2, 3) }');
  expect(await color()).toBe('rgb(1, 2, 3)');
  await contents.removeStyleSheet(sheet);
  expect(await color()).toBe('rgb(0, 0, 0)');

  await contents.runScript(
    `document.body.innerHTML = '<textarea>some text</textarea>'; document.querySelector('textarea').focus()`,
  );
  shell.windows.windowOf(contents)!.show();
  // Editing commands act on the focused field, so the document must have focus first.
  await until(() => contents.runScript('document.hasFocus()'));
  contents.edit('selectAll');
  contents.edit('cut');
  const value = () => contents.runScript(`document.querySelector('textarea').value`);
  await until(async () => (await value()) === '');
  contents.edit('paste');
  await until(async () => (await value()) === 'some text');
  shell.writeClipboard('copied');
  contents.edit('selectAll');
  await until(async () => {
    contents.edit('paste');
    return (await value()) !== 'some text';
  });
  // Only the first paste replaces the selection; a repeated one adds the text again, so the check
  // looks for it within the value.
  expect(await value()).toContain('copied');
});

function sendWorker(_request: unknown, response: ServerResponse) {
  const script = 'onmessage = ({ source, data }) => source.postMessage(data + 1)';
  // Browsers refuse to register a service worker whose script lacks a JavaScript content type.
  response.writeHead(200, { 'content-type': 'text/javascript' }).end(script);
}
