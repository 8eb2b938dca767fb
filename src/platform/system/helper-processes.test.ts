/*
 * Runs real child processes to check how helpers exchange messages, report their exit and end.
 * Script sources are written inline, bundled by esbuild into a temporary folder and forked through
 * createHelperProcesses. Messages and the exit then land in one shared list, so their order can be
 * compared; tests that check the final list await the exit first.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, expect, test, vi } from 'vitest';
import type { HelperProcess } from '../contract.ts';
import { createHelperProcesses } from './helper-processes.ts';

const folder = mkdtempSync(join(tmpdir(), 'larkpin-helpers-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Put in front of sources that talk to the test. Its relative import resolves because scriptOf
 * gives esbuild this folder as resolveDir.
 */
const PORT = `import { openParentPort } from '../../foundation/processes/parent-port.ts'; const port = openParentPort();`;
let scripts = 0;

/**
 * Bundling lets Node run the script from the temporary folder although its imports point into the
 * source tree. The counter keeps one script from overwriting another.
 */
async function scriptOf(contents: string): Promise<string> {
  const outfile = join(folder, `${++scripts}.mjs`);
  const resolveDir = fileURLToPath(new URL('.', import.meta.url));
  const stdin = { contents, resolveDir, loader: 'ts' as const };
  await build({ stdin, bundle: true, platform: 'node', format: 'esm', outfile, logLevel: 'error' });
  return outfile;
}

async function start(contents: string, env: Record<string, string> = {}) {
  const helper = createHelperProcesses().fork({
    script: await scriptOf(contents),
    args: ['one'],
    serviceName: 'Dovra test',
    env,
    stdout: 'ignore',
    stderr: 'pipe',
  });
  return { helper, ...follow(helper) };
}

/**
 * Call it in the same turn as fork, before child events can arrive, or early ones could be missed.
 */
function follow(helper: HelperProcess) {
  const events: unknown[] = [];
  let text = '';
  helper.onMessage(message => events.push(message));
  helper.onStderr(chunk => (text += Buffer.from(chunk).toString()));
  const exited = new Promise<void>(resolve => {
    helper.onExit(code => {
      // Wrapped so that a code cannot pass for a posted number: 86 would be a message, { code: 86
      // } is the exit.
      events.push({ code });
      resolve();
    });
  });
  return { events, exited, errors: () => text };
}

test('values cross as they are, the last message comes before the exit, and code 86 arrives', async () => {
  const { helper, events, exited, errors } = await start(
    `${PORT} port.onMessage(message => {
       port.post({ message, env: Object.keys(process.env).filter(name => !name.startsWith('NODE_')), args: process.argv.slice(2), parent: process.ppid });
       for (let at = 0; at < 500; at++) port.post(at);
       process.stderr.write('bye');
       port.post(new Uint8Array(8e6)); port.exit(86);
     });`,
    { ONLY: 'this' },
  );
  // The pid shows only after the child's spawn event, which has not fired this soon after fork.
  expect(helper.pid).toBeUndefined();
  // JSON would turn the date into text, drop the undefined property and throw on the bigint; these
  // need the advanced serialization that fork is given.
  const message = {
    when: new Date(5),
    bytes: new Uint8Array([1, 2]),
    half: '\ud800',
    none: undefined,
    map: new Map([[1, 2n]]),
  };
  helper.post(message);
  await exited;
  expect(events[0]).toMatchObject({ env: ['ONLY'], args: ['one'], parent: process.pid });
  expect(events[0]).toHaveProperty('message.when', message.when);
  expect(events[0]).toHaveProperty('message.map', message.map);
  expect(events[0]).toHaveProperty('message.half', '\ud800');
  // The list holds 503 events: the echo at 0, the numbers 0 to 499 at 1 to 500, the large array at
  // 501 and the exit at 502.
  expect(events.slice(1, -2)).toEqual([...Array(500).keys()]);
  expect(events.at(-2)).toHaveLength(8e6);
  expect(events.at(-1)).toEqual({ code: 86 });
  expect(errors()).toBe('bye');
  expect(helper.pid).toBeUndefined();
  helper.post('nobody is there');
  expect(helper.kill()).toBe(false);
});

test('asked to end it runs its exit hook, ended at once it does not; each exit is told once', async () => {
  const note = join(folder, 'note');
  const contents = `import { writeFileSync } from 'node:fs'; ${PORT}
    process.on('SIGTERM', () => process.exit(3));
    process.on('exit', () => writeFileSync(${JSON.stringify(note)}, 'hook'));
    port.post('ready');`;
  for (const [end, code, left] of [
    ['kill', 3, 'hook'],
    ['killNow', null, ''],
  ] as const) {
    // Emptied for each round, so the "hook" left by kill is not read again after killNow.
    writeFileSync(note, '');
    const { helper, events, exited } = await start(contents);
    await vi.waitFor(() => expect(events).toEqual(['ready']), 10_000);
    // SIGTERM reaches the script's handler, which exits with 3 and so runs the exit hook. SIGKILL
    // runs no script code and leaves no exit code, hence null.
    helper[end]();
    await exited;
    await new Promise(resolve => setTimeout(resolve, 50));
    expect(events).toEqual(['ready', { code }]);
    expect(readFileSync(note, 'utf8')).toBe(left);
  }
});

test('a script that is not there exits as a failure, and what it started cannot hold its exit back', async () => {
  const missing = follow(
    createHelperProcesses().fork({
      script: join(folder, 'none.mjs'),
      serviceName: 'Dovra test',
      env: {},
      stdout: 'ignore',
      stderr: 'pipe',
    }),
  );
  await missing.exited;
  expect(missing.events).toEqual([{ code: 1 }]);
  expect(missing.errors()).toContain('none.mjs');

  // The detached sleep inherits stderr and holds that pipe open for 6 seconds, which delays the
  // child's close event. The exit must therefore come from the timer set on the exit event: about
  // 100 ms plus 1 second, under the 5 second limit below.
  const { events, exited } = await start(`import { spawn } from 'node:child_process';
    spawn('sleep', ['6'], { stdio: ['ignore', 'ignore', 'inherit'], detached: true, env: { PATH: '/usr/bin:/bin' } });
    setTimeout(() => process.exit(4), 100);`);
  const began = performance.now();
  await exited;
  expect(events).toEqual([{ code: 4 }]);
  expect(performance.now() - began).toBeLessThan(5_000);
});

test('a helper ends through its exit hook when the app is killed', async () => {
  const note = join(folder, 'orphan');
  const child = await scriptOf(`import { writeFileSync } from 'node:fs'; ${PORT}
    process.on('exit', () => writeFileSync(${JSON.stringify(note)}, 'hook'));
    port.post('ready');`);
  const { helper, events, exited } = await start(`${PORT}
    import { createHelperProcesses } from './helper-processes.ts';
    const child = createHelperProcesses().fork({ script: ${JSON.stringify(child)}, serviceName: 'x', env: {}, stdout: 'ignore', stderr: 'ignore' });
    child.onMessage(port.post);`);
  await vi.waitFor(() => expect(events).toEqual(['ready']), 10_000);
  // SIGKILL gives the middle process no chance to pass anything on, so the inner helper has to
  // notice the loss of its parent by itself.
  helper.killNow();
  await exited;
  await vi.waitFor(() => expect(readFileSync(note, 'utf8')).toBe('hook'), 10_000);
});
