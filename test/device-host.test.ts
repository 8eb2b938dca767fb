/*
 * Runs the app's side of device access: windows whose pages connect, the executors started for
 * them, and calls that reach those executors through the local services. The services are shared
 * by all tests, so their records add up, while the app with its windows and executors is new for
 * each test. `opened` brings a window to an open connection, and `call` then addresses it by
 * device and session.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createLocalServices, type LocalServices } from '../local-services/create-local-services.ts';
import { ROUTES } from '../local-services/routes.ts';
import { type DeviceApp, startDeviceApp } from './testing/device-app.ts';
import { processesNaming } from './testing/processes.ts';

let services: LocalServices;
let app: DeviceApp;
beforeAll(async () => void (services = await createLocalServices()));
afterAll(() => services.close());
beforeEach(async () => void (app = await startDeviceApp(services)));
afterEach(async () => {
  vi.unstubAllEnvs();
  await app.end();
});

type Window = Awaited<ReturnType<DeviceApp['openWindow']>>;

/**
 * `connect` may return while the status is still `connecting`, so the page's state is polled until
 * it is `open`. A call made earlier could find no executor.
 */
async function opened(name: string): Promise<Window & { deviceId: string }> {
  const window = await app.openWindow(name);
  const { deviceId } = await window.connect();
  await vi.waitFor(() => expect(window.told()).toMatchObject({ status: 'open' }), 20_000);
  return { ...window, deviceId: deviceId! };
}

const call = (device: string, sessionId: string, name: string, args: object) =>
  services.calls.call({ device, sessionId, name, args: { area: 'root', ...args }, seconds: 30 });
const read = (device: string, sessionId: string) =>
  call(device, sessionId, 'fs_read_text', { rel_path: 'note.md', max_chars: 100 });

test('two people in two windows have an executor each, which reads only what its own person shares', async () => {
  const mara = await opened('mara');
  const ines = await opened('ines');
  expect(app.executors).toHaveLength(2);
  // Both files have the same name and different texts, so an answer shows whose folder was read.
  writeFileSync(join(mara.folder, 'note.md'), "Mara's");
  writeFileSync(join(ines.folder, 'note.md'), "Inês's");

  expect(await read(mara.deviceId, 'conversation-of-mara')).toMatchObject({ envelope: { text: "Mara's" } });
  expect(await read(ines.deviceId, 'conversation-of-ines')).toMatchObject({ envelope: { text: "Inês's" } });
  for (const [device, sessionId] of [
    [mara.deviceId, 'conversation-of-ines'],
    [ines.deviceId, 'conversation-of-mara'],
  ] as const) {
    // Both device and session are valid here, and each worked in its own pair. Only the
    // combination is wrong, so a grant has to be bound to both.
    expect(await read(device, sessionId)).toMatchObject({ envelope: { ok: false, code: 'no_grant' } });
  }
});

test('an executor killed in the middle of a call is not replaced until the page connects again', async () => {
  const mara = await opened('mara');
  // Sixty letters and a final `!` make `(a+)+$` fail only after trying the ways to split the
  // letters into groups, which double with each letter. The search is therefore still running when
  // the executor is killed.
  writeFileSync(join(mara.folder, 'note.md'), `${'a'.repeat(60)}!`);
  // The services also hold what earlier tests caused, so only the increase over `before` counts.
  const accepted = () => services.faults.arrived(ROUTES.accept).filter(({ status }) => status === 204).length;
  const before = accepted();
  // Not awaited here: the call stays pending through the kill, and its outcome is checked after
  // the page has connected again.
  const endless = call(mara.deviceId, 'conversation-of-mara', 'fs_grep', {
    search_path: '.',
    pattern: '(a+)+$',
    after_path: '',
    after_line: 0,
    limits: {
      max_results: 9,
      max_files: 9,
      max_file_bytes: 9999,
      line_chars: 99,
      budget_s: 60,
      search_timeout_s: 60,
    },
  });
  // The kill must wait for this. Before the acceptance there would be no call under way to lose.
  await vi.waitFor(() => expect(accepted()).toBe(before + 1), 10_000);
  app.executors[0]!.killNow();
  await vi.waitFor(() => expect(mara.told().status).toBe('off'), 5_000);
  expect(mara.told().reason).toContain('Connect again');
  // The list still holds the killed executor alone, so none was started in its place.
  expect(app.executors).toHaveLength(1);

  expect(await mara.connect()).toMatchObject({ status: 'connecting', deviceId: mara.deviceId });
  // The new executor carries no call, and that is all that the service hears of this one.
  expect(await endless).toMatchObject({ outcome: 'lost' });
  // The device id has stayed the same, so the old session can read again through the new executor.
  // The text has 61 characters, within the limit of 100.
  expect(await read(mara.deviceId, 'conversation-of-mara')).toMatchObject({ envelope: { ok: true } });
});

test('a language server ends when commands are switched off, and when its executor is killed', async () => {
  const server = resolve('src/executor/language-servers/testing/language-server.mjs');
  const lspServers = { check: { command: process.execPath, args: [server], extensions: ['.py'] } };
  mkdirSync(join(app.home, '.larkpin'));
  writeFileSync(join(app.home, '.larkpin/settings.json'), JSON.stringify({ lspServers }));
  // This has to come before `opened`, because connecting starts the executor, and a running
  // process does not see later changes to its parent's environment.
  vi.stubEnv('HOME', app.home);
  const { deviceId } = await opened('mara');
  // Both the app's home folder and the server's script must match, so servers of other test runs
  // are not counted.
  const servers = () => processesNaming(app.home).filter(({ command }) => command.includes(server)).length;
  // No server runs until a write asks for diagnostics. The write may be answered before the
  // process shows up, hence the wait.
  const startServer = async () => {
    const file = { rel_path: 'app.py', content: 'bad', diagnose: true };
    await call(deviceId, 'conversation-of-mara', 'fs_write', file);
    await vi.waitFor(() => expect(servers()).toBeGreaterThan(0), 10_000);
  };
  // The file is written first, as `settingsChanged` carries no value itself.
  const switchCommands = (commands: boolean) => {
    writeFileSync(join(app.home, 'userData/device-settings.json'), JSON.stringify({ commands }));
    app.device.settingsChanged();
  };

  await startServer();
  switchCommands(false);
  await vi.waitFor(() => expect(servers()).toBe(0), 5_000);
  switchCommands(true);
  // The count was 0 just before, so what is seen now is a new server, and the kill below is tested
  // on its own.
  await startServer();
  app.executors[0]!.killNow();
  await vi.waitFor(() => expect(servers()).toBe(0), 5_000);
});

test('the page hears nothing of another page, and a quit takes every executor along', async () => {
  const mara = await opened('mara');
  await app.openWindow('ines');
  mara.page.commit('https://elsewhere.example/');
  expect(await mara.ask('getState')).toEqual({ status: 'unavailable', reason: 'Not available here.' });
  await app.device.stopAll();
  // There is one entry for two windows, because Ines's page never connected and a window alone
  // starts no executor. The entry stays in the list after the stop, without a process id.
  expect(app.executors.map(({ pid }) => pid)).toEqual([undefined]);
});
