import type { ChildProcess } from 'node:child_process';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { DiagnosticsCheck, LspCheckRequest } from './contract.ts';
import { type ClientAnswer, createLspClient, type LspClient } from './lsp-client.ts';

export interface LspPoolDeps {
  /** Runs the server of a request with its standard streams piped; null when it cannot. */
  start(request: LspCheckRequest): ChildProcess | null;
  stopChild(child: ChildProcess): Promise<void>;
  /** A server that was not asked for longer is stopped. */
  idleMs(): number;
  sweepMs?: number;
}

export interface LspPool {
  /** What the write changed, as far as its server tells it in time. Never fails. */
  check(request: LspCheckRequest): Promise<DiagnosticsCheck>;
  /** Settles when the server of this key can be asked, or could not start. */
  ready(key: string): Promise<void>;
  /** Stops a folder's servers but those with these keys. */
  stopRoot(root: string, keep: ReadonlySet<string>): Promise<void>;
  stopAll(): Promise<void>;
}

type Admitted = LspCheckRequest['admitted'];

interface RunningServer {
  root: string;
  client: LspClient;
  /** As the latest check gave it. */
  admitted: Admitted;
}

interface StartUnderWay {
  root: string;
  admitted: Admitted;
  calledOff: boolean;
  done: Promise<void>;
}

const LSP_SWEEP_MS = 15_000;

/** The language servers of this executor. No write waits for one to start: it answers "starting". */
export function createLspPool({ start, stopChild, idleMs, sweepMs = LSP_SWEEP_MS }: LspPoolDeps): LspPool {
  const running = new Map<string, RunningServer>();
  const starting = new Map<string, StartUnderWay>();
  /** Keys whose start failed, until a check has said so. */
  const failed = new Set<string>();
  setInterval(() => {
    for (const [key, server] of running) void review(key, server);
  }, sweepMs).unref();

  async function check(request: LspCheckRequest): Promise<DiagnosticsCheck> {
    const { name: server, language, budgetMs } = request;
    const began = performance.now();
    const answer = await answerOf(request, began + budgetMs);
    const about = { server, language, ms: Math.round(performance.now() - began) };
    if (answer.status !== 'ok') return { status: answer.status, ...about };
    const { status, ...delta } = answer;
    return { status, ...about, ...delta };
  }

  async function answerOf(
    request: LspCheckRequest,
    deadline: number,
  ): Promise<ClientAnswer | { status: 'starting' }> {
    const { key, admitted } = request;
    const underWay = starting.get(key);
    if (underWay) {
      underWay.admitted = admitted;
      return { status: 'starting' };
    }
    if (failed.delete(key)) return { status: 'failed' };
    const server = running.get(key);
    if (!server) {
      begin(request);
      return { status: 'starting' };
    }
    server.admitted = admitted;
    if (server.client.state() === 'ready') return server.client.check(request, deadline);
    if (server.client.state() === 'starting') return { status: 'starting' };
    void stop(key, server);
    return { status: 'failed' };
  }

  /** Starts a server on the next turn of the event loop, so that the answer of the write goes first. */
  function begin(request: LspCheckRequest): void {
    const { key, root, admitted } = request;
    const underWay: StartUnderWay = { root, admitted, calledOff: false, done: nextTurn().then(run) };
    starting.set(key, underWay);

    async function run(): Promise<void> {
      const isAdmitted = await underWay.admitted().catch(() => false);
      try {
        if (isAdmitted && !underWay.calledOff) launch(request, underWay.admitted);
      } catch {
        failed.add(key);
      }
      starting.delete(key);
    }
  }

  function launch(request: LspCheckRequest, admitted: Admitted): void {
    const { key, root } = request;
    const child = start(request);
    if (!child) throw new Error('the language server could not be started');
    const onEnd = () => {
      if (running.get(key) === server) running.delete(key);
    };
    const client = createLspClient({ child, root, stopChild, onEnd });
    const server: RunningServer = { root, admitted, client };
    running.set(key, server);
  }

  /** Each server on its own: whether it may still run can take long to tell. */
  async function review(key: string, server: RunningServer): Promise<void> {
    const isIdle = performance.now() - server.client.lastUsed() > idleMs();
    if (isIdle || !(await server.admitted().catch(() => false))) await stop(key, server);
  }

  /** It makes room at once: a check that comes while the process ends starts another. */
  function stop(key: string, server: RunningServer): Promise<void> {
    if (running.get(key) === server) running.delete(key);
    return server.client.stop();
  }

  async function stopWhere(isMeant: (key: string, root: string) => boolean): Promise<void> {
    const starts = [...starting].filter(([key, { root }]) => isMeant(key, root)).map(([, start]) => start);
    for (const start of starts) start.calledOff = true;
    const servers = [...running].filter(([key, { root }]) => isMeant(key, root));
    const stops = servers.map(([key, server]) => stop(key, server));
    await Promise.all([...stops, ...starts.map(({ done }) => done)]);
  }

  return {
    check,
    async ready(key) {
      await starting.get(key)?.done;
      await running.get(key)?.client.ready;
    },
    stopRoot: (root, keep) => stopWhere((key, of) => of === root && !keep.has(key)),
    stopAll: () => stopWhere(() => true),
  };
}
