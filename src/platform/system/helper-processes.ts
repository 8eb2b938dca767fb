import { fork } from 'node:child_process';
import type { HelperProcess, HelperProcesses } from '../contract.ts';
import { createSignal } from '../signal.ts';

/**
 * A program that the helper started may keep the helper's output open after its end; messages and output that
 * are still on their way are there long before.
 */
const LAST_OUTPUT_MS = 1_000;

/**
 * Runs scripts of ours as processes of their own. Each speaks to us through the port of
 * `foundation/processes/parent-port.ts`, which also ends it when this process is gone.
 */
export function createHelperProcesses(): HelperProcesses {
  return {
    fork({ script, args = [], serviceName, env, stdout, stderr }) {
      const child = fork(script, [...args], {
        env,
        // The name that process lists show; nothing else of this process's own flags goes to the helper.
        execArgv: [`--title=${serviceName}`],
        serialization: 'advanced',
        stdio: ['ignore', stdout, stderr, 'ipc'],
      });
      const spawned = createSignal();
      const message = createSignal<[unknown]>();
      const exit = createSignal<[number | null]>();
      const stdoutChunk = createSignal<[Uint8Array]>();
      const stderrChunk = createSignal<[Uint8Array]>();
      let running = false;
      let ended = false;

      function end(code: number | null) {
        if (ended) return;
        ended = true;
        running = false;
        exit.emit(code);
      }
      child.on('spawn', () => {
        running = true;
        spawned.emit();
      });
      child.on('message', value => {
        if (!ended) message.emit(value);
      });
      child.stdout?.on('data', stdoutChunk.emit);
      child.stderr?.on('data', stderrChunk.emit);
      child.on('exit', code => setTimeout(end, LAST_OUTPUT_MS, code).unref());
      child.on('close', end);
      child.on('error', () => {
        // Also a signal that could not be sent: the end of a started process is told by its exit.
        if (child.pid === undefined) end(null);
      });

      /** Not to one that did not start: until its error event that would reach the app's own process group. */
      function signal(name: NodeJS.Signals): boolean {
        return child.pid !== undefined && child.kill(name);
      }

      const helper: HelperProcess = {
        get pid() {
          return running ? child.pid : undefined;
        },
        post(value) {
          if (child.connected) child.send(value as object, () => {});
        },
        kill: () => signal('SIGTERM'),
        killNow: () => signal('SIGKILL'),
        onSpawn: spawned.on,
        onMessage: message.on,
        onExit: exit.on,
        onStdout: stdoutChunk.on,
        onStderr: stderrChunk.on,
      };
      return helper;
    },
  };
}
