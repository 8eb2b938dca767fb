import {
  COMMANDS_STOPPED_EXIT,
  type FromExecutor,
  type StartMessage,
} from '../../executor/contract/messages.ts';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { killAfter } from '../../foundation/processes/process-stop.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { HelperProcess } from '../../platform/contract.ts';
import { EXECUTOR_EXIT_GRACE_MS } from '../quit/quit-sequence.ts';
import type { createCommandStops } from './command-stops.ts';
import type { Connection } from './connection.ts';
import { abortAsks, loseRuns } from './executor-runs.ts';

export interface ExecutorsDeps {
  /** May throw. */
  fork(): HelperProcess;
  commandStops: ReturnType<typeof createCommandStops>;
  onMessage(connection: Connection, message: FromExecutor): void;
  /** It ended without being asked to. */
  onLost(connection: Connection): void;
  /** Its process is gone; commands that it started may still run. */
  onGone(connection: Connection): void;
  onCommandsStopped(connection: Connection): void;
  log(line: string): void;
}

/** The running executors, at most one for each person, and those that are on their way out. */
export function createExecutors(deps: ExecutorsDeps) {
  const running = new Map<string, Connection>();
  /** With what settles when nothing of them runs any more. */
  const stopping = new Map<Connection, Promise<void>>();
  /** Settles when the process of the person's last executor is gone. */
  const leaving = new Map<string, Promise<void>>();

  function start(
    person: Pick<Connection, 'principal' | 'identity' | 'key'>,
    startMessage: StartMessage,
    toldSettings: string,
  ): Connection | null {
    let executor: HelperProcess;
    try {
      executor = deps.fork();
    } catch (error) {
      deps.log(`device executor did not start: ${failureClass(error)}`);
      return null;
    }
    const connection: Connection = {
      ...person,
      executor,
      commands: deps.commandStops.ofExecutor(),
      runs: new Map(),
      asks: new Map(),
      exited: new Promise(resolve => {
        executor.onExit(code => {
          exited(connection, code);
          resolve();
        });
      }),
      state: { status: 'connecting', deviceId: person.key.deviceId },
      sandbox: {},
      missing: {},
      toldSettings,
    };
    running.set(person.principal, connection);
    executor.onMessage(message => hear(connection, message));
    connection.executor.post(startMessage);
    return connection;
  }

  function hear(connection: Connection, message: unknown): void {
    if (!isExecutorMessage(message)) return;
    try {
      deps.onMessage(connection, message);
    } catch (error) {
      deps.log(`a "${message.kind}" message of the device executor failed: ${failureClass(error)}`);
    }
  }

  function exited(connection: Connection, code: number | null): void {
    loseRuns(connection);
    if (code === COMMANDS_STOPPED_EXIT) connection.commands.forget();
    if (!isRunning(connection)) return;
    deps.log(`device executor exited (${code})`);
    running.delete(connection.principal);
    void cleanUp(connection);
    deps.onLost(connection);
  }

  /** Asks the person's executor to end, and sees to it that it does. */
  function stop(principal: string): void {
    const connection = running.get(principal);
    if (!connection) return;
    running.delete(principal);
    abortAsks(connection);
    connection.executor.post({ kind: 'exit' });
    const gone = processEnd(connection).then(() => {
      if (leaving.get(principal) === gone) leaving.delete(principal);
    });
    leaving.set(principal, gone);
    const stopped = gone.then(() => cleanUp(connection)).then(() => void stopping.delete(connection));
    stopping.set(connection, stopped);
  }

  async function processEnd(connection: Connection): Promise<void> {
    const { executor, commands } = connection;
    const leavesByItself = boundedCall(() => connection.exited, EXECUTOR_EXIT_GRACE_MS, 'executor exit');
    if (
      await leavesByItself.then(
        () => true,
        () => false,
      )
    )
      return;
    loseRuns(connection);
    // Killed at once it stops none of its commands, so that is done here, and first.
    const child = {
      once: (_event: 'exit', listener: () => void) => executor.onExit(listener),
      kill: () => executor.killNow(),
    };
    await killAfter(child, commands.stop(), EXECUTOR_EXIT_GRACE_MS, EXECUTOR_EXIT_GRACE_MS);
  }

  async function cleanUp(connection: Connection): Promise<void> {
    deps.onGone(connection);
    void connection.commands.stop();
    await connection.commands.stopped();
    deps.onCommandsStopped(connection);
  }

  const isRunning = (connection: Connection) => running.get(connection.principal) === connection;

  return {
    start,
    stop,
    isRunning,
    of: (principal: string | null) => (principal === null ? undefined : running.get(principal)),
    all: () => [...running.values()],
    /** Settles when the person can have a new one. */
    left: async (principal: string) => leaving.get(principal),
    async allStopped(): Promise<void> {
      while (stopping.size > 0) await Promise.all(stopping.values());
    },

    /** The app ends: so does every executor, with its commands, before this returns. */
    killAll(): void {
      const connections = [...running.values(), ...stopping.keys()];
      running.clear();
      for (const connection of connections) {
        loseRuns(connection);
        connection.commands.stopNow();
        connection.executor.killNow();
      }
      deps.commandStops.stopNow();
    },
  };
}

export type Executors = ReturnType<typeof createExecutors>;

const isExecutorMessage = (message: unknown): message is FromExecutor =>
  isRecord(message) && 'kind' in message;
