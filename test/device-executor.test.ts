/*
 * Drives a real executor process from both sides: over its child-process channel with `send` and
 * `hear`, and through `call`, which carries a request of the assistant by way of the local
 * services. One registered computer serves the whole run, while each test gets a fresh executor
 * that is removed afterwards. A test that uses `call` awaits `executor.connect()` first. Each test
 * brings the process to its end and expects exit code 86.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { processAlive } from '../src/foundation/processes/process-state.ts';
import {
  type ExecutorProcess,
  type RegisteredComputer,
  registerComputer,
  startExecutor,
} from './testing/executor-process.ts';

let registered: RegisteredComputer;
let executor: ExecutorProcess;
// Vitest takes a function returned from a setup hook for a teardown, so `void` keeps the assigned
// value from being returned.
beforeAll(async () => void (registered = await registerComputer()));
afterAll(() => registered.services.close());
beforeEach(() => void (executor = startExecutor(registered)));
afterEach(() => executor.remove());

test('answers before it is started, and exits with the word that no command is left', async () => {
  executor.send({ kind: 'local-run', id: 7, sessionId: 'conversation-1', args: { cmd: ['ls'] } });
  const { envelope } = await executor.hear('local-result', ({ id }) => id === 7);
  expect(envelope).toEqual({ ok: false, error: 'Not ready yet; nothing ran.' });
  executor.send({ kind: 'exit' });
  expect(await executor.exitCode()).toBe(86);
});

test('carries the calls of the assistant into the shared folder, while it is shared', async () => {
  const { call } = registered;
  await executor.connect();

  const path = { area: 'root', rel_path: 'notes/today.md' };
  expect(await call('fs_write', { ...path, content: 'Call Tomás.' })).toMatchObject({ ok: true });
  expect(readFileSync(join(executor.folder, 'notes/today.md'), 'utf8')).toBe('Call Tomás.');
  expect(await call('fs_read_text', { ...path, max_chars: 100 })).toMatchObject({ text: 'Call Tomás.' });
  // Put on disk directly, so the search has to find a file that no call has written.
  writeFileSync(join(executor.folder, 'notes/tomorrow.md'), 'Call Mara.');
  const pattern = { area: 'root', pattern: 'notes/*.md', after_path: '', max_results: 9 };
  const { matches } = (await call('fs_glob', pattern)) as { matches: string[] };
  expect(matches.sort()).toEqual(['notes/today.md', 'notes/tomorrow.md']);

  executor.unshare();
  // The same arguments succeeded a moment ago, so the refusal comes from the ended share and not
  // from the path.
  expect(await call('fs_read_text', { ...path, max_chars: 100 })).toMatchObject({
    ok: false,
    code: 'no_grant',
  });
  // The executor stays reachable without a shared folder. It reports commands as `on`, and still
  // answers a command itself as unsupported.
  expect(await call('device_capabilities', {})).toMatchObject({ ok: true, commands: 'on' });
  expect(await call('os_exec', { cmd: ['ls'] })).toMatchObject({ ok: false, unsupported: true });

  executor.send({ kind: 'local-run', id: 8, sessionId: 'conversation-1', args: { cmd: ['ls'] } });
  const { envelope } = await executor.hear('local-result', ({ id }) => id === 8);
  expect(envelope).toMatchObject({ ok: false, unsupported: true });
  executor.send({ kind: 'exit' });
  expect(await executor.exitCode()).toBe(86);
});

test('says with a write what the person’s language server finds, and leaves no server behind', async () => {
  const { call } = registered;
  const server = resolve('src/executor/language-servers/testing/language-server.mjs');
  const lspServers = {
    check: { command: process.execPath, args: [server], extensions: ['.py'], timeoutMs: 5000 },
  };
  mkdirSync(join(executor.home, '.larkpin'));
  writeFileSync(join(executor.home, '.larkpin/settings.json'), JSON.stringify({ lspServers }));
  await executor.connect();

  const write = (content: string) =>
    call('fs_write', { area: 'root', rel_path: 'app.py', content, diagnose: true });
  // The first write does not wait for the language server: it succeeds and says that the server is
  // starting.
  expect(await write('bad one')).toMatchObject({ ok: true, diagnostics: { status: 'starting' } });
  // The process id is kept now, for the check after the executor has exited.
  const { pid } = await executor.hear('command', ({ running }) => running);
  await vi.waitFor(async () => {
    expect(await write('bad one\nbad two')).toMatchObject({ diagnostics: { status: 'ok' } });
  }, 20_000);
  // The last findings were `bad one` and `bad two`. Now `bad one` is gone, which makes
  // `fixed_count` 1, and `bad three` is new. `bad two` moved from the second line to the first and
  // counts as neither.
  expect(await write('bad two\nbad three')).toMatchObject({
    diagnostics: { server: 'check', language: 'python', new: [{ message: 'bad three' }], fixed_count: 1 },
  });

  executor.send({ kind: 'exit' });
  expect(await executor.exitCode()).toBe(86);
  expect(processAlive(pid)).toBe(false);
});

test('ends with the app', async () => {
  await executor.connect();
  // Closes the channel without an `exit` message, as happens when the parent goes away.
  executor.child.disconnect();
  expect(await executor.exitCode()).toBe(86);
});
