/*
 * Runs a device executor for each connected person and wires it to the parts that answer its
 * messages, track holds and hand out sandbox turns. Callers name a window by its owner number;
 * most methods turn that into a principal first, because connections and states belong to the
 * person and not to the window. The parts need each other in a circle, so several closures name a
 * const declared further down and must not be called while the host is still being built. A quit
 * runs through stopAll, and then either resumeAfterQuit brings the people back or dispose ends
 * everything.
 */
import type { DeviceState } from '../../bridge/device/contract.ts';
import type { ConversationAttention } from '../../bridge/notifications/contract.ts';
import type { StartMessage } from '../../executor/contract/messages.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { sessionKey } from '../../foundation/text/session-key.ts';
import type { HelperProcess } from '../../platform/contract.ts';
import { type CommandsMode, commandsMode } from '../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import { managedSettingsBody, managedSettingsReport } from '../../policy/managed-settings-report.ts';
import { policyOrHeld } from '../../policy/policy-views.ts';
import type { FilesHost } from '../folders/files-host-contract.ts';
import { type BypassAsk, createBypass } from './bypass.ts';
import { createCommandAnswers } from './command-answers.ts';
import { type CommandStopsDeps, createCommandStops } from './command-stops.ts';
import { type ConnectDeps, createConnect } from './connect.ts';
import type { Connection } from './connection.ts';
import { createDeviceStates } from './device-states.ts';
import { createExecutorRequests, type DesktopGate } from './executor-requests.ts';
import { createExecutorRuns } from './executor-runs.ts';
import { createExecutors } from './executors.ts';
import { createGrantAnswers, type GrantAnswersDeps } from './grant-answers.ts';
import { createHolds, type Hold } from './holds.ts';
import { createSandboxTurns, type SandboxTurnsDeps } from './sandbox-turns.ts';
import { createSettingsNews, stopBypassed } from './settings-news.ts';
import { createWorktreeRequests, type WorktreeMoves } from './worktree-requests.ts';

export interface DeviceHostDeps
  extends Pick<ConnectDeps, 'apiBase' | 'keys' | 'register' | 'loginPath'>,
    Pick<GrantAnswersDeps, 'trust' | 'copyOrigin'> {
  /** Starts the program of a device executor. May throw. */
  fork(): HelperProcess;
  /** Read at each start of an executor. */
  places(): Pick<StartMessage, 'sessionsDir' | 'userData' | 'helpers'>;
  /**
   * principalOf can answer null for a window without a person, so the methods below have to allow
   * for that.
   */
  files: Pick<FilesHost, 'principalOf' | 'sessionGrants' | 'everGrantedRoots' | 'writingIn'>;
  /** The windows whose pages have asked for something. */
  owners: ReadonlySet<number>;
  policy(): DevicePolicy;
  /** The person's switch for commands on this computer. */
  commands(): CommandsMode;
  bypass: BypassRecord;
  /**
   * The log is left out because the host adds its own when it builds the command stops.
   */
  processes: Omit<CommandStopsDeps, 'log'>;
  /** Removes what was kept for conversations other than these. */
  pruneSessionDirs(liveSessions: ReadonlySet<string>): Promise<void>;
  onChange(owner: number, state: DeviceState): void;
  log(line: string): void;

  /** Windows: who may use the computer's command sandbox. */
  machine?: SandboxTurnsDeps<Connection>['machine'];
  /** What is left out here is answered as not offered. */
  worktrees?: WorktreeMoves;
  desktop?: DesktopGate;
  onAttention?(principal: string, request: ConversationAttention): void;
}

