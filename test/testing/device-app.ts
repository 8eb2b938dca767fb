/*
 * Wires the main process's identity, folders and device host together as the app does, on a
 * platform whose windows are recorded and whose helper processes are real. `startDeviceApp` builds
 * this once; `openWindow` then adds a person with a page, a binding and a folder grant, and its
 * `ask` sends requests to the host in that page's name. The windows share one platform session and
 * one temporary home, which `end` removes.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { LocalServices } from '../../local-services/create-local-services.ts';
import { type Person, personNamed } from '../../local-services/people.ts';
import { createTestBrowser } from '../../local-services/testing/test-computer.ts';
import { DEVICE_CHANNELS, type DeviceState } from '../../src/bridge/device/contract.ts';
import { createDeviceSettings } from '../../src/main/device/settings.ts';
import { noFolderBranches } from '../../src/main/folders/files-host.ts';
import { noSeparateCopies } from '../../src/main/folders/separate-copies.ts';
import { createPageSession } from '../../src/main/identity/testing/page-session.ts';
import { createCopySteps } from '../../src/main/quit/copy-steps.ts';
import { createQuitSequence } from '../../src/main/quit/quit-sequence.ts';
import { createPageSenders } from '../../src/main/requests/page-senders.ts';
import { wireDeviceHost } from '../../src/main/wiring/wire-device-host.ts';
import { type FolderHub, wireFolders } from '../../src/main/wiring/wire-folders.ts';
import { wireIdentity } from '../../src/main/wiring/wire-identity.ts';
import type { HelperProcess } from '../../src/platform/contract.ts';
import { createHelperProcesses } from '../../src/platform/system/helper-processes.ts';
import { createRecordedPlatform } from '../../src/platform/testing/recorded-platform.ts';
import { heldBypassRecord } from '../../src/policy/held-bypass-record.ts';
import { resolveDesktopOrigins } from '../../src/policy/origins.ts';

export type DeviceApp = Awaited<ReturnType<typeof startDeviceApp>>;

/** The app as far as its device executors go: real processes, services, keys and folders, and recorded windows. */
export async function startDeviceApp(services: LocalServices) {
  // Resolved to its real path, so that paths reported by the app can be compared even where the
  // temporary folder is a symbolic link.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-device-app-')));
  const browser = await createPageSession(services);
  const desktop = createRecordedPlatform({
    mainScriptFolder: resolve('dist'),
    // Every folder that the platform is asked for lies in the temporary home: `userData` becomes
    // `<home>/userData`, where the device settings below are kept as well.
    path: which => join(home, which),
  });
  const executors: HelperProcess[] = [];
  const { fork } = createHelperProcesses();
  const platform = {
    ...desktop.platform,
    helpers: {
      // Starts the process as usual and notes it if it is a device executor, so that a test can
      // get at the executors in the order of their start. Other helpers pass through unrecorded,
      // and ended ones stay in the list.
      fork(options: Parameters<typeof fork>[0]) {
        const helper = fork(options);
        if (options.script.endsWith('device-executor.mjs')) executors.push(helper);
        return helper;
      },
    },
    session: {
      ...desktop.platform.session,
      ...browser.session,
      fetch,
      // The session's cookies are read anew at each call, so a later sign-in shows here. The test
      // browser's cookies are spread first, and the fields that the platform's form needs are set
      // over them.
      cookiesFor: async () =>
        (await browser.authCookies()).map(cookie => ({
          ...cookie,
          domain: 'localhost',
          path: '/',
          secure: false,
          httpOnly: true,
          session: true,
        })),
    },
  };
  const origins = resolveDesktopOrigins({
    authServerUrl: services.urls.auth,
    apiBaseUrl: services.urls.api,
    desktopTargetUrl: services.urls.workspace,
  });
  // The senders, the identity and the device host must get the same origins, or a page accepted by
  // one would be foreign to another.
  const senders = createPageSenders({ ...platform, origins });
  const identity = wireIdentity({ platform, origins });
  const policy = { current: () => ({}), firstRead: async () => {} };
  const settings = createDeviceSettings({
    file: join(home, 'userData', 'device-settings.json'),
    policy: policy.current,
    log() {},
  });

  const folders: FolderHub = wireFolders({
    platform,
    senders,
    policy,
    signIn: { origin: services.urls.auth, fetch },
    copies: noSeparateCopies,
    branches: noFolderBranches,
    copySteps: createCopySteps(),
    questions: { withdrawAll() {}, pageGone() {} },
    device: { commandRunningIn: root => device.commandRunningIn(root), refresh: () => device.refresh() },
    terminals: { busyIn: () => false, dropOwner() {}, reconcile() {} },
    // The tokens and the device learn of the new person before the refresh, so that the refresh
    // works with the person who is there now.
    onPrincipalApplied({ before, after }) {
      identity.tokens.principalChanged(before, after);
      device.principalChanged(before, after);
      device.refresh();
    },
  });
  const device = wireDeviceHost({
    startup: { platform, origins },
    identity,
    senders,
    folders,
    settings,
    policy,
    bypass: heldBypassRecord(settings),
    keepAwake: { hold() {} },
    quit: createQuitSequence({
      app: platform.app,
      flushCookies: async () => {},
      setQuitting() {},
    }),
    loginPath: async () => null,
    terminals: { enforcePolicy() {} },
  });

  /** A window whose person signs in, shares a folder of their own with a conversation, and connects the computer. */
  async function openWindow(name: string) {
    // The cast holds only for names that `personNamed` knows; any other fails at the next line.
    const person = personNamed(name) as Person;
    const { userIdentityId, accountId, userId, organization } = person;
    const { customerId } = organization;
    const { page } = desktop.recordOf(platform.windows.create({ width: 800, height: 600, bridgeScript: '' }));
    // The page has to be at the workspace's address before it can count as a sender or own
    // folders.
    page.commit(services.urls.workspace);
    const owner = folders.windows.trackFilesOwner(page.contents);
    // Signs in the browser that all windows of this app share, so the person named last is the one
    // it holds.
    await browser.signIn(name);
    // A second browser of this person's own supplies the token, which thus doesn't depend on who
    // signs in to the shared one.
    const ownBrowser = createTestBrowser(services);
    await ownBrowser.signIn(name);
    await folders.binding.bind(
      owner,
      `${userIdentityId}:${accountId}:${customerId}`,
      await ownBrowser.token(),
    );

    const folder = join(home, name);
    // Throws if the folder exists, so a name can be used for one window per app.
    mkdirSync(folder);
    // Grants the folder directly, without the dialog in which a person would pick it. The
    // conversation is `conversation-of-Mara` for `Mara`, and calls must name it to reach the
    // folder.
    await folders.files.addGrant({ owner, sessionId: `conversation-of-${name}`, folder });
    const ask = (channel: keyof typeof DEVICE_CHANNELS, ...values: unknown[]) =>
      desktop.ask(page.contents, DEVICE_CHANNELS[channel], ...values) as Promise<DeviceState>;
    return {
      page,
      folder,
      ask,
      // Opening the window doesn't connect yet; the test decides when, and can look at the state
      // before.
      connect: () => ask('connect', { userId, customerId }),
      /** The state that the page was told last. */
      told: () =>
        page.pushes.findLast(({ channel }) => channel === DEVICE_CHANNELS.changed)?.values[0] as DeviceState,
    };
  }

  return {
    home,
    device,
    desktop,
    executors,
    openWindow,
    async end(): Promise<void> {
      // The device goes first, as it uses the folders, and the home is deleted only when nothing
      // here works in it any more.
      device.dispose();
      await folders.files.dispose();
      rmSync(home, { recursive: true, force: true });
    },
  };
}
