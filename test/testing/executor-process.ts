/*
 * Runs the built executor as a child process and stands in for the main process that it normally
 * talks to. `registerComputer` sets up the services and a device identity, `startExecutor` forks
 * the child with that identity, and `connect` sends the start message. From then on the child's
 * questions are answered here as they arrive, while the assistant's calls reach it through the
 * services.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createLocalServices } from '../../local-services/create-local-services.ts';
import type { FromExecutor, StartMessage, ToExecutor } from '../../src/executor/contract/messages.ts';
import { registeredComputer } from '../../src/executor/relay/testing/connected-computer.ts';
import { managedSettingsReport } from '../../src/policy/managed-settings-report.ts';

export type RegisteredComputer = Awaited<ReturnType<typeof registerComputer>>;
export type ExecutorProcess = ReturnType<typeof startExecutor>;

/** The services, with this computer as one of their devices. */
export async function registerComputer() {
  const services = await createLocalServices();
  const computer = await registeredComputer(services);

  /** The assistant's call: the envelope it gets, or what became of the call. */
  async function call(name: string, args: Record<string, unknown> = {}) {
    const request = { device: computer.deviceId, sessionId: 'conversation-1', name, args, seconds: 30 };
    const outcome = await services.calls.call(request);
    // The result is the envelope for an answered call and a plain string otherwise, so one
    // comparison can check either.
    return outcome.outcome === 'answered' ? outcome.envelope : outcome.outcome;
  }

  return { services, computer, call };
}

/** The built executor in a process of its own; its main process is played here, by a person who shares one folder. */
export function startExecutor({ computer }: RegisteredComputer) {
  // A function can't be sent to another process. `signConnect` stays here to answer the `sign`
  // messages, and the rest goes into the start message.
  const { signConnect, ...identity } = computer;
  const top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-executor-')));
  const folder = join(top, 'shared');
  const home = join(top, 'home');
  for (const made of [folder, home]) mkdirSync(made);
  // The child gets a home of its own, so that it doesn't touch the home of whoever runs the tests.
  const env = { ...process.env, HOME: home };
  // The path is relative, so the tests must run from the project's root, with the executor built.
  const child: ChildProcess = fork('dist/device-executor.mjs', {
    serialization: 'advanced',
    silent: true,
    env,
  });
  // Nothing is taken out of this list: a second `hear` for the same kind finds the same first
  // message again unless `fits` tells them apart.
  const heard: FromExecutor[] = [];
  const listeners = new Set<() => void>();
  const send = (message: ToExecutor) => void child.send(message);
  let shared = true;

  child.on('message', (message: FromExecutor) => {
    // Recorded before the listeners wake, because they look for their message in `heard`.
    heard.push(message);
    answer(message);
    for (const listener of listeners) listener();
  });

  // Answers the questions that the executor puts to its main process; other kinds, such as
  // `status`, are only recorded. Each answer repeats the question's `id`, by which the executor
  // can match the two. `shared` is read when the question arrives, so `unshare` changes later
  // answers but not those already sent.
  function answer(message: FromExecutor): void {
    const error = 'No folder is shared with this conversation.';
    switch (message.kind) {
      case 'sign':
        return void signConnect(message.nonce).then(signature =>
          send({ kind: 'signature', id: message.id, signature }),
        );
      case 'grant': {
        const grant = { root: folder, grants: ['grant-1'], folder: 'shared', folders: ['shared'] };
        return send({ kind: 'grant', id: message.id, grant: shared ? grant : { error, code: 'no_grant' } });
      }
      case 'settlement': {
        const settlement = shared ? ({ ok: true } as const) : ({ error, code: 'no_grant' } as const);
        return send({ kind: 'settlement', id: message.id, settlement });
      }
      case 'write-hold':
        return send({ kind: 'write-hold', id: message.id, held: true });
      case 'commands':
        return send({ kind: 'commands', id: message.id, commands: 'on' });
      case 'desktop-state':
        return send({ kind: 'desktop-state', id: message.id, state: { state: 'off' } });
    }
  }

  /** The first message that fits, heard already or still to come. */
  async function hear<Kind extends FromExecutor['kind']>(
    kind: Kind,
    fits: (message: Extract<FromExecutor, { kind: Kind }>) => boolean = () => true,
  ): Promise<Extract<FromExecutor, { kind: Kind }>> {
    const isIt = (message: FromExecutor): message is Extract<FromExecutor, { kind: Kind }> =>
      message.kind === kind && fits(message as Extract<FromExecutor, { kind: Kind }>);
    // A listener wakes at any message, not just a fitting one, so the search starts over each
    // time. No message can slip in between the search and the new listener, as nothing is awaited
    // there. There is no time limit: if the message never comes, the test's own limit ends the
    // wait.
    for (;;) {
      const found = heard.find(isIt);
      if (found) return found;
      await new Promise<void>(resolve => {
        const listener = () => {
          listeners.delete(listener);
          resolve();
        };
        listeners.add(listener);
      });
    }
  }

  const start: StartMessage = {
    kind: 'start',
    ...identity,
    sessionsDir: join(top, 'data', 'device-sessions'),
    userData: join(top, 'data'),
    managedSettings: managedSettingsReport({}),
    helpers: {},
  };
  // Listened for from the start, since an exit before anyone asks would otherwise be missed and
  // waited for without end.
  const exited = once(child, 'exit');

  return {
    child,
    folder,
    home,
    hear,
    send,
    unshare: () => void (shared = false),
    /** Starts it, and waits until the assistant reaches it. */
    async connect(): Promise<void> {
      send(start);
      await hear('status', ({ status }) => status === 'open');
    },
    // The event carries the code and the signal. After an end by signal, as in `remove`, the code
    // is null despite the declared type.
    exitCode: async (): Promise<number> => (await exited)[0],
    // Also works when the child has already ended, because `exited` is then settled. Waiting for
    // the exit keeps the child from writing into the folder while it is deleted.
    async remove(): Promise<void> {
      child.kill('SIGKILL');
      await exited;
      rmSync(top, { recursive: true, force: true });
    },
  };
}
