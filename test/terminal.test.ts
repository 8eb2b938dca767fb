/*
 * Runs a real shell in a real window and floods it with output, to measure whether the page stays
 * responsive. The page is bundled in memory, served from a local site and loaded with the built
 * bridge script; what is typed there travels through the bridge to the terminals wired here, and
 * the output comes back the same way. The page acknowledges what it has drawn and keeps its own
 * counters, which the test reads by running scripts in it.
 */
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createPageSenders } from '../src/main/requests/page-senders.ts';
import { createPersonFolder, GRANT, wireTestTerminal } from '../src/main/terminal/testing/wired-terminal.ts';
import { resolveDesktopOrigins } from '../src/policy/origins.ts';
import { serve, startTestShell, type TestShell, until } from './platform/shell-under-test.ts';

const bridgeScript = fileURLToPath(new URL('../dist/pages/page-bridge.js', import.meta.url));
const FLOOD_CHARS = 10_000_000;

/** A page that draws one shell, as the workspace does, and notes the longest time it stood still. */
const PAGE = `
  import { Terminal } from '@xterm/xterm';
  const { terminal } = corvantaDesktop;
  const screen = new Terminal({ cols: 80, rows: 24 });
  screen.open(document.body);
  let id, undrawn = 0, last = performance.now();
  Object.assign(window, {
    drawn: 0,
    stoodStill: 0,
    type: text => screen.input(text),
    lastLine() {
      const { active } = screen.buffer;
      return active.getLine(active.baseY + active.cursorY).translateToString(true).trim();
    },
  });
  terminal.listen(({ data }) => screen.write(data, () => {
    drawn += data.length;
    undrawn += data.length;
    if (undrawn < 4096) return;
    terminal.ack(id, undrawn);
    undrawn = 0;
  }), () => {});
  terminal.open('s1', '${GRANT}', 80, 24, 'approved').then(opened => { id = opened.id; });
  screen.onData(data => terminal.input(id, data));
  setInterval(() => {
    const now = performance.now();
    stoodStill = Math.max(stoodStill, now - last);
    last = now;
  }, 10);`;

let person: ReturnType<typeof createPersonFolder>;
let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;
let terminals: ReturnType<typeof wireTestTerminal>;

beforeAll(async () => {
  person = createPersonFolder();
  const stdin = { contents: PAGE, resolveDir: import.meta.dirname };
  const { outputFiles } = await build({ stdin, bundle: true, format: 'iife', write: false });
  site = await serve({ '/': '<body><script src="/page.js"></script>', '/page.js': outputFiles[0]!.text });
  shell = await startTestShell();
  // The senders are checked against these origins, so the site must be up and its port known
  // before they are made.
  const origins = resolveDesktopOrigins({ desktopTargetUrl: site.origin });
  terminals = wireTestTerminal(person.folder, {
    senders: createPageSenders({ ...shell, origins }),
    quit: { join() {} },
  });
});
afterAll(async () => {
  // The shells end before the folder they work in is removed.
  await terminals.stopAll();
  site.close();
  await shell.end();
  person.remove();
});

test('a shell that prints without end leaves the page alive, stops at Ctrl-C and ends with its window', async () => {
  const window = shell.windows.create({ width: 800, height: 600, bridgeScript });
  await window.contents.load(`${site.origin}/`);
  const inPage = (script: string) => window.contents.runScript(script);
  // The prompt is the last line only when the shell waits for input, so this serves both for the
  // start and for the return after Ctrl-C.
  const isReady = async () => (await inPage('lastLine()')) === 'ready>';

  await until(isReady);
  // The doubled backslash survives this string, so the page's script sees `\r`, which is the Enter
  // key.
  await inPage(`type('yes "a line of output that goes on and on"\\r')`);
  // `drawn` grows when the terminal has processed a piece, not when the piece arrives, so reaching
  // the limit means that the page kept up with the flood.
  await until(async () => Number(await inPage('drawn')) > FLOOD_CHARS);
  // The page's timer is due every 10 ms; a gap of 1000 ms would mean that nothing else could run
  // there for a second.
  expect(await inPage('stoodStill')).toBeLessThan(1000);

  const pressed = performance.now();
  await inPage(`type('\\x03')`);
  await until(isReady);
  expect(performance.now() - pressed).toBeLessThan(1000);

  // Left alone, this command would outlast the test by far, so its disappearance is due to the
  // closed window.
  await inPage(`type('sleep 900\\r')`);
  await until(() => person.processes().includes('sleep 900'));
  window.close();
  await until(() => person.processes().length === 0);
});
