import { join } from 'node:path';
import { UPDATE_CHANNELS } from '../../bridge/updates/contract.ts';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { heldBypassRecord } from '../../policy/held-bypass-record.ts';
import { LOOPBACK_ORIGIN } from '../../policy/origins.ts';
import { createPolicyWatch } from '../../policy/policy-watch.ts';
import { createDeviceSettings } from '../device/settings.ts';
import { createAllowedOwnFolders } from '../folders/allowed-own-folders.ts';
import { handleFilesRequests } from '../folders/files-handlers.ts';
import { enforceFolderPolicy, wireFolders } from '../folders/files-wiring.ts';
import { createFolderFlows } from '../folders/folder-flows.ts';
import { createPageAsks } from '../folders/page-asks.ts';
import { noSeparateCopies } from '../folders/separate-copies.ts';
import { createLog } from '../log.ts';
import { showTray } from '../menu/tray.ts';
import { createCopySteps } from '../quit/copy-steps.ts';
import { createQuitSequence } from '../quit/quit-sequence.ts';
import { createPageSenders } from '../requests/page-senders.ts';
import { answerUnavailableFeatures } from '../requests/unavailable-features.ts';
import type { Shell } from '../start/dispatch.ts';
import { runActivateGuarded } from '../start/guarded-start.ts';
import { MACHINE_START_ARG } from '../start/install-kind.ts';
import { createLoginShellPath } from '../start/login-shell-path.ts';
import { getLoopbackCert } from '../start/loopback-certificate.ts';
import { startLoopback } from '../start/loopback-server.ts';
import { APP_DISPLAY_NAME, type Startup } from '../start/startup.ts';
import { createMainWindows } from '../window/main-window.ts';
import { createWindowLauncher } from '../window/window-launcher.ts';
import { policyReader } from './managed-policy.ts';
import { handleSession } from './session-handlers.ts';
import { wireDeviceHost } from './wire-device-host.ts';
import { wireFolderTrust } from './wire-folder-trust.ts';
import { wireIdentity } from './wire-identity.ts';
import { wireKeepAwake } from './wire-keep-awake.ts';
import { wireSettingsFiles } from './wire-settings-files.ts';
import { wireTerminal } from './wire-terminal.ts';

/** An installed Windows copy waits this long for the organization's first word before it opens its window. */
const FIRST_POLICY_WAIT_MS = 4_000;

/**
 * The main process, put together: every host in its order, each with what it needs of the others. A callback may
 * name a host that stands further down; nothing calls it before the first window is open.
 */
