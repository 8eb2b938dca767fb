/*
 * Builds the hosts of the app and returns what the start code needs of them: start, open and
 * cancelQuit. Identity, windows, the quit sequence and the login shell's PATH are set up at once;
 * the other hosts are built when start runs. There the folders come first, then the terminals,
 * then the device, and since they need each other, the earlier ones get arrow functions that look
 * up the later ones when called. A policy change reaches the hosts through policyChanged. The
 * window is launched last, after the wait for the first policy, unless a quit has begun.
 */
import { join } from 'node:path';
import { UPDATE_CHANNELS } from '../../bridge/updates/contract.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import { heldBypassRecord } from '../../policy/held-bypass-record.ts';
import { createPolicyWatch } from '../../policy/policy-watch.ts';
import { createDeviceSettings } from '../device/settings.ts';
import { handleFilesRequests } from '../folders/files-handlers.ts';
import { noFolderBranches } from '../folders/files-host.ts';
import { createFolderFlows, enforceFolderPolicy } from '../folders/folder-flows.ts';
import { createAllowedOwnFolders } from '../folders/own-folders.ts';
import { createPageAsks } from '../folders/page-asks.ts';
import { noSeparateCopies } from '../folders/separate-copies.ts';
import { createLog, logWarning } from '../log.ts';
import { showTray } from '../menu/tray.ts';
import { createCopySteps } from '../quit/copy-steps.ts';
import { createQuitSequence } from '../quit/quit-sequence.ts';
import { createPageSenders } from '../requests/page-senders.ts';
import { answerUnavailableFeatures } from '../requests/unavailable-features.ts';
import type { Shell } from '../start/dispatch.ts';
import { createLoginShellPath } from '../start/login-shell-path.ts';
import { startLoopback } from '../start/loopback-server.ts';
import { offerMoveToApplications } from '../start/move-to-applications.ts';
import type { Startup } from '../start/startup.ts';
import { policyReader, waitForFirstPolicy } from './managed-policy.ts';
import { handleSession } from './session-handlers.ts';
import { watchSleep } from './watch-sleep.ts';
import { wireDeviceHost } from './wire-device-host.ts';
import { wireFolderTrust } from './wire-folder-trust.ts';
import { wireFolders } from './wire-folders.ts';
import { wireIdentity } from './wire-identity.ts';
import { wireKeepAwake } from './wire-keep-awake.ts';
import { wireSettingsFiles } from './wire-settings-files.ts';
import { wireStartAtSignIn } from './wire-start-at-sign-in.ts';
import { wireTerminal } from './wire-terminal.ts';
import { wireWindows } from './wire-windows.ts';

/**
 * The main process, put together: every host in its order, each with what it needs of the others. A callback may
 * name a host that stands further down; nothing calls it before the first window is open.
 */
