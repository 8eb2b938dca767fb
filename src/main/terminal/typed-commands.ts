/*
 * Runs single typed commands and keeps a record of each until it is answered. A request first
 * passes the policy, grant and limit checks, then goes to the executor, inside the sandbox unless
 * the person has already approved otherwise. The answer to that first attempt decides what
 * follows: a result, a question to the person, or a second attempt outside on Bypass. The map of
 * runs is shared by starting, stopping and waiting, so an entry has to be there before the
 * executor is called and must go when the answer settles.
 */
import {
  MAX_RUNS_PER_WINDOW,
  type TerminalApproval,
  type TerminalRefusal,
  type TerminalRunRequest,
  type TerminalRunResult,
  terminalRefusal,
} from '../../bridge/terminal/contract.ts';
import { RUN_BUSY, RUN_FAILED, RUN_LIMIT } from '../../bridge/terminal/refusals.ts';
import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import type { TerminalPlace, TerminalPolicy } from './terminal-policy.ts';
import { bangCommandArgs, outsideOnlyAsk, sandboxStopOf, shellRunOf } from './typed-command-answers.ts';

/** Runs one command in the executor of the window's person, as the assistant's own commands run. */
export type RunOnDevice = (
  owner: number,
  sessionId: string,
  args: Record<string, unknown>,
  signal: AbortSignal,
) => Promise<DeviceEnvelope>;

interface Run extends TerminalPlace {
  stop: AbortController;
  /** It went outside the sandbox on the person's Bypass. */
  byBypass: boolean;
  /**
   * Never rejects, so waiting for several runs is not cut short by one that failed.
   */
  finished: Promise<unknown>;
}

/** The single commands that a person types for a conversation, each answered once it has ended. */
export function createTypedCommands(policy: TerminalPolicy, runOnDevice: RunOnDevice) {
  // Keyed by run id across all windows: an id in use by one window is busy for the others too.
  const runs = new Map<string, Run>();

  // The run limit counts only the runs of the same owner. Approval to go outside is checked last,
  // and only for a request that claims it.
  function refusalOf(place: TerminalPlace, { runId, approval }: TerminalRunRequest): TerminalRefusal | null {
    const forbidden = policy.typedCommandRefusal();
    if (forbidden) return forbidden;
    const grant = policy.usableGrant(place);
    if (grant.ok === false) return grant;
    if (runs.has(runId)) return RUN_BUSY;
    const running = [...runs.values()].filter(({ owner }) => owner === place.owner);
    if (running.length >= MAX_RUNS_PER_WINDOW) return RUN_LIMIT;
    return approval === 'approved' ? policy.outsideRefusal() : null;
  }

  async function run(owner: number, request: TerminalRunRequest): Promise<TerminalRunResult> {
    const { sessionId, grantId, runId, command, approval } = request;
    const place = { owner, sessionId, grantId };
    // Nothing is awaited between this check and `runs.set`, so two requests cannot both take the
    // same id or the last free place.
    const refusal = refusalOf(place, request);
    if (refusal) return refusal;
    const current: Run = {
      ...place,
      stop: new AbortController(),
      byBypass: false,
      finished: Promise.resolve(),
    };
    runs.set(runId, current);
    const answered = answer(current, command, approval).finally(() => runs.delete(runId));
    // The caller still gets a rejection through `answered`; only this copy swallows it.
    current.finished = answered.catch(() => {});
    return answered;
  }

  async function answer(
    run: Run,
    command: string,
    approval: TerminalApproval | null,
  ): Promise<TerminalRunResult> {
    const outside = async () => shellRunOf(await execute(run, command, true), command, true);
    if (approval === 'approved') return outside();

    const inside = await execute(run, command, false);
    // Minutes may have passed: what was allowed at the start may no longer be.
    const { aborted } = run.stop.signal;
    // The policy is asked anew after the wait, and so is Bypass below, because the checks in
    // `refusalOf` date from before the first attempt.
    const outsideAllowed = policy.outsideRefusal() === null;
    const goesOn =
      approval === 'bypass' && !aborted && !policy.typedCommandRefusal() && policy.bypassOn(run.owner);

    const question = outsideOnlyAsk(inside);
    if (question !== null && outsideAllowed && !aborted) {
      // The command has not run yet, so the person is asked for approval instead of getting a
      // result.
      if (!goesOn) return terminalRefusal('APPROVAL', question);
      run.byBypass = true;
      return outside();
    }
    const result = shellRunOf(inside, command, false);
    const sandboxStopped = sandboxStopOf(inside);
    if (!result.ok || sandboxStopped === null || result.stopped) return result;
    // With the outside closed by policy there is no use in asking, so the page only learns that
    // the sandbox was in the way.
    if (!outsideAllowed) return { ...result, sandboxBlocked: true };
    if (!goesOn) return { ...result, sandboxStopped };
    // Set before the second attempt starts, so that a `stopWhere` condition can already pick this
    // run out. The command then starts over, and its new answer replaces the first.
    run.byBypass = true;
    return outside();
  }

  async function execute(run: Run, command: string, outside: boolean): Promise<DeviceEnvelope> {
    const { signal } = run.stop;
    try {
      const answer = await runOnDevice(run.owner, run.sessionId, bangCommandArgs(command, outside), signal);
      const hasEnded = typeof answer.exit_code === 'number';
      // A command that ended just before the stop keeps its real result; without an exit code, an
      // aborted run counts as cancelled.
      return signal.aborted && !hasEnded ? { ok: false, cancelled: true } : answer;
    } catch {
      return { ok: false, error: RUN_FAILED.error };
    }
  }

  function stopWhere(isMeant: (run: Run) => boolean): void {
    // Aborting only signals. The entry leaves the map once the answer has settled.
    for (const run of runs.values()) if (isMeant(run)) run.stop.abort();
  }

  return {
    run,
    stop(owner: number, runId: string): void {
      const run = runs.get(runId);
      // A window can stop only its own runs; an unknown id, or one of another window, is ignored.
      if (run?.owner === owner) run.stop.abort();
    },
    stopWhere,
    /** Settles once the commands that run now have been answered. */
    finished: () => Promise.all([...runs.values()].map(({ finished }) => finished)),
  };
}