export function createShell(startup: Startup): Shell {
  const { platform, env, origins, state, dialogs, settings: build } = startup;
  const { app, crashReporter } = platform;
  const log = createLog();
  const inUserData = (name: string) => join(app.path('userData'), name);

  const identity = wireIdentity(startup);
  const quit = createQuitSequence({
    app,
    flushCookies: identity.flushCookies,
    setQuitting: quitting => {
      state.quitting = quitting;
    },
  });

  const loginPath = createLoginShellPath({ platform: app.platform, env });
  loginPath.read();
  quit.steps.stopLoginPath = loginPath.stopForQuit;
  quit.onResume(loginPath.resumeAfterQuit);

  const createWindow = createMainWindows({
    ...startup,
    crashReporter,
    browserSignIn: identity.browserSignIn,
    onSessionEnd() {
      state.quitting = true;
      state.sessionEnding = true;
    },
    paths: {
      icon: startup.icon('icon'),
      bridgeScript: join(app.mainScriptFolder, 'pages', 'page-bridge.js'),
    },
    supportAddress: build.supportAddress,
  });
  const launcher = createWindowLauncher({
    createWindow: () => createWindow(startup.useLoopback ? LOOPBACK_ORIGIN : origins.devTarget),
    hasWindow: state.hasUsableWindow,
  });
  const open = () => startup.openLarkpin(openWindow);

  function openWindow(): void {
    void runActivateGuarded(launcher.onActivate, {
      hasWindow: state.hasUsableWindow,
      showErrorBox: dialogs.showErrorBox,
      quit: () => app.quit(),
      reportError: error => crashReporter.captureException(error, { tags: { area: 'desktop.activate' } }),
      supportAddress: build.supportAddress,
    });
  }

  async function start(): Promise<void> {
    handleSession(startup);
    if (startup.useLoopback) await startLoopback(loopbackOptions);

    const senders = createPageSenders({ ...platform, origins });
    senders.handleOwned(UPDATE_CHANNELS.getVersion, '', () => app.version);
    answerUnavailableFeatures(senders);
    const asks = createPageAsks(senders);

    const policy = createPolicyWatch({ read: policyReader(app, env), onChange: policyChanged, log });
    const settings = createDeviceSettings({
      file: inUserData('device-settings.json'),
      policy: policy.current,
      log,
    });
    const bypass = heldBypassRecord(settings);
    const copySteps = createCopySteps();
    quit.steps.finishCopySteps = copySteps.finish;
    quit.onResume(copySteps.reopen);

    const folders = wireFolders({
      platform,
      senders,
      policy,
      signIn: { origin: origins.authorityOrigin, fetch: platform.session.fetch },
      copies: noSeparateCopies,
      branches: { track() {}, of: () => null, onChange() {} },
      copySteps,
      questions: asks,
      device: { commandRunningIn: root => device.commandRunningIn(root), refresh: () => device.refresh() },
      terminals: {
        busyIn: root => terminals.busyIn(root),
        dropOwner: owner => terminals.dropOwner(owner),
        reconcile: owner => terminals.reconcile(owner),
      },
      onPrincipalApplied({ owner, before, after }) {
        identity.tokens.principalChanged(before, after);
        device.principalChanged(before, after);
        device.refresh();
        terminals.reconcile(owner);
        terminals.enforcePolicy();
      },
      onWindowClosed() {},
    });
    quit.onTeardown(() => void folders.files.dispose());
    const { flows } = createFolderFlows({
      platform,
      folders,
      asks,
      policy,
      settings,
      bypass,
      dialogs,
      device: {
        folderRoot: (owner, sessionId, folder) => device.folderRoot(owner, sessionId, folder ?? undefined),
        folderNames: (...of) => device.folderNames(...of),
      },
    });
    handleFilesRequests({ senders, folders, questions: asks, flows });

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
    quit.onTeardown(keepAwake.stop);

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

    void showTray({
      maker: platform.tray,
      platform: app.platform,
      state,
      revealHold: startup.revealHold,
      iconPath: startup.icon('tray'),
      toolTip: APP_DISPLAY_NAME,
      open,
      quit: () => app.quit(),
      introduction: {
        installed: startup.installedCopy.installed,
        introduced: settings.trayIntroduced(),
        notifications: settings.notifications(),
        machineStart: app.argv.includes(MACHINE_START_ARG),
        record: settings.setTrayIntroduced,
      },
    });

    void policy.start();
    await waitForFirstPolicy(policy.firstRead);
    await launcher.launch(identity.reportAtLaunch);

    async function policyChanged(): Promise<void> {
      await enforceFolderPolicy(folders.files, flows);
      device.settingsChanged();
      terminals.enforcePolicy();
      keepAwake.refresh();
    }
  }

  /** A window that opens under the held policy shows everything switched off for a moment. */
  async function waitForFirstPolicy(firstRead: () => Promise<void>): Promise<void> {
    if (app.platform !== 'win32' || !startup.installedCopy.installed) return;
    await boundedCall(firstRead, FIRST_POLICY_WAIT_MS, 'first policy read').catch(() => {});
  }

  async function loopbackOptions() {
    const certificate = await getLoopbackCert(app.path('userData'));
    const webBuild = join(app.mainScriptFolder, '..', '..', 'chat', 'dist');
    return { ...certificate, webBuild, apiTarget: origins.apiTarget };
  }

  return { start, open, cancelQuit: quit.cancelPendingQuit };
}
