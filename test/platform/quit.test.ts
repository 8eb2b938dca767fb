/*
 * Quits a real browser shell in several ways and checks who is asked, who can refuse and what
 * cannot hold up the end. Tests share `shell`, which must be assigned first, because the hook
 * after each test ends whatever it holds. The test shell records exit codes in `exits` instead of
 * ending the process, so a finished quit shows as an entry there. Listeners push names into
 * `heard`, which turns the order of events into a plain list to compare.
 */
import { afterEach, expect, test } from 'vitest';
import { closeByControl } from './person.ts';
import { startTestShell, type TestShell, until } from './shell-under-test.ts';

let shell: TestShell;
afterEach(() => shell.end());

test('a quit asks the app, the windows and their pages, in this order, and each may refuse', async () => {
  shell = await startTestShell();
  const heard: string[] = [];
  const window = shell.open();
  // The handler returns the global `stays`, and a browser takes any value but null or undefined as
  // a wish to stay. Setting the variable from outside therefore switches the refusal on and off.
  await window.contents.load('data:text/html,<script>onbeforeunload = () => stays</script>');
  await window.contents.runScript('stays = true');
  const refuse = { app: true, window: true };
  shell.onBeforeQuit(event => {
    heard.push('before-quit');
    if (refuse.app) event.preventDefault();
  });
  window.onClose(event => {
    heard.push('close');
    if (refuse.window) event.preventDefault();
  });
  window.contents.onUnloadRefused(() => heard.push('unload refused'));
  window.onClosed(() => heard.push('closed'));
  shell.onQuitRefused(() => heard.push('quit refused'));
  shell.onAllWindowsClosed(() => heard.push('all closed'));
  shell.onWillQuit(() => heard.push('will-quit'));

  // The flags change right after each call with no wait between, so this relies on `before-quit`
  // and `close` being told while `quit()` still runs.
  shell.quit();
  refuse.app = false;
  shell.quit();
  refuse.window = false;
  shell.quit();
  // The second quit already left `quit refused` as the last entry, so the page's own refusal has
  // to be looked for as well.
  await until(() => heard.at(-1) === 'quit refused' && heard.includes('unload refused'));
  await window.contents.runScript('stays = undefined');
  shell.quit();
  await until(() => shell.exits.length === 1);

  // One row for each quit. `all closed` is missing although it is listened for: a window that
  // closes during a quit does not bring it.
  expect(heard).toEqual([
    ...['before-quit'],
    ...['before-quit', 'close', 'quit refused'],
    ...['before-quit', 'close', 'unload refused', 'quit refused'],
    ...['before-quit', 'close', 'closed', 'will-quit'],
  ]);
  expect(shell.exits).toEqual([0]);
});

test('a window’s own close control can be kept from closing it, also before its page has come', async () => {
  shell = await startTestShell();
  const window = shell.open();
  window.show();
  let closes = 0;
  let allClosed = 0;
  const stop = window.onClose(event => {
    closes++;
    event.preventDefault();
    window.hide();
  });
  shell.onAllWindowsClosed(() => allClosed++);

  // No page has given the window a title yet, so it is found by the app's name.
  await closeByControl('Larkpin');
  await until(() => closes === 1 && !window.isVisible());
  await window.contents.load('data:text/html,<title>stays</title>');
  window.show();
  await closeByControl('stays');
  await until(() => closes === 2 && !window.isVisible());
  expect(await window.contents.runScript('document.title')).toBe('stays');
  stop();
  window.show();
  await closeByControl('stays');
  await until(() => window.isDestroyed());

  // Closing the last window is told once but does not end the app.
  expect(allClosed).toBe(1);
  expect(shell.exits).toEqual([]);
});

test('neither a page that hangs nor one with an open alert holds up the end of the app', async () => {
  shell = await startTestShell();
  const [hanging, alerting] = [shell.open(), shell.open()];
  await Promise.all([hanging, alerting].map(({ contents }) => contents.load('data:text/html,here')));
  hanging.contents.runScript('for (;;);').catch(() => {});
  alerting.contents.runScript('alert(1)').catch(() => {});
  // Gives both scripts time to block their pages before the quit.
  await new Promise(resolve => setTimeout(resolve, 200));

  shell.quit();
  await until(() => shell.exits.length === 1);
  expect(shell.windows.all()).toEqual([]);
});

test('a browser that dies while the windows close does not keep the app from ending', async () => {
  shell = await startTestShell();
  const window = shell.open();
  await window.contents.load('data:text/html,<title>closing</title>');
  shell.quit();
  shell.killBrowser();
  await until(() => shell.exits.length === 1);
  expect(shell.exits).toEqual([0]);
});