export function createShell(startup: Startup): Shell {
  const { platform, env, origins, state, dialogs } = startup;
  const { app } = platform;
  const log = createLog();

  const identity = wireIdentity(startup);
  const workspace = wireWindows(startup, identity.browserSignIn);
  const quit = createQuitSequence({
    app,
    flushCookies: identity.flushCookies,
    // start reads this flag after its wait for the policy, to decide whether a window may still
    // open.
    setQuitting: quitting => {
      state.quitting = quitting;
    },
  });
  const loginPath = createLoginShellPath({ platform: app.platform, env });
  // Begins the read before start runs, so that it can go on while the hosts are built. The device
  // host picks up the result through loginPath.current.
  loginPath.read();
  // A quit can be called off through cancelQuit, so whoever stops something for a quit also hands
  // in the way to resume it.
  quit.join({ stop: loginPath.stopForQuit, resume: loginPath.resumeAfterQuit });

  async function start(): Promise<void> {
    handleSession(startup);
    // Awaited, so the loopback server has started before the window is launched further down.
    if (startup.useLoopback) await startLoopback(app, origins.apiTarget);

    const senders = createPageSenders({ ...platform, origins });
    senders.handleOwned(UPDATE_CHANNELS.getVersion, '', () => app.version);
    answerUnavailableFeatures(senders, startup);
    const asks = createPageAsks(senders);

    // policyChanged is hoisted and can be named here, but it uses folders, flows, terminals,
    // device and others that are only declared below. It must not run before they exist, which is
    // why policy.start comes at the end.
    const policy = createPolicyWatch({ read: policyReader(startup), onChange: policyChanged, log });
    const settings = createDeviceSettings({
      file: join(app.path('userData'), 'device-settings.json'),
      policy: policy.current,
      log,
    });
    const bypass = heldBypassRecord(settings);
    const copySteps = createCopySteps();
    quit.join({ stop: copySteps.finish, resume: copySteps.reopen });

    const folders = wireFolders({
      platform,
      senders,
      policy,
      signIn: { origin: origins.authorityOrigin, fetch: platform.session.fetch },
      copies: noSeparateCopies,
      branches: noFolderBranches,
      copySteps,
      questions: asks,
      device: { commandRunningIn: root => device.commandRunningIn(root), refresh: () => device.refresh() },
      terminals: {
        // terminals is a const declared further down, so it is looked up at the call. Passing
        // terminals.busyIn itself would throw a ReferenceError here.
        busyIn: root => terminals.busyIn(root),
        dropOwner: owner => terminals.dropOwner(owner),
        reconcile: owner => terminals.reconcile(owner),
      },
      // The device host registers with these tokens, so they change person before it does. The
      // terminals follow once the device has been told.
      onPrincipalApplied({ owner, before, after }) {
        identity.tokens.principalChanged(before, after);
        device.principalChanged(before, after);
        device.refresh();
        terminals.reconcile(owner);
        terminals.enforcePolicy();
      },
    });
    quit.join({ dispose: folders.files.dispose });
    const { flows } = createFolderFlows({
      platform,
      folders,
      asks,
      policy,
      settings,
      bypass,
      dialogs,
      device: {
        // The caller may pass null for no folder, which is turned into undefined for the device
        // host.
        folderRoot: (owner, sessionId, folder) => device.folderRoot(owner, sessionId, folder ?? undefined),
        folderNames: (...of) => device.folderNames(...of),
      },
    });
    handleFilesRequests({ senders, folders, questions: asks, flows });

    // Built before the device, which takes terminals directly; that is why runLocal goes through
    // an arrow function here.
    const terminals = wireTerminal({
      platform,
      senders,
      folders,
      device: { runLocal: (...run) => device.runLocal(...run) },
      policy,
      settings,
      bypass,
      quit,
    });

    const home = app.path('home');
    const allowedOwnFolders = createAllowedOwnFolders(settings, policy);
    const folderTrust = wireFolderTrust({ home, senders, folders, settings, allowedOwnFolders });
    wireSettingsFiles({
      home,
      senders,
      windows: platform.windows,
      dialogs,
      folders,
      allowedOwnFolders,
      folderTrust,
    });

    const keepAwake = wireKeepAwake({ startup, settings, senders });
    quit.join({ dispose: keepAwake.stop });
    watchSleep(startup);
    const applyStartAtSignIn = wireStartAtSignIn(startup, settings);

    const device = wireDeviceHost({
      startup,
      identity,
      senders,
      folders,
      settings,
      policy,
      bypass,
      keepAwake,
      quit,
      loginPath: loginPath.current,
      terminals,
    });

    // Not awaited, so the start goes on whether or not the tray is there yet.
    void showTray({ startup, settings, open: workspace.open });
    if (startup.moveOffered) offerMoveToApplications({ ...platform, dialogs });

    // Stays below the last host: a change that came in earlier would make policyChanged read a
    // const before its declaration, and that throws.
    void policy.start();
    await waitForFirstPolicy(startup, policy);
    // A quit may have begun during the waits above. No window is launched then, but a person who
    // starts the app again can still get one through open.
    if (state.quitting) return workspace.settle();
    await workspace.launch(identity.reportAtLaunch);

    function policyChanged(): void {
      // Fills in presence only while it is null or undefined; a value that is already set stays.
      state.presence ??= 'full';
      // Runs on its own: the hosts below follow the new policy without waiting for the folders,
      // and a failure here is logged and doesn't stop them.
      enforceFolderPolicy(folders.files, flows).catch(error =>
        logWarning('the folders did not follow the managed settings: ', describeUnknownError(error)),
      );
      device.settingsChanged();
      terminals.enforcePolicy();
      applyStartAtSignIn();
      keepAwake.refresh();
    }
  }

  return { start, open: workspace.open, cancelQuit: quit.cancelPendingQuit };
}
