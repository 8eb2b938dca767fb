import type { MenuItem, PlatformName, Tray, TrayMaker } from '../../platform/contract.ts';
import { logWarning } from '../log.ts';
import { needsTray } from '../start/install-kind.ts';
import type { ShellState } from '../start/shell-state.ts';
import type { RevealHold } from '../window/reveal-hold.ts';

const TRAY_INTRO = {
  title: 'Larkpin runs in the system tray',
  content:
    "Larkpin keeps running when you close the window. Click its icon in the system tray to open it again, or right-click it to quit. Don't see it? Select ^ next to the clock.",
};

export interface TrayActions {
  open(): void;
  quit(): void;
}

/** The icon's own menu. The device switches stand between the two separators. */
export function trayMenu({ open, quit }: TrayActions, switches: readonly MenuItem[] = []): MenuItem[] {
  const separator: MenuItem = { type: 'separator' };
  return [
    { label: 'Open Vell', click: open },
    separator,
    ...(switches.length > 0 ? [...switches, separator] : []),
    { label: 'Quit Larkpin', click: quit },
  ];
}

export interface TrayDeps extends TrayActions {
  maker: TrayMaker;
  platform: PlatformName;
  state: ShellState;
  revealHold: RevealHold;
  iconPath: string;
  toolTip: string;
  introduction: IntroductionFacts & { record(): void };
}

/** Puts the app's icon into the tray; where there is none, no window may stay hidden. */
export async function showTray(deps: TrayDeps): Promise<void> {
  const { platform, state, revealHold } = deps;
  const tray = await createTray(deps);
  state.tray = tray;
  state.trayState = tray ? 'made' : 'none';
  if (!tray) {
    if (needsTray(platform)) revealHold.trayUnavailable(state.appWindows());
    return;
  }
  tray.setToolTip(deps.toolTip);
  tray.setContextMenu(trayMenu(deps));
  if (platform !== 'darwin') tray.onClick(deps.open);
  if (!shouldIntroduceTray(platform, deps.introduction)) return;
  tray.displayBalloon(TRAY_INTRO);
  deps.introduction.record();
}

async function createTray({ maker, iconPath }: TrayDeps): Promise<Tray | null> {
  try {
    return await maker.create(iconPath);
  } catch (error) {
    logWarning(`the tray icon was not created: ${error instanceof Error ? error.name : 'error'}`);
    return null;
  }
}

export interface IntroductionFacts {
  installed: boolean;
  introduced: boolean;
  notifications: boolean;
  machineStart: boolean;
}

/** Windows hides new icons behind an arrow: the person is told once where the app has gone. */
export function shouldIntroduceTray(platform: PlatformName, facts: IntroductionFacts): boolean {
  const { installed, introduced, notifications, machineStart } = facts;
  return platform === 'win32' && installed && !introduced && notifications && !machineStart;
}
