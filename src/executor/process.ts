import { putFirstOnPath } from '../foundation/paths/search-path.ts';
import { failureClass } from '../foundation/text/failures.ts';
import type { ManagedSettingsReport } from '../policy/managed-settings-report.ts';
import { NO_COMMAND_SANDBOX } from './capabilities.ts';
import { createRunningCommands } from './commands/running-commands.ts';
import type { DeviceEnvelope } from './contract/envelope.ts';
import type { FromExecutor, StartMessage, ToExecutor } from './contract/messages.ts';
import { createMainQuestions } from './main-questions.ts';
import { createDeviceOps, type DeviceOps } from './operations.ts';
import { checkpointOwnerKey } from './own-areas.ts';
import { createThreadedDeviceRelay } from './relay/threaded-relay.ts';
import { createSearchRunner } from './search/search-runner.ts';

export interface DeviceExecutorDeps {
  post(message: FromExecutor): void;
  exit(): void;
  log(line: string): void;
  /** The texts of the worker scripts. */
  workers: { relay: string; search: string };
  home: string;
  platform: NodeJS.Platform;
  /** This process's own environment, which the programs it starts inherit. */
  env: NodeJS.ProcessEnv;
}

const CHECKPOINT_PRUNE_EVERY_MS = 6 * 60 * 60 * 1000;

/**
 * Carries out the assistant's calls for one person. It has no settings of its own: the first start message makes it
 * work, and everything that may change is asked of the main process.
 */
export function createDeviceExecutor({ post, exit, log, workers, home, platform, env }: DeviceExecutorDeps) {
  const questions = createMainQuestions(post);
  const localRuns = new Map<number, AbortController>();
  const running = createRunningCommands({
    platform,
    onCommand: (pid, isRunning) => post({ kind: 'command', pid, running: isRunning }),
  });
  let report: ManagedSettingsReport | null = null;
  let started: { ops: DeviceOps; sendReport(): void } | null = null;

  function handle(message: ToExecutor): void {
    if (questions.take(message)) return;
    switch (message.kind) {
      case 'start':
        started ??= start(message);
        break;
      case 'managed-settings':
        report = message.report;
        started?.sendReport();
        break;
      case 'local-run':
        void runLocal(message.id, message.sessionId, message.args);
        break;
      case 'local-stop':
        localRuns.get(message.id)?.abort();
        break;
      case 'stop-commands':
        stopCommands();
        break;
      case 'app-git':
        post({ kind: 'app-git-result', id: message.id, answer: { ok: false, error: 'not ready' } });
        break;
      case 'reprobe':
        if (message.pathFirst?.length) putFirstOnPath(env, message.pathFirst);
        if (started) reportSandbox();
        break;
      case 'exit':
        exit();
    }
  }

  function start(message: StartMessage) {
    const { apiBase, customerId, userId, deviceId, userData, sessionsDir, loginPath } = message;
    report = message.managedSettings ?? null;
    const ops = createDeviceOps({
      ...questions,
      managedReport: () => report,
      onStaleReport: () => relay.reportSettings(),
      search: createSearchRunner(workers.search),
      running,
      env,
      loginPath,
      userData,
      sessionsDir,
      checkpointOwner: checkpointOwnerKey(customerId, userId),
      home,
      platform,
    });
    const prune = () =>
      void ops.pruneCheckpoints(Date.now()).catch(failure => {
        log(`checkpoints were not pruned: ${failureClass(failure)}`);
      });
    prune();
    setInterval(prune, CHECKPOINT_PRUNE_EVERY_MS).unref();
    reportSandbox();

    const relay = createThreadedDeviceRelay(workers.relay, {
      apiBase,
      customerId,
      userId,
      deviceId,
      signConnect: questions.signConnect,
      run: ops.run,
      recheck: ops.recheck,
      settled: ops.settled,
      signedOut: ops.stopBackground,
      managedSettings: () => report,
      onAttention: request => post({ kind: 'attention', request }),
      onStatus: (status, refusal) => post({ kind: 'status', status, ...(refusal && { refusal }) }),
      log,
    });
    relay.ensure();
    return { ops, sendReport: () => relay.reportSettings() };
  }

  function reportSandbox(): void {
    post({ kind: 'sandbox', ...NO_COMMAND_SANDBOX });
  }

  /** The person's own command, typed in the workspace page. Every run is answered exactly once. */
  async function runLocal(id: number, sessionId: string, args: Record<string, unknown>): Promise<void> {
    const stop = new AbortController();
    localRuns.set(id, stop);
    const envelope = started
      ? await localResult(started.ops, sessionId, args, stop.signal).catch(() => COULD_NOT_RUN)
      : NOT_READY;
    localRuns.delete(id);
    post({ kind: 'local-result', id, envelope });
  }

  /** Over when it returns; true when nothing is left of what this process ran. */
  function stopCommands(): boolean {
    return started?.ops.killAll() ?? true;
  }

  return { handle, stopCommands };
}

const NOT_READY: DeviceEnvelope = { ok: false, error: 'Not ready yet; nothing ran.' };
const COULD_NOT_RUN: DeviceEnvelope = { ok: false, error: 'The command could not run on this computer.' };

async function localResult(
  ops: DeviceOps,
  sessionId: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
): Promise<DeviceEnvelope> {
  const envelope = await ops.run('os_exec', sessionId, args, signal, 'local');
  const refusal = await ops.recheck(envelope);
  ops.settled(envelope);
  return refusal ?? envelope;
}
