/*
 * Takes each message of an executor and does what it asks or records what it reports. Reports
 * about commands, holds, sandbox turns and finished runs are taken at any time, and the other
 * kinds only while the executor is running. Questions that can be answered at once get a post
 * under their own id. Worktree and desktop requests take longer, so each keeps an abort controller
 * in the connection's `asks`, where a cancel message finds it.
 */
import { type ConversationAttention, dovraAttentionFrom } from '../../bridge/notifications/contract.ts';
import {
  DESKTOP_CONTROL_OFF,
  type DesktopAnswer,
  type DesktopControlState,
  type DesktopRefusal,
  type DesktopRequest,
} from '../../executor/contract/desktop.ts';
import type { CommandsAnswer, FromExecutor } from '../../executor/contract/messages.ts';
import { isPositiveSafeInteger } from '../../foundation/text/value-guards.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { managedNetworkOf } from '../../policy/policy-views.ts';
import type { Connection } from './connection.ts';
import { answerRun } from './executor-runs.ts';
import type { GrantAnswers } from './grant-answers.ts';
import { type Holds, writeHoldFrom } from './holds.ts';
import type { createSandboxTurns } from './sandbox-turns.ts';
import type { createWorktreeRequests } from './worktree-requests.ts';

/** The person's apps, as the assistant may use them. */
export interface DesktopGate {
  /**
   * May reject, in which case the executor is told `DESKTOP_FAILED`. The signal aborts when the
   * executor calls the request off.
   */
  call(
    request: DesktopRequest,
    signal: AbortSignal,
    principal: string,
  ): Promise<DesktopAnswer | DesktopRefusal>;
  state(): DesktopControlState;
}

/** What an executor found out, which changes the state that the person sees. */
export type ExecutorReport = Extract<FromExecutor, { kind: 'status' | 'sandbox' | 'capabilities' }>;

export interface ExecutorRequestsDeps {
  /** False once the executor is on its way out. */
  isRunning(connection: Connection): boolean;
  grants: GrantAnswers;
  holds: Holds<Connection>;
  turns: ReturnType<typeof createSandboxTurns<Connection>>;
  answerCommands(connection: Connection, hold: unknown): CommandsAnswer;
  /**
   * Has to turn its failures into answers itself, since `answerWorktree` awaits it without a
   * catch.
   */
  askWorktree: ReturnType<typeof createWorktreeRequests>;
  /** Without it desktop control is off. */
  desktop: DesktopGate | undefined;
  /**
   * A function, so that each question sees the policy as it is then.
   */
  policy(): DevicePolicy;
  onReport(connection: Connection, report: ExecutorReport): void;
  onAttention: ((principal: string, request: ConversationAttention) => void) | undefined;
}

