import { once } from 'node:events';
import { afterEach, expect, test, vi } from 'vitest';
import { processAlive } from '../../foundation/processes/process-state.ts';
import { createRunningCommands } from './running-commands.ts';

const onCommand = vi.fn();
const commands = createRunningCommands({ platform: process.platform, onCommand });
afterEach(() => {
  commands.stopAll();
  onCommand.mockClear();
});

/** Runs a script that tells the ids of its processes, and answers them. */
async function run(script: string) {
  const child = commands.start({ program: '/bin/bash', args: ['-c', script], cwd: '/', env: process.env })!;
  const pids = String((await once(child.stdout!, 'data'))[0])
    .split(' ')
    .map(Number);
  return { child, pids };
}

test('a program counts as running until nothing is left of what it started', async () => {
  const { child, pids } = await run('sleep 301 & echo $$ $!; read line; exit 0');
  expect(onCommand.mock.calls).toEqual([[child.pid, true]]);
  child.stdin!.end();
  await vi.waitFor(() => expect(onCommand).toHaveBeenLastCalledWith(child.pid, false));
  expect(pids.filter(pid => processAlive(pid))).toEqual([]);
});

test('all of them are stopped before the stop returns', async () => {
  const first = await run('sleep 302 & echo $$ $!; wait');
  const second = await run("trap '' TERM; sleep 303 & echo $$ $!; wait");
  expect(commands.stopAll()).toBe(true);
  await vi.waitFor(() => {
    expect([...first.pids, ...second.pids].filter(pid => processAlive(pid))).toEqual([]);
    expect(onCommand.mock.calls.filter(([, running]) => !running)).toHaveLength(2);
  });
});

test('a program that cannot be started was never running', () => {
  expect(commands.start({ program: '/no/such/shell', args: [], cwd: '/', env: {} })).toBeNull();
  expect(onCommand).not.toHaveBeenCalled();
});
