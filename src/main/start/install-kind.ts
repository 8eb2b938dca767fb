import { posix, win32 } from 'node:path';
import type { PlatformName } from '../../platform/contract.ts';

export const HIDDEN_LAUNCH_ARG = '--hidden';
/** The fleet's start at sign-in, for nobody in particular. */
export const MACHINE_START_ARG = '--kavro-start';
export const WINDOWS_APP_ID = 'ai.corvanta.desktop';

/** How this copy came to the computer; decides who updates it and whether it starts at sign-in. */
export interface InstalledCopy {
  platform: PlatformName;
  installed: boolean;
  /** Runs from an MSIX package. */
  windowsStore: boolean;
  packageFamily: string | null;
  /** macOS: the bundle is root's and the fleet's collector is installed. */
  rootInstalled: boolean;
  /** Windows: the fleet's collector is about to move this copy to the package. */
  collectorMoves: boolean;
}

export type InstallType = 'dev' | 'msix' | 'nsis' | 'mac-managed' | 'mac-dmg';

/** Windows keeps the programs of its packages in a folder of this name. */
export function isStorePackage(platform: PlatformName, execPath: string): boolean {
  return platform === 'win32' && /\\WindowsApps\\/i.test(execPath);
}

export interface InstalledReleaseFacts {
  packaged: boolean;
  /** Started with a data folder of its own. */
  ownProfile: boolean;
  platform: PlatformName;
  windowsStore: boolean;
  execPath: string;
  exists(path: string): boolean;
  inApplicationsFolder(): boolean;
}

export function isInstalledRelease(facts: InstalledReleaseFacts): boolean {
  if (!facts.packaged || facts.ownProfile) return false;
  try {
    if (facts.platform === 'darwin') return facts.inApplicationsFolder();
    if (facts.platform !== 'win32') return false;
    const uninstaller = `Uninstall ${win32.basename(facts.execPath)}`;
    return facts.windowsStore || facts.exists(win32.join(win32.dirname(facts.execPath), uninstaller));
  } catch {
    return false;
  }
}

export function installTypeOf(copy: InstalledCopy & { rootBundle: boolean }): InstallType {
  if (!copy.installed) return 'dev';
  if (copy.platform === 'win32') return copy.windowsStore ? 'msix' : 'nsis';
  if (copy.platform === 'darwin') return copy.rootBundle ? 'mac-managed' : 'mac-dmg';
  return 'dev';
}

export function updatesItself(copy: InstalledCopy): boolean {
  if (!copy.installed) return false;
  if (copy.platform === 'darwin') return !copy.rootInstalled;
  if (copy.platform !== 'win32') return false;
  return copy.windowsStore ? copy.packageFamily !== null : !copy.collectorMoves;
}

export interface MoveOfferFacts {
  platform: PlatformName;
  packaged: boolean;
  ownProfile: boolean;
  installed: boolean;
  execPath: string;
}

/** macOS: a copy run from where it was downloaded offers to move itself; one from a build's output does not. */
export function offersMoveToApplications(facts: MoveOfferFacts): boolean {
  const { platform, packaged, ownProfile, installed, execPath } = facts;
  if (platform !== 'darwin' || !packaged || ownProfile || installed) return false;
  return !/\/release\/mac[^/]*\/[^/]+\.app\//.test(posix.normalize(execPath));
}

export function noUpdatesMessage(copy: InstalledCopy & { packaged: boolean; moveOffered: boolean }): string {
  if (!copy.packaged) return "This is a development build, so it doesn't receive updates.";
  if (copy.moveOffered) return 'Move Larkpin to your Applications folder to receive updates.';
  if (!copy.installed) return 'Only an installed copy of Larkpin receives updates.';
  if (copy.windowsStore || (copy.platform === 'win32' && copy.collectorMoves)) {
    return 'Your organization updates this copy of Larkpin.';
  }
  return "Automatic updates aren't available on this platform.";
}

export function windowsAppUserModelId(copy: InstalledCopy): string | null {
  return copy.platform === 'win32' && copy.installed && !copy.windowsStore ? WINDOWS_APP_ID : null;
}

export function needsTray(platform: PlatformName): boolean {
  return platform !== 'darwin';
}

export type TrayState = 'pending' | 'made' | 'none' | 'hidden';

/** A window that could not be brought back is closed, never hidden. */
export function closeAction(facts: { quitting: boolean; platform: PlatformName; tray: TrayState }) {
  if (facts.quitting) return 'close';
  return needsTray(facts.platform) && facts.tray === 'none' ? 'close' : 'hide';
}

export function launchedHidden({ platform, argv }: { platform: PlatformName; argv: readonly string[] }) {
  const hidden = argv.includes(HIDDEN_LAUNCH_ARG);
  if (platform === 'win32') return hidden;
  return platform === 'darwin' && hidden && argv.includes(MACHINE_START_ARG);
}

/** The program's icons lie beside the main script, in the form that the system takes. */
export function iconFile(base: string, platform: PlatformName): string {
  return `${base}.${platform === 'win32' ? 'ico' : 'png'}`;
}
