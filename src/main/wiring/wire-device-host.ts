/*
 * Builds the device host and connects it to the app's files, keys, settings, policy and process
 * tools. The host forks a helper process as its executor, whose error output goes to the log.
 * Requests from pages reach the host through handleDeviceRequests, and its state changes go back
 * to the owner's page over DEVICE_CHANNELS.changed. At the end the host joins the quit sequence,
 * and the caller gets it to pass on to folders and terminals.
 */
import { join } from 'node:path';
import { DEVICE_CHANNELS } from '../../bridge/device/contract.ts';
import { processStarts, processStartsAsync } from '../../foundation/processes/process-state.ts';
import { killTreeAsync, killTreeSync } from '../../foundation/processes/process-tree.ts';
import {
  createUnconfirmedGroupsAsync,
  groupMembersAsync,
  STOP_RETRY_MS,
} from '../../foundation/processes/unconfirmed-groups.ts';
import type { HelperProcess, Platform } from '../../platform/contract.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import { createDeviceHost, type DeviceHost } from '../device/host.ts';
import type { KeepAwake } from '../device/keep-awake.ts';
import { claimMachine, machineHolder, WINDOWS_SANDBOX_PORT } from '../device/machine-claim.ts';
import { handleDeviceRequests } from '../device/page-requests.ts';
import { pruneSessionDirs } from '../device/prune-session-dirs.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { createDeviceKeyStore } from '../identity/device-key.ts';
import { registerThisComputer } from '../identity/device-registration.ts';
import { createLog, logWarning } from '../log.ts';
import type { QuitSequence } from '../quit/quit-sequence.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import { forkHelper } from '../start/fork-helper.ts';
import type { Startup } from '../start/startup.ts';
import type { FolderHub } from './wire-folders.ts';
import type { Identity } from './wire-identity.ts';

export interface DeviceWiringDeps {
  startup: Pick<Startup, 'platform' | 'origins'>;
  identity: Pick<Identity, 'sealing' | 'tokens'>;
  senders: PageSenders;
  folders: Pick<FolderHub, 'files' | 'windows' | 'copies'>;
  settings: DeviceSettings;
  policy: Pick<PolicyWatch, 'current' | 'firstRead'>;
  bypass: BypassRecord;
  keepAwake: Pick<KeepAwake, 'hold'>;
  quit: Pick<QuitSequence, 'join'>;
  /** The PATH of the person's login shell, once it is read. */
  loginPath(): Promise<string | null>;
  /**
   * Called when the device requests report that bypass was left, so that the terminals follow the
   * change too.
   */
  terminals: { enforcePolicy(): void };
}

/** This computer as a device of the assistant, for each person who is signed in. */
export function wireDeviceHost(deps: DeviceWiringDeps): DeviceHost {
  const { startup, identity, senders, folders, settings, policy, quit } = deps;
  const { app } = startup.platform;
  const { apiTarget: apiBase } = startup.origins;
  const { files, windows, copies } = folders;
  const { tokens, sealing } = identity;
  const inUserData = (name: string) => join(app.path('userData'), name);
  const sessionsDir = inUserData('device-sessions');

  // stopTree and gone below come from this one instance, so both work on the same record of
  // process groups. With two instances, gone would not know what stopTree was asked to end.
  const leftoverTrees = createUnconfirmedGroupsAsync({
    killTree: pid => killTreeAsync(pid),
    membersOf: group => groupMembersAsync(group),
    platform: app.platform,
    retryMs: STOP_RETRY_MS,
  });

  const device = createDeviceHost({
    // A function, so the host decides when an executor starts and can fork another after one has
    // ended.
    fork: () => forkExecutor(startup.platform),
    apiBase,
    places: () => ({ sessionsDir, userData: app.path('userData'), helpers: {} }),
    keys: createDeviceKeyStore({ ...sealing, dir: inUserData('device-keys'), platform: app.platform }),
    register: (key, person) =>
      registerThisComputer({ apiBase, token: tokens, fetch: tokens.fetch }, key, person),
    loginPath: deps.loginPath,
    files,
    owners: windows.owners,
    trust: settings,
    // Null if this person has no separate copy on record at that root.
    copyOrigin: (principal, root) => copies.recordAt(principal, root)?.origin ?? null,
    policy: policy.current,
    commands: settings.commands,
    bypass: deps.bypass,
    processes: {
      starts: pids => processStartsAsync(pids),
      // The two forms with Now finish before they return, for callers that can't await a promise,
      // and they block the main process meanwhile. The others leave the event loop free.
      startsNow: pids => processStarts(pids),
      stopTree: leftoverTrees.stop,
      gone: leftoverTrees.gone,
      stopTreeNow: pid => void killTreeSync(pid),
      // Keeps the computer awake under the name 'commands' while commands run, and lets go when
      // running turns false.
      onRunning: running => deps.keepAwake.hold('commands', running),
    },
    // The host names the sessions that are live; where to prune is fixed here to the
    // device-sessions folder.
    pruneSessionDirs: live => pruneSessionDirs([sessionsDir], live),
    onChange: (owner, state) => void senders.pushToOwnedPage(owner, DEVICE_CHANNELS.changed, state),
    log: createLog(),
    ...(app.platform === 'win32' && { machine: windowsMachine }),
  });

  handleDeviceRequests({
    senders,
    ownerOf: windows.trackFilesOwner,
    files,
    device,
    policyRead: policy.firstRead,
    onBypassLeft: deps.terminals.enforcePolicy,
  });

  // stop and resume are a pair, for a quit that may be called off.
  quit.join({ stop: device.stopAll, resume: device.resumeAfterQuit, dispose: device.dispose });
  return device;
}

/**
 * Both functions use the same port, so holder tells about the very claim that claim tries to take.
 * wireDeviceHost adds this on win32 only; elsewhere it spreads false, which leaves the machine key
 * out altogether.
 */
const windowsMachine = {
  claim: () => claimMachine(WINDOWS_SANDBOX_PORT),
  holder: () => machineHolder(WINDOWS_SANDBOX_PORT),
};

function forkExecutor(platform: Pick<Platform, 'app' | 'helpers'>): HelperProcess {
  const executor = forkHelper(platform, 'device-executor.mjs', {
    serviceName: 'Dovra device',
    stdout: 'ignore',
    stderr: 'pipe',
  });
  // stdout is ignored, so stderr is the output stream of the executor that gets into the log. The
  // chunk is trimmed because it usually ends with a line break.
  executor.onStderr(chunk => logWarning('device: ', Buffer.from(chunk).toString('utf8').trim()));
  return executor;
}
