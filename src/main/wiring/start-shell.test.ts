/*
 * Runs the whole main process over a recorded desktop and checks it from the outside: windows,
 * tray, dialogs, answers to page requests and exit codes. Before a test a fresh home folder with a
 * policy file is made, then startApp builds the startup and hands it to dispatch together with the
 * real createShell. The recorded platform and the startup sit in shared variables, which tests
 * read and change while the app runs. Quitting is asynchronous, so quitAndWait polls until exit
 * code 0 is recorded.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { UPDATE_CHANNELS } from '../../bridge/updates/contract.ts';
import type { AppProcess } from '../../platform/contract.ts';
import { createRecordedPlatform, type RecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { dispatch } from '../start/dispatch.ts';
import { createStartup, type Startup } from '../start/startup.ts';
import { createShell } from './start-shell.ts';

const WORKSPACE = 'https://vell.test/';

let home: string;
let recorded: RecordedPlatform;
let startup: Startup;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  home = mkdtempSync(join(tmpdir(), 'larkpin-shell-'));
  // Has to exist before startApp, which passes its path on in LARKPIN_POLICY_FILE.
  writeFileSync(join(home, 'policy.json'), '{}');
});
afterEach(() => {
  vi.restoreAllMocks();
  // Files here may still be in use for a moment after the app ends, so removal is tried again up
  // to five times on errors such as EBUSY or ENOTEMPTY.
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** The whole main process over a recorded desktop, with real files and a real login shell. */
async function startApp(facts: Partial<AppProcess> = {}, exists = () => false) {
  // Both variables are set before the first await, so a test can reach them while the start is
  // still pending. The facts are spread last and therefore win over the default path.
  recorded = createRecordedPlatform({ path: which => join(home, which), ...facts });
  startup = createStartup({
    platform: recorded.platform,
    env: {
      PATH: process.env.PATH,
      HOME: home,
      SHELL: '/bin/sh',
      DESKTOP_TARGET_URL: WORKSPACE,
      LARKPIN_POLICY_FILE: join(home, 'policy.json'),
    },
    exists,
  });
  await dispatch(startup, () => createShell(startup));
}

const quitAndWait = async () => {
  recorded.platform.app.quit();
  await vi.waitFor(() => expect(recorded.exits).toEqual([0]));
};

test('the app opens the workspace, stays behind its tray, comes back when started again, and ends', async () => {
  await startApp();
  const { window, page } = recorded.recordOf();
  await vi.waitFor(() => expect(window.isVisible()).toBe(true));
  expect(page.contents.url()).toBe('https://vell.test');
  expect(await recorded.ask(page.contents, UPDATE_CHANNELS.getVersion)).toBe('0.1.0');
  expect(await recorded.ask(page.contents, UPDATE_CHANNELS.check)).toEqual({
    status: 'unsupported',
    message: "This is a development build, so it doesn't receive updates.",
  });
  await vi.waitFor(() => expect(startup.state.presence).toBe('full'));

  window.close();
  expect(window.isVisible()).toBe(false);
  recorded.trays[0]?.click();
  expect(window.isVisible()).toBe(true);
  window.close();
  recorded.startAgain(['larkpin']);
  // The same window has to come back; a second start must not add another to the list.
  expect([window.isVisible(), recorded.platform.windows.all()]).toEqual([true, [window]]);

  await quitAndWait();
  expect(recorded.blockers.size).toBe(0);
});

test("no request of another site's page gets past the door", async () => {
  await startApp();
  const { page } = recorded.recordOf();
  const elsewhere = { url: 'https://elsewhere.test/', detached: false, isDestroyed: () => false };
  const channels = recorded.handledChannels();
  const ask = (channel: string) => recorded.askFrom(elsewhere, page.contents, channel, 's1', 'g1', {}, 'x');
  const answers = await Promise.all(channels.map(ask));
  // Equal answers fall together once they are text. JSON.stringify gives undefined for undefined,
  // hence the fallback below before the match.
  const told = new Set(answers.map(answer => JSON.stringify(answer)));
  for (const answer of told) expect(answer ?? '').not.toMatch(/0\.1\.0|larkpin-shell|"ok":true|^true/);
  expect(recorded.dialogs.shown).toEqual([]);
  await quitAndWait();
});

test('a quit during the start opens no window; the person who starts the app again gets one', async () => {
  // Does nothing until the app calls whenReady, which replaces it with the resolver that lets the
  // start go on.
  let ready = () => {};
  const whenReady = () => new Promise<void>(resolve => (ready = resolve));
  const starting = startApp({ whenReady });
  await vi.waitFor(() => expect(startup).toBeDefined());
  await new Promise(resolve => setImmediate(resolve));
  // A flush that never settles keeps the quit from completing, so it is still pending when the
  // start goes on and the app is started again.
  recorded.session.flush = () => new Promise(() => {});
  recorded.platform.app.quit();
  ready();
  await starting;
  expect(recorded.platform.windows.all()).toEqual([]);
  recorded.startAgain(['larkpin']);
  expect(recorded.platform.windows.all()).toHaveLength(1);
});

test('Windows starts an installed copy at sign-in, out of sight until its icon is clicked', async () => {
  const hidden = { platform: 'win32', packaged: true, argv: ['Larkpin.exe', '--hidden'] } as const;
  await startApp(hidden, () => true);
  const { window } = recorded.recordOf();
  await vi.waitFor(() => expect(recorded.loginItem.openAtLogin).toBe(true));
  expect(window.isVisible()).toBe(false);
  expect(recorded.trays[0]?.balloons).toEqual(['Larkpin runs in the system tray']);
  // A second start with --hidden leaves the window hidden, whereas the plain one in the first test
  // shows it.
  recorded.startAgain(['Larkpin.exe', '--hidden']);
  expect(window.isVisible()).toBe(false);
  recorded.trays[0]?.click();
  expect(window.isVisible()).toBe(true);
  await quitAndWait();
});

test('without its browser the app says so and ends in order', async () => {
  await startApp();
  recorded.loseShell('The browser ended.');
  await vi.waitFor(() => expect(recorded.exits).toEqual([0]));
  expect(recorded.dialogs.shown).toEqual([{ title: 'Dovra has to close', text: 'The browser ended.' }]);
});
