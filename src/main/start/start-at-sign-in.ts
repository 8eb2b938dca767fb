import { win32 } from 'node:path';
import { failureClass } from '../../foundation/text/failures.ts';
import type { Log } from '../../main/log.ts';
import type { LoginItems, PlatformName } from '../../platform/contract.ts';
import { HIDDEN_LAUNCH_ARG, type InstalledCopy, WINDOWS_APP_ID } from './install-kind.ts';

/** The MSIX package's own way to be started by name. */
const MSIX_START_ALIAS = 'CorvantaLarkpin.exe';

export interface LoginItemDeps {
  platform: PlatformName;
  /** Only an installed release writes login items. */
  installed: boolean;
  /** An MSIX copy with a known place for its start alias. */
  target?: { path: string; name: string };
  items: LoginItems;
  /** The name under which earlier versions registered on Windows. */
  legacyName: string;
}

export interface LoginItemState {
  on: boolean;
  /** macOS: waits for the person's approval in System Settings. */
  approval: boolean;
  /** The person turned an MSIX copy's item off in Windows. */
  turnedOff: boolean;
}

export function supportsStartAtSignIn(platform: PlatformName): boolean {
  return platform === 'win32' || platform === 'darwin';
}

export function loginItemArgs(platform: PlatformName): string[] {
  return platform === 'win32' ? [HIDDEN_LAUNCH_ARG] : [];
}

export function loginItemTarget(copy: InstalledCopy, localAppData: string | undefined) {
  if (!copy.windowsStore || !localAppData) return undefined;
  const path = win32.join(localAppData, 'Microsoft', 'WindowsApps', MSIX_START_ALIAS);
  return { path, name: WINDOWS_APP_ID };
}

/** Null when this copy takes no part, or the system does not say. */
export function readLoginItem(deps: LoginItemDeps): LoginItemState | null {
  const { platform, installed, target, items, legacyName } = deps;
  if (!installed || !supportsStartAtSignIn(platform)) return null;
  try {
    const read = items.read({ args: loginItemArgs(platform), ...(target && { path: target.path }) });
    if (platform === 'darwin' && read.status !== undefined) {
      return {
        on: read.status === 'enabled',
        approval: read.status === 'requires-approval',
        turnedOff: false,
      };
    }
    const own = (name: string) =>
      read.launchItems.filter(item => item.name === name && item.scope === 'user');
    if (target) {
      const registered = own(WINDOWS_APP_ID);
      const on = registered.some(item => item.enabled);
      return { on, approval: false, turnedOff: registered.length > 0 && !on };
    }
    const disabled = read.launchItems.length > 0 && !read.executableWillLaunchAtLogin;
    const on = (read.openAtLogin && !disabled) || own(legacyName).some(item => item.enabled);
    return { on, approval: false, turnedOff: false };
  } catch {
    return null;
  }
}

export function startAtSignInInEffect(deps: LoginItemDeps): boolean | null {
  const state = readLoginItem(deps);
  return state && (state.on || state.approval);
}

export function startAtSignInTurnedOff(deps: LoginItemDeps): boolean {
  return readLoginItem(deps)?.turnedOff ?? false;
}

export interface StartAtSignInWish {
  /** The person's setting. */
  on: boolean;
  /** Whether the fleet lets this copy be seen; null while that is unknown. */
  shown: boolean | null;
  log: Log;
}

/** Brings the system's login item in line with the setting, and says whether the system agreed. */
export function applyStartAtSignIn(
  deps: LoginItemDeps,
  { on, shown, log }: StartAtSignInWish,
): 'applied' | 'approval' | 'refused' {
  const { platform, installed, target, items, legacyName } = deps;
  if (!installed || !supportsStartAtSignIn(platform) || shown === null) return 'applied';
  const wanted = on && shown;
  const change = wanted ? 'registered' : 'removed';
  try {
    items.write({ openAtLogin: wanted, args: loginItemArgs(platform), ...target });
  } catch (error) {
    log(`start at sign-in was not ${change}: ${failureClass(error)}`);
    return 'refused';
  }
  if (platform === 'win32') {
    try {
      items.write({ openAtLogin: false, name: legacyName });
    } catch (error) {
      log(`the earlier start at sign-in was not removed: ${failureClass(error)}`);
      if (!wanted) return 'refused';
    }
  }
  const now = readLoginItem(deps);
  if (now === null || (now.on === wanted && (wanted || !now.approval))) return 'applied';
  if (wanted && now.approval) {
    log('start at sign-in is waiting for approval in System Settings');
    return 'approval';
  }
  log(`start at sign-in was not ${change}: the OS reports otherwise`);
  return 'refused';
}
