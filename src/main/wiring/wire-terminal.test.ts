/*
 * Drives the terminal wiring as a workspace page would, through the recorded platform's requests.
 * The tests on Linux run a real shell in a temporary person folder and watch its output, its
 * processes and its end. The fake page counts what it was sent and acknowledges what it has drawn,
 * which lets the tests see how output is held back. A last test checks which pages and which
 * requests are refused.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  INVALID_REQUEST,
  NOT_AVAILABLE_HERE,
  TERMINAL_CHANNELS,
  type TerminalData,
  type TerminalOpenResult,
} from '../../bridge/terminal/contract.ts';
import { QUITTING } from '../../bridge/terminal/refusals.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { resolveDesktopOrigins } from '../../policy/origins.ts';
import { createQuitSequence } from '../quit/quit-sequence.ts';
import { createPageSenders } from '../requests/page-senders.ts';
import { createPersonFolder, GRANT, wireTestTerminal } from '../terminal/testing/wired-terminal.ts';

const WORKSPACE = 'https://workspace.example/';
/**
 * Real processes take their time, so a wait may last 15 seconds, but it looks every 5 ms to go on
 * as soon as it can.
 */
const PATIENTLY = { timeout: 15_000, interval: 5 };

let person: ReturnType<typeof createPersonFolder>;
let app: ReturnType<typeof createTerminalApp>;

beforeEach(() => {
  person = createPersonFolder();
  app = createTerminalApp();
});
// The shells are stopped before the folder goes, since they run in it.
afterEach(async () => {
  await app.terminals.stopAll();
  person.remove();
});

/** The app as far as terminals go, asked through the page's requests, with the person's real shell. */
function createTerminalApp() {
  const desktop = createRecordedPlatform();
  const { platform } = desktop;
  const quit = createQuitSequence({ app: platform.app, flushCookies: async () => {}, setQuitting() {} });
  const terminals = wireTestTerminal(person.folder, {
    senders: createPageSenders({
      ...platform,
      origins: resolveDesktopOrigins({ desktopTargetUrl: WORKSPACE }),
    }),
    quit,
    device: {
      // Prints the command it was asked to run instead of running it: an array becomes its parts
      // joined by commas.
      runLocal: async (_owner, _sessionId, args) => ({ ok: true, exit_code: 0, stdout: String(args.cmd) }),
    },
  });
  return { desktop, terminals, quit };
}

/** A workspace page that reads what its one shell prints, and draws it when told. */
async function openShell() {
  const { desktop } = app;
  const window = desktop.platform.windows.create({ width: 800, height: 600, bridgeScript: '' });
  const { page } = desktop.recordOf(window);
  page.commit(WORKSPACE);
  const ask = (channel: keyof typeof TERMINAL_CHANNELS, ...values: unknown[]) =>
    desktop.ask(page.contents, TERMINAL_CHANNELS[channel], ...values);

  // `undrawn` counts the characters received but not yet acknowledged, and `mostUndrawn` keeps its
  // highest value, which shows how much was ever on its way at once.
  const shell = { id: '', drawn: 0, undrawn: 0, mostUndrawn: 0, screen: '', draws: true };
  const draw = () => {
    void ask('ack', shell.id, shell.undrawn);
    shell.drawn += shell.undrawn;
    shell.undrawn = 0;
  };
  page.contents.send = (channel, push) => {
    if (channel !== TERMINAL_CHANNELS.data) return;
    const { data } = push as TerminalData;
    // Only the end of the output is kept. Endless output then takes no more memory, and a pattern
    // ending in $ matches what the shell printed last.
    shell.screen = (shell.screen + data).slice(-2000);
    shell.undrawn += data.length;
    shell.mostUndrawn = Math.max(shell.mostUndrawn, shell.undrawn);
    // Several pushes can each schedule a drawing before the first one runs. That one acknowledges
    // everything, and the check for more than 0 keeps the others from sending an empty
    // acknowledgement.
    if (shell.draws && shell.undrawn >= 4096) setImmediate(() => shell.undrawn > 0 && draw());
  };
  const opened = (await ask('open', 's1', GRANT, 80, 24, 'approved')) as TerminalOpenResult;
  if (!opened.ok) throw new Error(opened.error);
  shell.id = opened.id;
  const type = (text: string) => ask('input', shell.id, text);
  // Waits for the prompt, so that a test types into a shell that is ready to read.
  await shows(/ready> $/);

  function shows(text: string | RegExp) {
    return vi.waitFor(() => expect(shell.screen).toMatch(text), PATIENTLY);
  }
  // The counters and the screen must stay on this very object, because the page's `send` goes on
  // changing it. A copy would stand still.
  return Object.assign(shell, { opened, window, page, ask, type, draw, shows });
}

