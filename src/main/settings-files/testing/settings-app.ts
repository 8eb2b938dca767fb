/*
 * Sets up folder trust and the settings editor for tests, with the real wiring over a temporary
 * home folder and a platform that the caller supplies. `wireSettingsApp` builds the main-process
 * side; `createSettingsApp` adds a recorded platform, one window and the groups a page would call,
 * whose requests travel through `desktop.ask` to the wired handlers. Both return one and the same
 * mutable object, so a test can change `policy` or `principal` while the app runs. Call `remove`
 * at the end to delete the home folder.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createFolderTrustGroup } from '../../../bridge/folder-trust/group.ts';
import { createSettingsFilesGroup } from '../../../bridge/settings-files/group.ts';
import type { MessageBox, Platform } from '../../../platform/contract.ts';
import { createRecordedPlatform } from '../../../platform/testing/recorded-platform.ts';
import type { DevicePolicy } from '../../../policy/device-policy.ts';
import { resolveDesktopOrigins } from '../../../policy/origins.ts';
import { createDeviceSettings } from '../../device/settings.ts';
import { createAllowedOwnFolders } from '../../folders/own-folders.ts';
import { createPageSenders } from '../../requests/page-senders.ts';
import { createNativeDialogs } from '../../window/native-dialogs.ts';
import { wireFolderTrust } from '../../wiring/wire-folder-trust.ts';
import { wireSettingsFiles } from '../../wiring/wire-settings-files.ts';

const WORKSPACE = 'https://workspace.example/';
export const MARA = '2101:3101:31';
export const CONVERSATION = 'conversation-1';
export const GRANT = 'a'.repeat(32);

/**
 * Folder trust and the settings editor as pages reach them, over real files and device settings. Every window's person
 * is the same and has one conversation with one shared folder.
 */
export function wireSettingsApp(
  desktop: Pick<Platform, 'requests' | 'windows' | 'dialogs'>,
  workspace: string,
) {
  // The system's temporary folder can lie behind a symbolic link, as on macOS. Resolving it first
  // keeps the paths built here equal to paths that are resolved later.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-settings-app-')));
  const folder = join(home, 'work', 'project');
  mkdirSync(folder, { recursive: true });
  // The closures below read this object at each call, so a test's assignment counts from the next
  // call on. Copying its fields into variables would freeze them.
  const control = { policy: {} as DevicePolicy, principal: MARA as string | null };

  const senders = createPageSenders({
    ...desktop,
    origins: resolveDesktopOrigins({ desktopTargetUrl: workspace }),
  });
  const policy = { current: () => control.policy };
  const settings = createDeviceSettings({
    file: join(home, 'data', 'device-settings.json'),
    policy: policy.current,
    log() {},
  });
  const grant = { id: GRANT, root: folder, name: 'project', grantedAt: 1 };
  const folders = {
    files: {
      principalOf: () => control.principal,
      // Every window and person gets the same single grant, since the arguments are ignored.
      sessionGrants: () => new Map([[CONVERSATION, [grant]]]),
    },
    windows: { trackFilesOwner: ({ id }: { id: number }) => id },
  };
  const dialogs = createNativeDialogs({
    title: 'Larkpin',
    windows: desktop.windows.all,
    dialogs: desktop.dialogs,
  });
  const allowedOwnFolders = createAllowedOwnFolders(settings, policy);
  const folderTrust = wireFolderTrust({ home, senders, folders, settings, allowedOwnFolders });
  wireSettingsFiles({
    home,
    senders,
    windows: desktop.windows,
    dialogs,
    folders,
    allowedOwnFolders,
    folderTrust,
  });

  // Extends `control` itself and does not copy it; a spread into a new object would cut a test's
  // changes off from the closures above.
  return Object.assign(control, {
    home,
    folder,
    settings,
    /** Writes a file below the home folder; records become JSON. */
    put(path: string, content: unknown) {
      const file = join(home, path);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
    },
    text: (path: string) => readFileSync(join(home, path), 'utf8'),
    // `force` makes a second call harmless when the folder is already gone.
    remove: () => rmSync(home, { recursive: true, force: true }),
  });
}

export type SettingsApp = ReturnType<typeof createSettingsApp>;

/** The same with one recorded window, and what its page may ask. */
export function createSettingsApp() {
  const desktop = createRecordedPlatform();
  const { platform } = desktop;
  const app = wireSettingsApp(platform, WORKSPACE);
  const { page } = desktop.recordOf(
    platform.windows.create({ width: 800, height: 600, bridgeScript: 'page-bridge.js' }),
  );
  // Loads the same address that `wireSettingsApp` turned into the allowed origins, before the page
  // asks anything.
  page.commit(WORKSPACE);
  const transport = {
    request: (channel: string, ...values: unknown[]) => desktop.ask(page.contents, channel, ...values),
    // Subscribing does nothing and returns an empty unsubscribe function, so these groups see
    // answers to requests but no pushed events.
    subscribe: () => () => {},
  };

  return Object.assign(app, {
    page,
    trust: createFolderTrustGroup(transport),
    editor: createSettingsFilesGroup(transport),
    /** The lines of each question that the person was asked. */
    asked: () => desktop.dialogs.shown.map(box => (box as MessageBox).detail?.split('\n').slice(2)),
    /** How the person answers the next questions. */
    press(press: (box: MessageBox) => Promise<number>) {
      desktop.dialogs.press = press;
    },
  });
}
