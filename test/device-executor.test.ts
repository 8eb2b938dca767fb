import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  type ExecutorProcess,
  type RegisteredComputer,
  registerComputer,
  startExecutor,
} from './testing/executor-process.ts';

let registered: RegisteredComputer;
let executor: ExecutorProcess;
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
  writeFileSync(join(executor.folder, 'notes/tomorrow.md'), 'Call Mara.');
  const pattern = { area: 'root', pattern: 'notes/*.md', after_path: '', max_results: 9 };
  const { matches } = (await call('fs_glob', pattern)) as { matches: string[] };
  expect(matches.sort()).toEqual(['notes/today.md', 'notes/tomorrow.md']);

  executor.unshare();
  expect(await call('fs_read_text', { ...path, max_chars: 100 })).toMatchObject({
    ok: false,
    code: 'no_grant',
  });
  expect(await call('device_capabilities', {})).toMatchObject({ ok: true, commands: 'on' });
  expect(await call('os_exec', { cmd: ['ls'] })).toMatchObject({ ok: false, unsupported: true });

  executor.send({ kind: 'local-run', id: 8, sessionId: 'conversation-1', args: { cmd: ['ls'] } });
  const { envelope } = await executor.hear('local-result', ({ id }) => id === 8);
  expect(envelope).toMatchObject({ ok: false, unsupported: true });
  executor.send({ kind: 'exit' });
  expect(await executor.exitCode()).toBe(86);
});

test('ends with the app', async () => {
  await executor.connect();
  executor.child.disconnect();
  expect(await executor.exitCode()).toBe(86);
});
