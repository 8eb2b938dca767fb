/*
 * Builds a device host for tests out of in-memory neighbours: a recorded platform that forks fake
 * helpers, and records kept in maps, sets and arrays. The dependencies look into those records at
 * the moment the host calls them, so a test steers the host by changing `facts` or `people` and
 * reads what it did from arrays such as `stopped` and `log`. A test usually starts with `open`,
 * which signs a person in and connects a window, and hands the executor it gets back to `ask`.
 */
import type { DeviceState } from '../../../bridge/device/contract.ts';
import type { FromExecutor, ToExecutor } from '../../../executor/contract/messages.ts';
import type { ProcessStarts } from '../../../foundation/processes/process-state.ts';
import { createRecordedPlatform } from '../../../platform/testing/recorded-platform.ts';
import type { CommandsMode } from '../../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../../policy/device-policy.ts';
import { heldBypassRecord } from '../../../policy/held-bypass-record.ts';
import type { SessionGrantRef } from '../../folders/files-host-contract.ts';
import { DeviceKeyUnavailable } from '../../identity/device-key.ts';
import type { RegistrationRefusal } from '../../identity/device-registration.ts';
import { createDeviceHost, type DeviceHostDeps } from '../host.ts';

/**
 * The outer numbers are the userId and customerId in `adaId`, and Ben's pair matches in the same
 * way. Keep each pair in step, because `open` chooses the id object by comparing the principal
 * with `ADA`.
 */
export const ADA = '7:1:5';
export const BEN = '8:2:5';
export const adaId = { userId: 7, customerId: 5 };
export const benId = { userId: 8, customerId: 5 };

export type DeviceApp = ReturnType<typeof createDeviceApp>;
type RecordedExecutor = ReturnType<typeof createRecordedPlatform>['helpers'][number];