/** Answers what an executor asks, each time from the main process's own records as they stand then. */
export function createExecutorRequests(deps: ExecutorRequestsDeps) {
  const { isRunning, grants, holds, turns, desktop, policy } = deps;

  function handle(connection: Connection, message: FromExecutor): void {
    // The order matters: asking `isRunning` first would lose the last reports of a stopping
    // executor. False from `handleAnyTime` means only that the message is of another kind.
    if (!handleAnyTime(connection, message) && isRunning(connection)) handleWhileRunning(connection, message);
  }

  /** What also counts from an executor that is on its way out; it no longer gets an answer. */
  function handleAnyTime(connection: Connection, message: FromExecutor): boolean {
    switch (message.kind) {
      case 'command':
        // These ids later decide which process trees are stopped, so a value that is no positive
        // integer is dropped. The end of a command has to count late too, or it would still be
        // listed as one to stop.
        if (isPositiveSafeInteger(message.pid)) connection.commands.report(message.pid, message.running);
        return true;
      case 'command-done':
        // The connection goes along with the id, so an executor releases only holds of its own.
        holds.release(connection, message.id);
        return true;
      case 'sandbox-turn-release':
        turns.release(connection, message.id);
        return true;
      case 'local-result':
        answerRun(connection, message.id, message.envelope);
        return true;
      case 'app-git-result':
        answerRun(connection, message.id, message.answer);
        return true;
      default:
        return false;
    }
  }

  function handleWhileRunning(connection: Connection, message: FromExecutor): void {
    const { principal, executor, asks } = connection;
    switch (message.kind) {
      case 'sign': {
        const { id, nonce } = message;
        // A nonce is 16 to 64 letters, digits, underscores or hyphens. Anything else is answered
        // with null, so the executor is not left waiting.
        const signature = isNonce(nonce) ? connection.key.signConnect(nonce) : null;
        return executor.post({ kind: 'signature', id, signature });
      }
      case 'grant': {
        const grant = grants.grantOf(principal, message.sessionId, message.folder);
        return executor.post({ kind: 'grant', id: message.id, grant });
      }
      case 'settlement': {
        const settlement = grants.settle(principal, message.sessionId, message.used);
        return executor.post({ kind: 'settlement', id: message.id, settlement });
      }
      case 'commands': {
        const commands = deps.answerCommands(connection, message.hold);
        return executor.post({ kind: 'commands', id: message.id, commands });
      }
      case 'write-hold': {
        const hold = writeHoldFrom(message.hold);
        // Nothing is awaited between the check and the taking, so no other message can claim the
        // folder in between. A malformed hold gets the same false as a folder in use.
        const held = hold !== null && holds.isFree(hold);
        if (held) holds.take(connection, hold);
        return executor.post({ kind: 'write-hold', id: message.id, held });
      }
      case 'managed-network':
        return executor.post({
          kind: 'managed-network',
          id: message.id,
          network: managedNetworkOf(policy()),
        });
      case 'worktree':
        // Not awaited, so a cancel for this very request can be handled while it is under way.
        return void answerWorktree(connection, message);
      case 'desktop':
        return void answerDesktop(connection, message);
      case 'desktop-state': {
        const state: DesktopControlState = desktop?.state() ?? { state: 'off' };
        return executor.post({ kind: 'desktop-state', id: message.id, state });
      }
      case 'worktree-cancel':
      case 'desktop-cancel':
        // A cancel that comes after the answer finds no entry and does nothing. Both kinds share
        // one map, so their ids must not overlap while requests are open.
        return asks.get(message.id)?.abort();
      case 'sandbox-turn':
        return turns.request(connection, message.id);
      case 'sandbox-turn-background':
        return turns.background(connection, message.id, message.on);
      case 'status':
      case 'sandbox':
      case 'capabilities':
        return deps.onReport(connection, message);
      case 'attention': {
        // A request that does not parse is dropped, and the executor hears nothing either way.
        const request = dovraAttentionFrom(message.request);
        if (request) deps.onAttention?.(principal, request);
      }
    }
  }

  async function answerWorktree(
    connection: Connection,
    { id, sessionId, request }: Extract<FromExecutor, { kind: 'worktree' }>,
  ): Promise<void> {
    const answer = await whileAsked(connection, id, signal =>
      deps.askWorktree(connection.principal, sessionId, request, signal),
    );
    // The executor may have begun to stop during the wait, so this is asked again before posting.
    // A request that was called off is still answered.
    if (isRunning(connection)) connection.executor.post({ kind: 'worktree', id, answer });
  }

  async function answerDesktop(
    connection: Connection,
    { id, request }: Extract<FromExecutor, { kind: 'desktop' }>,
  ): Promise<void> {
    // The async wrapper turns even a direct throw of `call` into a rejection that the catch sees.
    // The fallback applies when there is no desktop gate.
    const answer = await whileAsked(
      connection,
      id,
      async signal => desktop?.call(request, signal, connection.principal) ?? DESKTOP_CONTROL_OFF,
    ).catch(() => DESKTOP_FAILED);
    if (isRunning(connection)) connection.executor.post({ kind: 'desktop', id, answer });
  }

  return handle;
}

const DESKTOP_FAILED: DesktopRefusal = {
  ok: false,
  refusal: 'Desktop control could not do that.',
  code: 'failed',
};

/** The key signs nothing but what the service sends for a connection. */
const isNonce = (nonce: unknown): nonce is string =>
  typeof nonce === 'string' && /^[A-Za-z0-9_-]{16,64}$/.test(nonce);

async function whileAsked<T>(
  { asks }: Connection,
  id: number,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const ask = new AbortController();
  // Entered before the work starts, so that a cancel can find it from the first moment.
  asks.set(id, ask);
  try {
    return await work(ask.signal);
  } finally {
    // Runs after failures too, so finished requests do not pile up in the map.
    asks.delete(id);
  }
}
