/*
 * Drives the shell's message box, file pickers, menus and error box in a running browser by
 * sending keys and clicks to windows named by their title. One shell and one parent window are
 * started first and shared by the tests. A dialog test starts the dialog without awaiting it,
 * sends the keys, and then awaits the answer. The order counts: the last test kills the browser,
 * so a test that needs the shared window has to come before it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AppWindow } from '../../src/platform/contract.ts';
import { clickAt, closeByControl, pressIn } from './person.ts';
import { once, startTestShell, type TestShell } from './shell-under-test.ts';

let shell: TestShell;
let window: AppWindow;

beforeAll(async () => {
  shell = await startTestShell();
  window = shell.open();
  await window.contents.load('data:text/html,<title>page</title>');
  window.show();
  mkdirSync(join(shell.folder, 'home/work'), { recursive: true });
  writeFileSync(join(shell.folder, 'home/notes.txt'), '');
});
afterAll(() => shell.end());

test('a message box answers the pressed button, and its cancel button when it is closed', async () => {
  const box = {
    type: 'warning' as const,
    title: 'Dovra',
    message: 'Go on?',
    buttons: ['Yes', 'Later', 'Never'],
  };
  const ask = (defaultId: number) => shell.dialogs.messageBox(window, { ...box, defaultId, cancelId: 2 });

  // The default is button 1 here, so Return must answer 1. The other two boxes default to 0, so
  // their answer 2 can come from cancelId alone.
  const byKey = ask(1);
  await pressIn('Dovra', 'Return');
  const byEscape = ask(0);
  await pressIn('Dovra', 'Escape');
  const byControl = ask(0);
  await closeByControl('Dovra');

  expect(await Promise.all([byKey, byEscape, byControl])).toEqual([1, 2, 2]);
});

test('what a box says is never markup', async () => {
  // Read as HTML, the broken image would run its handler and answer 0. Escape answers cancelId, so
  // 1 shows that the text stayed text.
  const message = '<img src=x onerror="tellApp(JSON.stringify([\'answer\', 0]))">';
  const answer = shell.dialogs.messageBox(null, {
    type: 'info',
    title: 'Plain',
    message,
    buttons: ['A', 'B'],
    cancelId: 1,
  });
  await pressIn('Plain', 'Tab', 'Tab', 'Escape');
  expect(await answer).toBe(1);
});

test('the folder dialog gives the folder, or says that nothing was chosen', async () => {
  const home = join(shell.folder, 'home');
  const choose = () =>
    shell.dialogs.open(window, { title: 'Share', properties: ['openDirectory'], defaultPath: home });

  const chosen = choose();
  await pressIn('Share', 'Return');
  expect(await chosen).toEqual({ canceled: false, filePaths: [home] });
  const none = choose();
  await pressIn('Share', 'Escape');
  expect(await none).toEqual({ canceled: true, filePaths: [] });

  // Written into the address and not opened. After the last button, Tab leaves the page once.
  const written = choose();
  // Focus starts on the confirming button. One Tab leaves the page, two more reach Up and the
  // address; after the typing, three pass the list and Cancel and come back to the button for
  // Return.
  await pressIn('Share', 'Tab', 'Tab', 'Tab', 'w', 'o', 'r', 'k', 'Tab', 'Tab', 'Tab', 'Return');
  expect(await written).toEqual({ canceled: false, filePaths: [join(home, 'work')] });
});

test('a file is replaced only when the person says so twice', async () => {
  const file = join(shell.folder, 'home/notes.txt');
  const saved = shell.dialogs.save(window, { title: 'Keep', defaultPath: file });
  // The first Return may raise just the warning, so the promise must still be open after the wait;
  // the second Return settles it.
  let settled = false;
  void saved.then(() => {
    settled = true;
  });
  await pressIn('Keep', 'Return');
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(settled).toBe(false);
  await pressIn('Keep', 'Return');
  expect(await saved).toEqual({ canceled: false, filePath: file });
});

test('a menu is for the field that the page puts under the pointer, as terminals do', async () => {
  await window.contents.runScript(`
    const field = document.createElement('textarea');
    field.value = 'pasted';
    field.style = 'position: fixed; inset: 0; width: 100%';
    addEventListener('contextmenu', () => {
      document.body.append(field);
      field.select();
    }, true)`);
  const asked = once(window.contents.onContextMenu);
  const { x, y, width, height } = window.bounds();
  await clickAt(x + width / 2, y + height / 2, 'right');
  expect(await asked).toMatchObject({ editable: true, canPaste: true, selectionText: 'pasted' });
});

test('a menu over a window runs the picked item', async () => {
  const picked: string[] = [];
  const item = (label: string) => ({ label, click: () => void picked.push(label) });
  // The disabled entry takes no focus: the menu starts on 'One', and Down moves to 'Two'.
  const gone = shell.dialogs.popUpMenu(window, [{ label: 'Off', enabled: false }, item('One'), item('Two')]);
  await pressIn('Menu', 'Down', 'Return');
  await gone;
  expect(picked).toEqual(['Two']);
});

test('an error can be told when the browser is gone', async () => {
  // The loss has to be reported first. Until then the dialogs would still choose the killed
  // browser; afterwards errorBox starts one of its own.
  const lost = once(shell.onShellLost);
  shell.killBrowser();
  await lost;
  const told = shell.dialogs.errorBox('It ended', 'Start the app again.');
  await pressIn('It ended', 'Return');
  await told;
});