/** The device host among recorded neighbours; a test is each executor, and says what the other records hold. */
export function createDeviceApp(more: Partial<DeviceHostDeps> = {}) {
  const recorded = createRecordedPlatform();
  // Change these fields in place: the closures below hold this very object, so a copy would have
  // no effect on the host.
  const facts = {
    policy: {} as DevicePolicy,
    commands: 'on' as CommandsMode,
    refusal: null as RegistrationRefusal | null,
    keyError: null as Error | null,
    writingIn: (_root: string): boolean => false,
    trusted: {} as Record<string, { trustedHooks?: string; trustedMcp?: string }>,
    starts: new Map() as ProcessStarts,
    /** False leaves the tree under watch until `confirmGone`. */
    stopsAtOnce: true,
  };
  const people = new Map<number, string | null>();
  // Window owner, then session id, then the grants of that session.
  const grants = new Map<number, Map<string, SessionGrantRef[]>>();
  const bypassed = new Set<string>();
  const shown: [number, DeviceState][] = [];
  const registered: string[] = [];
  const stopped: number[] = [];
  const pruned: string[][] = [];
  const log: string[] = [];
  const commandsRunning: boolean[] = [];
  // Does nothing until the host calls `gone`. After that it ends the latest wait only; an earlier
  // one that is still open can no longer be ended from here.
  let confirmGone = () => {};
  let register = async (): Promise<RegistrationRefusal | null> => facts.refusal;
  // A root without an entry, or an entry without this kind, gives null.
  const digest = (kind: 'trustedHooks' | 'trustedMcp') => (_principal: string, root: string) =>
    facts.trusted[root]?.[kind] ?? null;

  // `more` is spread last and shallowly, so passing `files`, for example, replaces that whole
  // group and not a single method of it.
  const host = createDeviceHost({
    fork: () =>
      recorded.platform.helpers.fork({
        script: 'device-executor.mjs',
        serviceName: 'Dovra device',
        env: {},
        stdout: 'ignore',
        stderr: 'pipe',
      }),
    apiBase: 'https://api.corvanta.example',
    places: () => ({ sessionsDir: '/data/device-sessions', userData: '/data', helpers: {} }),
    keys: {
      forPrincipal(principal) {
        if (facts.keyError) throw facts.keyError;
        const sign = (text: string) => `${principal} signed ${text}`;
        // Every principal other than `ADA` gets the second id, so a third person would share Ben's
        // device.
        const deviceId = principal === ADA ? 'a'.repeat(64) : 'b'.repeat(64);
        return { publicKey: '', deviceId, signRegistration: sign, signConnect: sign, signCheckIn: sign };
      },
      reset() {
        // Read before the error is cleared, since the answer depends on which error it was.
        const wasUnopenable = facts.keyError instanceof DeviceKeyUnavailable;
        facts.keyError = null;
        return wasUnopenable;
      },
    },
    register(_key, { userId }) {
      // Noted before the answer is known, so refused and failing registrations count too.
      registered.push(String(userId));
      return register();
    },
    loginPath: async () => '/opt/tools/bin',
    files: {
      principalOf: owner => people.get(owner) ?? null,
      sessionGrants: owner => grants.get(owner) ?? new Map(),
      everGrantedRoots: () => ({ roots: ['/home/ada/notes'], complete: true }),
      // Wrapped so that a function assigned to `facts.writingIn` later is the one that runs.
      writingIn: root => facts.writingIn(root),
    },
    owners: new Set([1, 2, 3]),
    trust: {
      // The mere presence of the root decides: an empty entry `{}` means a trusted folder with no
      // trusted digests.
      folderTrusted: (_principal, root) => root in facts.trusted,
      trustedHooks: digest('trustedHooks'),
      trustedMcp: digest('trustedMcp'),
      trustedPermissions: () => null,
      trustedLsp: () => null,
    },
    copyOrigin: () => null,
    policy: () => facts.policy,
    commands: () => facts.commands,
    bypass: heldBypassRecord({
      bypass: principal => bypassed.has(principal),
      bypassLeft: () => false,
      setBypass(principal, on) {
        if (on) bypassed.add(principal);
        else bypassed.delete(principal);
        return true;
      },
    }),
    processes: {
      starts: async () => facts.starts,
      startsNow: () => facts.starts,
      async stopTree(pid) {
        stopped.push(pid);
        return facts.stopsAtOnce;
      },
      gone: () =>
        new Promise(resolve => {
          confirmGone = resolve;
        }),
      // Shares the array with `stopTree`, so `stopped` keeps the order of both but not which of
      // them was called.
      stopTreeNow: pid => void stopped.push(pid),
      onRunning: running => void commandsRunning.push(running),
    },
    // Copied at the time of the call, so later changes to `live` do not alter the record.
    pruneSessionDirs: async live => void pruned.push([...live]),
    onChange: (owner, state) => void shown.push([owner, state]),
    log: line => void log.push(line),
    ...more,
  });

  return {
    host,
    facts,
    people,
    shown,
    registered,
    stopped,
    pruned,
    log,
    commandsRunning,
    executors: recorded.helpers,
    // Looks the variable up at each call; handing out its first value would leave tests with the
    // function that does nothing.
    confirmGone: () => confirmGone(),
    registerWith: (answer: typeof register) => void (register = answer),

    // Adds a grant and never replaces one: sharing the same root twice gives two entries with the
    // same id. Owner 1 and root '/home/ada/notes' give the id '1-/home/ada/notes' and the name
    // 'notes', unless `grant` brings its own.
    share(owner: number, sessionId: string, grant: Partial<SessionGrantRef> & { root: string }): void {
      const ofWindow = grants.get(owner) ?? new Map<string, SessionGrantRef[]>();
      const id = `${owner}-${grant.root}`;
      const ref = { id, name: grant.root.split('/').at(-1)!, grantedAt: 1, ...grant };
      grants.set(owner, ofWindow.set(sessionId, [...(ofWindow.get(sessionId) ?? []), ref]));
    },
    unshare: (owner: number) => void grants.delete(owner),

    /** Signs a person in to a window, connects it, and opens the person's line to the service. */
    async open(owner: number, principal: string): Promise<RecordedExecutor> {
      // Set before connecting, so that `principalOf` already knows the person if the host asks
      // during the connect.
      people.set(owner, principal);
      await host.connect(owner, principal === ADA ? adaId : benId);
      // Takes the newest helper, whether this connect forked it or an earlier one did.
      const executor = recorded.helpers.at(-1)!;
      executor.say({ kind: 'status', status: 'open' });
      return executor;
    },
  };
}

/** What the host answers to one question, at once or after the given turn of the event loop. */
export function ask(executor: RecordedExecutor, question: FromExecutor): ToExecutor | undefined {
  // Only messages posted while `say` runs are counted. The last of them is the answer, and
  // undefined means that nothing was posted in that time.
  const before = executor.posted.length;
  executor.say(question);
  return executor.posted.slice(before).at(-1) as ToExecutor | undefined;
}

/**
 * One character gives an id of 32 characters; a longer argument gives a longer id, so 10 would
 * give 64.
 */
export const holdId = (digit: string | number) => String(digit).repeat(32);
