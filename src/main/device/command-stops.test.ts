/*
 * Runs real shells and sleeps to check that stopping an executor's commands also ends their
 * descendants, including a command reported only after the stop.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test, vi } from 'vitest';
import { processAlive, processStarts, processStartsAsync } from '../../foundation/processes/process-state.ts';
import { killTreeAsync, killTreeSync } from '../../foundation/processes/process-tree.ts';
import { createCommandStops } from './command-stops.ts';

/** Commands as an executor leaves them behind. What they run tells its process ids. */
async function leaveBehind(script: string) {
  // Detached makes the shell the leader of its own process group, apart from the test's.
  const command: ChildProcess = spawn('/bin/bash', ['-c', script], { detached: true });
  const told = String((await once(command.stdout!, 'data'))[0]);
  return { pid: command.pid!, all: told.trim().split(' ').map(Number) };
}

test.skipIf(process.platform === 'win32')(
  'nothing is left of the commands of an executor that is gone, nor of what they started',
  async () => {
    const running: boolean[] = [];
    const stops = createCommandStops({
      starts: pids => processStartsAsync(pids),
      startsNow: pids => processStarts(pids),
      stopTree: pid => killTreeAsync(pid),
      gone: async () => {},
      stopTreeNow: pid => void killTreeSync(pid),
      onRunning: isRunning => running.push(isRunning),
      log() {},
    });
    // The ignored TERM is inherited by the sleeps, and setsid moves one of them into another
    // session, so neither a polite signal nor one to the group alone would end them all.
    const server = await leaveBehind(
      'trap "" TERM; sleep 300 & setsid sleep 301 & echo $$ $! $(jobs -p); wait',
    );
    // This shell ends after its echo, so its sleep outlives the pid that is reported.
    const ended = await leaveBehind('sleep 302 & echo $!');
    const commands = stops.ofExecutor();
    for (const { pid } of [server, ended]) commands.report(pid, true);
    await commands.stop();
    await commands.stopped();
    const late = await leaveBehind('sleep 303 & echo $$ $!; wait');
    commands.stopNow();
    commands.report(late.pid, true);
    // Signalled processes may take a moment to vanish, hence the polling.
    await vi.waitFor(() =>
      expect([server, ended, late].flatMap(({ all }) => all).filter(pid => processAlive(pid))).toEqual([]),
    );
    // Two commands reported together give one true; the late one gives the second pair.
    expect(running).toEqual([true, false, true, false]);
  },
);
