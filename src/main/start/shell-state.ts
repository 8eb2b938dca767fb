import type { AppWindow, PlatformName, Tray } from '../../platform/contract.ts';
import { hasUsableWindow } from '../window/usable-windows.ts';
import { closeAction, launchedHidden, type TrayState } from './install-kind.ts';

export type Presence = 'full' | 'collector';

export interface ShellStateDeps {
  platform: PlatformName;
  argv: readonly string[];
  allWindows(): readonly AppWindow[];
}

/** What the window, the quit, the tray and the presence must agree on. */
export function createShellState({ platform, argv, allWindows }: ShellStateDeps) {
  const state = {
    /** Closing a window now ends it. */
    quitting: false,
    /** The account logs off: nothing may be installed on the way out. */
    sessionEnding: false,
    /** The first window of a hidden start stays out of sight. */
    hiddenStartPending: launchedHidden({ platform, argv }),
    /** The person started the app again by hand. */
    personLaunched: false,
    tray: null as Tray | null,
    trayState: 'pending' as TrayState,
    /** Null until the organization's policy has been read. */
    presence: null as Presence | null,
    /** Windows that are not the workspace's: floating ones and notices. */
    otherWindows: new Set<AppWindow>(),

    /** The workspace windows, in the order in which they were made. */
    appWindows: () => allWindows().filter(window => !state.otherWindows.has(window)),
    hasUsableWindow: () => hasUsableWindow(state.appWindows()),
    closeAction: () => closeAction({ quitting: state.quitting, platform, tray: state.trayState }),
  };
  return state;
}

export type ShellState = ReturnType<typeof createShellState>;
