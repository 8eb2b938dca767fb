/*
 * Creates the tray icon at startup and notes in the shared startup state whether that worked. A
 * tray gets a tooltip, a menu and, outside macOS, a click handler; Windows may also show a
 * one-time balloon. Without a tray, a platform that needs one has its hidden start called off and
 * its held windows handed back. A start by the machine shows no balloon itself but leaves a
 * callback in the state for the person's own launch.
 */
import { failureClass } from '../../foundation/text/failures.ts';
import type { MenuItem, PlatformName, Tray } from '../../platform/contract.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { logWarning } from '../log.ts';
import { MACHINE_START_ARG, needsTray } from '../start/install-kind.ts';
import { APP_DISPLAY_NAME, type Startup } from '../start/startup.ts';

const TRAY_INTRO = {
  title: 'Larkpin runs in the system tray',
  content:
    "Larkpin keeps running when you close the window. Click its icon in the system tray to open it again, or right-click it to quit. Don't see it? Select ^ next to the clock.",
};

export interface TrayDeps {
  startup: Pick<Startup, 'platform' | 'state' | 'revealHold' | 'installedCopy' | 'icon'>;
  settings: Pick<DeviceSettings, 'notifications' | 'trayIntroduced' | 'setTrayIntroduced'>;
  /** Brings the app forward. */
  open(): void;
}

/** Puts the app's icon into the tray; where there is none, no window may stay hidden. */
export async function showTray({ startup, settings, open }: TrayDeps): Promise<void> {
  const { platform, state, revealHold, installedCopy, icon } = startup;
  const { app } = platform;
  const tray = await createTray(() => platform.tray.create(icon('tray')));
  state.trayState = tray ? 'made' : 'none';
  if (!tray) {
    // Where the platform can do without a tray, a hidden start stays as it is.
    if (!needsTray(app.platform)) return;
    state.hiddenStartPending = false;
    return revealHold.trayUnavailable(state.appWindows());
  }
  tray.setToolTip(APP_DISPLAY_NAME);
  tray.setContextMenu(trayMenu({ open, quit: () => app.quit() }));
  // On macOS the icon gets no click handler, so the app is opened through the menu's first item.
  if (app.platform !== 'darwin') tray.onClick(open);

  const introduce = (machineStart: boolean) => {
    // The settings are read anew at each call: once the balloon was shown, a later call sees
    // `introduced` as true and stops.
    const facts = {
      platform: app.platform,
      installed: installedCopy.installed,
      introduced: settings.trayIntroduced(),
      notifications: settings.notifications(),
      machineStart,
    };
    if (!shouldIntroduceTray(facts)) return;
    tray.displayBalloon(TRAY_INTRO);
    settings.setTrayIntroduced();
  };
  const machineStart = app.argv.includes(MACHINE_START_ARG);
  // Passes false where this start has true, so that only the other conditions still decide about
  // the balloon.
  if (machineStart) state.introduceOnOwnLaunch = () => introduce(false);
  introduce(machineStart);
}

export function trayMenu({ open, quit }: { open(): void; quit(): void }): MenuItem[] {
  return [{ label: 'Open Vell', click: open }, { type: 'separator' }, { label: 'Quit Larkpin', click: quit }];
}

async function createTray(make: () => Promise<Tray>): Promise<Tray | null> {
  try {
    // The await matters: without it a rejected promise would leave the try block uncaught, and
    // showTray would fail instead of taking its branch for a missing tray.
    return await make();
  } catch (error) {
    logWarning(`the tray icon was not created: ${failureClass(error)}`);
    return null;
  }
}

export interface IntroductionFacts {
  platform: PlatformName;
  installed: boolean;
  introduced: boolean;
  notifications: boolean;
  machineStart: boolean;
}

/** Windows hides new icons behind an arrow: the person is told once where the app has gone. */
export function shouldIntroduceTray(facts: IntroductionFacts): boolean {
  const { platform, installed, introduced, notifications, machineStart } = facts;
  return platform === 'win32' && installed && !introduced && notifications && !machineStart;
}