describe.skipIf(process.platform !== 'linux')("the person's own shell in a page", () => {
  test('prints without end: little is ever on its way, and Ctrl-C acts at once', async () => {
    const shell = await openShell();
    await shell.type('yes "a line of output that goes on and on"\r');
    // Over ten million characters are drawn, while the check at the end allows fewer than 120,000
    // undrawn at any time. Output therefore has to wait for the acknowledgements.
    await vi.waitFor(() => expect(shell.drawn).toBeGreaterThan(10_000_000), PATIENTLY);
    const pressed = performance.now();
    await shell.type('\x03');
    await shell.shows(/\^C\s+ready> $/);
    expect(performance.now() - pressed).toBeLessThan(1000);
    expect(shell.mostUndrawn).toBeLessThan(120_000);
  });

  test('waits for a page that does not draw, takes its Ctrl-C all the same, and goes on with it', async () => {
    const shell = await openShell();
    // From here on the page acknowledges nothing, so output piles up until the terminal holds it
    // back.
    shell.draws = false;
    await shell.type('yes\r');
    await vi.waitFor(() => expect(shell.undrawn).toBeGreaterThan(100_000), PATIENTLY);
    await shell.type('\x03');
    // Only the login shell is left: the Ctrl-C ended `yes` although the page had acknowledged none
    // of the waiting output.
    await vi.waitFor(() => expect(person.processes()).toEqual(['/bin/bash -l']), PATIENTLY);
    expect(shell.undrawn).toBeLessThan(120_000);
    shell.draws = true;
    // One acknowledgement for all that piled up lets the rest through, up to the new prompt.
    shell.draw();
    await shell.shows(/\^C\s+ready> $/);
  });

  test('takes a large paste for a program that reads late, without holding the app', async () => {
    const shell = await openShell();
    // Raw mode without echo passes the bytes on unchanged and keeps them off the screen. The
    // reader starts after a second and takes exactly 200,000 bytes, so a missing byte would leave
    // it waiting.
    await shell.type('stty raw -echo; echo waiting; sleep 1; head -c 200000 | md5sum; stty sane\r');
    await shell.shows(/\nwaiting/);
    // 25,000 numbers of 8 characters each, such as '.......0' and '.......1'. As no two are alike,
    // a lost or misplaced piece changes the digest.
    const paste = Array.from({ length: 200_000 / 8 }, (_, at) => String(at).padStart(8, '.')).join('');
    const started = performance.now();
    for (let at = 0; at < paste.length; at += 50_000) await shell.type(paste.slice(at, at + 50_000));
    // The four pieces of 50,000 characters must be accepted within half the second that the
    // program sleeps, so before anything reads them.
    expect(performance.now() - started).toBeLessThan(500);
    await shell.shows(createHash('md5').update(paste).digest('hex'));
  });

  test('leaves nothing behind when its window closes', async () => {
    const shell = await openShell();
    // Each command leaves the shell in a different way: a background job, an orphan of a subshell,
    // a session of its own, one deaf to hangups, and one in the foreground.
    await shell.type('sleep 901 & (sleep 902 &) ; setsid -w sleep 903 & nohup sleep 904 & sleep 905\r');
    // The shell, the five sleeps, and `setsid`, which stays to wait for its own.
    await vi.waitFor(() => expect(person.processes()).toHaveLength(7), PATIENTLY);
    shell.window.close();
    // Closing only begins the end of the processes: the folder still counts as busy right after
    // it.
    expect(app.terminals.busyIn(person.folder)).toBe(true);
    await vi.waitFor(() => expect(app.terminals.busyIn(person.folder)).toBe(false), PATIENTLY);
    expect(person.processes()).toEqual([]);
  });

  test('ends with the app, and opens again when the quit is cancelled', async () => {
    const shell = await openShell();
    app.desktop.platform.app.quit();
    expect(await shell.ask('open', 's1', GRANT, 80, 24, null)).toEqual(QUITTING);
    // True says that a quit was pending. The old shell still ends, and only a newly opened one
    // works afterwards.
    expect(app.quit.cancelPendingQuit()).toBe(true);
    await vi.waitFor(() => expect(person.processes()).toEqual([]), PATIENTLY);
    expect(await shell.ask('open', 's1', GRANT, 80, 24, 'approved')).toMatchObject({
      ok: true,
      shell: 'bash',
    });
  });
});

test('only pages of the app get a terminal, and only for what passes the guards', async () => {
  const { desktop } = app;
  const { page } = desktop.recordOf(
    desktop.platform.windows.create({ width: 800, height: 600, bridgeScript: '' }),
  );
  const ask = (channel: keyof typeof TERMINAL_CHANNELS, ...values: unknown[]) =>
    desktop.ask(page.contents, TERMINAL_CHANNELS[channel], ...values);
  page.commit('https://elsewhere.example/');
  expect(await ask('open', 's1', GRANT, 80, 24, 'approved')).toEqual(NOT_AVAILABLE_HERE);
  expect(await ask('run', 's1', GRANT, GRANT, 'ls', null)).toEqual(NOT_AVAILABLE_HERE);
  page.commit(WORKSPACE);
  // A terminal one column wide is refused, as is a blank command in the next check, though the
  // page is now an allowed one.
  expect(await ask('open', 's1', GRANT, 1, 24, 'approved')).toEqual(INVALID_REQUEST);
  expect(await ask('run', 's1', GRANT, GRANT, ' ', null)).toEqual(INVALID_REQUEST);
  expect(await ask('run', 's1', GRANT, GRANT, 'ls', null)).toMatchObject({ output: 'bash,-c,ls' });
});
