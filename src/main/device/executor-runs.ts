import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import type { ToExecutor } from '../../executor/contract/messages.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { Connection } from './connection.ts';

const LOCAL_RUN_OFF: DeviceEnvelope = {
  ok: false,
  code: 'device_off',
  error: 'Turn on Vell on this computer first: commands run here only while it is connected.',
};
const LOCAL_RUN_LOST: DeviceEnvelope = {
  ok: false,
  code: 'device_off',
  error: 'The connection on this computer stopped; nothing more ran.',
};

/** What the app itself has a person's executor do. Each run is answered, also when the executor ends first. */
export function createExecutorRuns(connectionOf: (principal: string | null) => Connection | undefined) {
  let lastId = 0;

  function openConnection(principal: string | null): Connection | null {
    const connection = connectionOf(principal);
    return connection?.state.status === 'open' ? connection : null;
  }

  function run({ runs, executor }: Connection, messageOf: (id: number) => ToExecutor) {
    const id = ++lastId;
    const answered = new Promise<DeviceEnvelope>(resolve => runs.set(id, resolve));
    executor.post(messageOf(id));
    return { id, answered };
  }

  return {
    /** The person's own command, typed in the workspace page. */
    async runLocal(
      principal: string | null,
      sessionId: string,
      args: Record<string, unknown>,
      signal: AbortSignal,
    ): Promise<DeviceEnvelope> {
      const connection = openConnection(principal);
      if (!connection) return LOCAL_RUN_OFF;
      if (signal.aborted) return { ok: false, cancelled: true, error: 'os_exec was cancelled' };
      const { id, answered } = run(connection, id => ({ kind: 'local-run', id, sessionId, args }));
      const stop = () => connection.executor.post({ kind: 'local-stop', id });
      signal.addEventListener('abort', stop, { once: true });
      const envelope = await answered;
      signal.removeEventListener('abort', stop);
      return envelope;
    },

    /** One git step on a separate copy, inside the executor's command sandbox. */
    async appGit(principal: string, request: unknown): Promise<DeviceEnvelope> {
      const connection = openConnection(principal);
      if (!connection) return { ok: false, error: 'not connected' };
      return run(connection, id => ({ kind: 'app-git', id, request })).answered;
    },
  };
}

export function answerRun({ runs }: Connection, id: number, answer: unknown): void {
  runs.get(id)?.(isEnvelope(answer) ? answer : LOCAL_RUN_LOST);
  runs.delete(id);
}

const isEnvelope = (answer: unknown): answer is DeviceEnvelope =>
  isRecord(answer) && typeof answer.ok === 'boolean';

/** The executor is going: nothing that was asked of it, or by it, comes to an end there. */
export function loseRuns(connection: Connection): void {
  for (const id of [...connection.runs.keys()]) answerRun(connection, id, null);
  abortAsks(connection);
}

export function abortAsks({ asks }: Connection): void {
  for (const ask of asks.values()) ask.abort();
  asks.clear();
}