/** Runs one device executor for each signed-in person, and answers what it asks. */
export function createDeviceHost(deps: DeviceHostDeps) {
  const { files, owners, log } = deps;
  const policy = () => policyOrHeld(deps.policy);
  const commands = () => commandsMode(deps.commands);
  // Computed anew on each call from the live owners set, so a window that closed or changed its
  // person counts at once. If owners 3 and 5 both belong to one person, the answer is [3, 5].
  const windowsOf = (principal: string) =>
    [...owners].filter(owner => files.principalOf(owner) === principal);
  const hasWindow = (principal: string) => windowsOf(principal).length > 0;

  const states = createDeviceStates({
    // An arrow rather than executors.of itself: executors is declared below, and reading it now
    // would throw.
    connectionOf: principal => executors.of(principal),
    windowsOf,
    commands,
    onChange: deps.onChange,
  });
  // pruneEnded is a function declaration and so already exists here, although it stands further
  // down.
  const holds = createHolds<Connection>({ writingIn: files.writingIn, onReleased: pruneEnded });
  const turns = createSandboxTurns<Connection>({
    machine: deps.machine,
    answer: ({ executor }, grant) => executor.post({ kind: 'sandbox-turn', ...grant }),
    onFree: ({ executor }) => executor.post({ kind: 'reprobe' }),
    log,
  });
  // The spread comes first so that the wrapped policy replaces the raw deps.policy; the other way
  // round would undo policyOrHeld.
  const grants = createGrantAnswers({ ...deps, windowsOf, policy });
  const bypass = createBypass({
    record: deps.bypass,
    policy,
    // The person may have no executor at this moment, and then there is no connection whose
    // commands could be stopped.
    onLeft(principal) {
      const connection = executors.of(principal);
      if (connection) stopBypassed(connection, holds);
    },
  });
  const executors = createExecutors({
    fork: deps.fork,
    commandStops: createCommandStops({ ...deps.processes, log }),
    onMessage: createExecutorRequests({
      isRunning: connection => executors.isRunning(connection),
      grants,
      holds,
      turns,
      answerCommands: createCommandAnswers({ commands, policy, bypass, holds }),
      askWorktree: createWorktreeRequests({ moves: deps.worktrees, primaryOf: workingFolder }),
      desktop: deps.desktop,
      policy,
      onReport: states.report,
      onAttention: deps.onAttention,
    }),
    // The state is set under the principal, so it can still be shown when the connection itself is
    // gone.
    onLost: ({ principal }) =>
      states.set(principal, { status: 'off', reason: 'The connection to Dovra stopped. Connect again.' }),
    // Gives back the write holds and the sandbox turn of a process that is gone; without the drop,
    // others could wait for a turn that nobody returns. Command holds stay until
    // onCommandsStopped.
    onGone(connection) {
      holds.releaseAll(connection, 'write');
      turns.drop(connection);
    },
    onCommandsStopped: connection => holds.releaseAll(connection, 'command'),
    log,
  });
  // Here executors.of can be passed directly, since executors exists by now.
  const runs = createExecutorRuns(executors.of);
  const news = createSettingsNews({ commands, policy, connections: executors.all, holds });
  const { connect, resetKey } = createConnect({
    ...deps,
    hasWindow,
    executors,
    states,
    // True tells connect to hold back. Without a quit, disconnected is null, so nothing is noted
    // and the answer is false; during one, the person is noted for resumeAfterQuit.
    putOff(person) {
      disconnected?.push(person);
      return disconnected !== null;
    },
    start(person, loginPath) {
      // The policy is read once for both uses, so the report in the start message and the body
      // handed to executors.start cannot differ.
      const managedSettings = managedSettingsReport(policy());
      const { deviceId } = person.key;
      const message: StartMessage = {
        kind: 'start',
        apiBase: deps.apiBase,
        ...person.identity,
        deviceId,
        managedSettings,
        ...(loginPath && { loginPath }),
        ...deps.places(),
      };
      return executors.start(person, message, managedSettingsBody(managedSettings));
    },
  });
  /** Whom a quit disconnected or kept from connecting; null without one. */
  let disconnected: Pick<Connection, 'principal' | 'identity'>[] | null = null;

  // ── Conversations ───────────────────────────────────────────────────────────────────────────────────

  /** The conversation's folder with this mount name, or its first one; null when it is for the page's tools alone. */
  function workingFolder(principal: string | null, sessionId: string, name?: string) {
    // A refused grant ends as null just like a missing folder, so callers cannot tell the two
    // apart.
    const grant = principal === null ? null : grants.grantOf(principal, sessionId, name);
    // The null test must come first, because "in" throws on null.
    return grant === null || 'error' in grant || grant.filesOnly ? null : grant;
  }

  // The keys of conversations whose data must stay: those with at least one folder in some window,
  // and those with a hold. With folders for a, an empty list for b and a hold in c, the set has
  // the keys of a and c.
  function liveSessions(): Set<string> {
    const shared = [...owners].flatMap(owner => [...files.sessionGrants(owner)]);
    // Grants carry the raw conversation id, while the set and the directories go by session key;
    // hence the mapping.
    const withFolder = shared
      .filter(([, { length }]) => length > 0)
      .map(([sessionId]) => sessionKey(sessionId));
    return new Set([...withFolder, ...holds.sessions()]);
  }

  // Prunes only if a released hold was the last thing keeping its conversation live. Where the
  // conversation still has a folder, or the hold names none, the directories are left alone.
  function pruneEnded(released: readonly Hold[]): void {
    const live = liveSessions();
    if (released.some(({ session }) => session !== undefined && !live.has(session))) prune(live);
  }

  // Not awaited: callers go on while the removal runs, and a failed one is just logged. A later
  // prune gets another chance.
  function prune(live: ReadonlySet<string>): void {
    deps.pruneSessionDirs(live).catch(error => log(`skills areas were not cleaned: ${failureClass(error)}`));
  }

  return {
    // ── This computer as a device of a window's person ────────────────────────────────────────────────
    async connect(owner: number, identity: unknown): Promise<DeviceState> {
      // The principal is fixed before the wait, so the answer stays with the person who asked. The
      // second argument is evaluated after the await, which is why a connection made by this same
      // call is found.
      const principal = files.principalOf(owner);
      return states.whole(await connect(principal, identity), executors.of(principal));
    },
    resetKey(owner: number): DeviceState {
      // This is the resetKey from createConnect, not a recursion: a shorthand method does not bind
      // its own name.
      resetKey(files.principalOf(owner));
      return states.of(files.principalOf(owner));
    },
    getState: (owner: number) => states.of(files.principalOf(owner)),
    ownersOf: windowsOf,

    // ── Bypass ────────────────────────────────────────────────────────────────────────────────────────
    bypassAsked: (owner: number) => bypass.asked(files.principalOf(owner)),
    // Takes the ask that bypassAsked gave before the wait for the policy, so turnOn can tell what
    // has changed since.
    requestBypass: (owner: number, asked: BypassAsk) => bypass.turnOn(files.principalOf(owner), asked),
    turnOffBypass(owner: number): void {
      const principal = files.principalOf(owner);
      if (principal !== null) bypass.leave(principal);
    },
    /** A window has another person now: whoever was there left Bypass. */
    principalChanged(before: string | null, after: string | null): void {
      // From null to ada nothing ends; from ada to ben, ada leaves Bypass, even if another window
      // of hers is still open.
      if (before !== null && before !== after) bypass.leave(before);
    },

    // ── Folders and commands, for the other hosts ─────────────────────────────────────────────────────
    folderRoot: (owner: number, sessionId: string, name?: string) =>
      workingFolder(files.principalOf(owner), sessionId, name)?.root ?? null,
    folderNames: (owner: number, sessionId: string) =>
      workingFolder(files.principalOf(owner), sessionId)?.folders ?? [],
    commandRunningIn: holds.anyIn,
    runLocal: (owner: number, sessionId: string, args: Record<string, unknown>, signal: AbortSignal) =>
      runs.runLocal(files.principalOf(owner), sessionId, args, signal),
    appGit: runs.appGit,
    /** Keeps commands out of the sandbox while it is set up; null when one is in it. */
    holdTurns: turns.holdAll,

    // ── What changes around the executors ─────────────────────────────────────────────────────────────
    /** Windows closed, changed their person or their folders. */
    refresh(): void {
      states.forgetAll(principal => !hasWindow(principal));
      // A person with two windows keeps the executor until the second one is gone.
      for (const { principal } of executors.all()) if (!hasWindow(principal)) executors.stop(principal);
      // Holds count as live, so a conversation whose window closed during a command keeps its
      // directory; pruneEnded looks again once the hold is released.
      prune(liveSessions());
    },
    settingsChanged(options?: { reprobe?: boolean }): void {
      news.changed(options);
      for (const { principal } of executors.all()) states.publish(principal);
      states.publishAll();
    },
    /** These folders lead the search path of programs from now on. */
    pathChanged(folders: string[]): void {
      // Reaches the executors that exist now; one started later is not told by this call.
      for (const { executor } of executors.all()) executor.post({ kind: 'reprobe', pathFirst: folders });
    },

    // ── The end of the app ────────────────────────────────────────────────────────────────────────────
    async stopAll(): Promise<void> {
      // Must come before the first stop: from here on putOff answers true, so a connect that
      // arrives during the quit is noted and not started.
      disconnected = [];
      for (const { principal, identity, state } of executors.all()) {
        executors.stop(principal);
        // state was taken before the stop. Setting it again keeps the refusal visible, and the
        // person is left out of the list, so a resume does not try them again.
        if (state.status === 'refused') states.set(principal, state);
        else disconnected.push({ principal, identity });
      }
      await executors.allStopped();
    },
    // Connects again whoever the quit cut off or put off, except people whose windows have closed
    // since. Without a quit before it, it does nothing.
    async resumeAfterQuit(): Promise<void> {
      const people = disconnected ?? [];
      // Cleared before connecting, or putOff would hold these very connects back again.
      disconnected = null;
      await Promise.all(
        people.map(({ principal, identity }) => hasWindow(principal) && connect(principal, identity)),
      );
    },
    dispose(): void {
      executors.killAll();
      // An empty set means that no conversation is live, so this asks for the directories of all
      // of them to go.
      prune(new Set());
    },
  };
}

export type DeviceHost = ReturnType<typeof createDeviceHost>;
