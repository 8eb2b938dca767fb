import { createAgentImportGroup } from './agent-import/group.ts';
import { createBrowserExtensionGroup } from './browser-extension/group.ts';
import { createCustomizeGroup } from './customize/group.ts';
import { createDeviceGroup } from './device/group.ts';
import { createDeviceSwitchesGroup } from './device-switches/group.ts';
import { createFilesGroup } from './files/group.ts';
import { createFolderTrustGroup } from './folder-trust/group.ts';
import { createNotificationsGroup } from './notifications/group.ts';
import { createSettingsFilesGroup } from './settings-files/group.ts';
import { createTerminalGroup } from './terminal/group.ts';
import type { PageTransport } from './transport.ts';
import { UPDATE_CHANNELS } from './updates/contract.ts';
import { createUpdatesGroup } from './updates/group.ts';

/** The page's only way to the desktop app, under this name in its world. */
export const DESKTOP_OBJECT_NAME = 'corvantaDesktop';

/**
 * Every document of the window gets one, also a sign-in page's: only the main process tells whom it answers.
 * It keeps nothing but what the page listens to, and nothing crosses it that a guard has not rebuilt.
 */
export function createDesktopObject(transport: PageTransport) {
  return {
    /** The installed version; "" for a page that may not know it. */
    async getVersion(): Promise<string> {
      const version = await transport.request(UPDATE_CHANNELS.getVersion);
      return typeof version === 'string' ? version : '';
    },
    updates: createUpdatesGroup(transport),
    files: createFilesGroup(transport),
    device: createDeviceGroup(transport),
    deviceSwitches: createDeviceSwitchesGroup(transport),
    terminal: createTerminalGroup(transport),
    folderTrust: createFolderTrustGroup(transport),
    customize: createCustomizeGroup(transport),
    notifications: createNotificationsGroup(transport),
    browserExtension: createBrowserExtensionGroup(transport),
    settingsFiles: createSettingsFilesGroup(transport),
    agentImport: createAgentImportGroup(transport),
  };
}

/** What the workspace page finds as `corvantaDesktop`. */
export type DesktopObject = ReturnType<typeof createDesktopObject>;
