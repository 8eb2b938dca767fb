/*
 * Follows the browser process behind a test shell through its failures: killed while in use,
 * unable to start, and left behind by an app that was killed. The first two run the shell in the
 * test's own process. The last needs a separate app, because a kill would otherwise hit the test
 * itself. Shells and paths are collected as they are made and cleared away after each test.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterEach, expect, test } from 'vitest';
import {
  browserOf,
  isRunning,
  once,
  removeFolder,
  startTestShell,
  type TestShell,
  until,
} from './shell-under-test.ts';

const shells: TestShell[] = [];
const folders: string[] = [];
// `splice(0)` empties the lists as it reads them, so nothing is ended twice. Shells go first, as a
// browser may still be using its folder.
afterEach(async () => {
  for (const shell of shells.splice(0)) await shell.end();
  for (const folder of folders.splice(0)) await removeFolder(folder);
});

async function start(options?: Parameters<typeof startTestShell>[0]): Promise<TestShell> {
  const shell = await startTestShell(options);
  shells.push(shell);
  return shell;
}

test('a browser that is killed is told in a sentence, and its windows are gone', async () => {
  const shell = await start();
  const window = shell.open();
  await window.contents.load('data:text/html,here');
  // Listens before the kill, so that the event cannot be missed.
  const lost = once(shell.onShellLost);

  shell.killBrowser();

  expect(await lost).toBe('The browser that shows the windows of Larkpin ended unexpectedly.');
  await until(() => window.isDestroyed());
  expect(shell.windows.all()).toEqual([]);
  expect(() => shell.open()).toThrow();
});

// The first script poses as a browser: it writes a reply ended by a zero byte to descriptor 4,
// then blocks on descriptor 3 so as not to exit early. `Chrome/90.0` has to lead to a sentence
// with `version 90`. With null the folder stays empty.
test.each([
  [
    'is too old',
    '#!/bin/sh\nprintf \'{"id":1,"result":{"product":"Chrome/90.0"}}\\0\' >&4; read -r _ <&3',
    /version 90/,
  ],
  ['does not start', '#!/bin/sh\nexit 3', /did not start/],
  ['is missing', null, /none of them is installed/],
])('a browser that %s is told in a sentence', async (_, script, sentence) => {
  const folder = mkdtempSync(join(tmpdir(), 'larkpin-programs-'));
  folders.push(folder);
  if (script) writeFileSync(join(folder, 'chromium'), script);
  if (script) chmodSync(join(folder, 'chromium'), 0o755);

  // `PATH` holds this folder alone, so an installed browser is not found through it.
  await expect(startTestShell({ env: { PATH: folder } })).rejects.toThrow(sentence);
});

test('the browser ends with an app that is killed, even while a page holds on', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'larkpin-killed-'));
  folders.push(folder);
  // As deep in the project as this file, where the bundle finds the packages and the extension.
  const script = join(import.meta.dirname, `../../dist/tests/killed-${process.pid}.mjs`);
  // The list also takes the path of this single file.
  folders.push(script);
  await build({
    stdin: {
      contents: `import { startTestShell } from './shell-under-test.ts';
        const shell = await startTestShell({ folder: ${JSON.stringify(folder)} });
        await shell.open().contents.load('data:text/html,<script>onbeforeunload = () => "stay"</script>');
        console.log('open');`,
      resolveDir: import.meta.dirname,
    },
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  const app = spawn(process.execPath, [script], { stdio: ['ignore', 'pipe', 'inherit'] });
  await said(app, 'open');
  // Looked up while the app still runs, since the check below needs to know which process to
  // watch.
  const browser = browserOf(folder);

  // SIGKILL cannot be caught, so the app gets no chance to close the browser.
  app.kill('SIGKILL');

  await until(() => !isRunning(browser));
});

/**
 * The word has to arrive within one chunk of output. An exit before that fails the test at once,
 * and the exit after the later kill changes nothing, as the promise is already settled.
 */
function said(child: ChildProcess, word: string): Promise<void> {
  return new Promise((resolve, reject) => {
    child.stdout!.on('data', text => String(text).includes(word) && resolve());
    child.once('exit', () => reject(new Error('The app ended before it said so.')));
  });
}
