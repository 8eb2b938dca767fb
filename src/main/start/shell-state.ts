import type { AppWindow, PlatformName } from '../../platform/contract.ts';
import { hasUsableWindow } from '../window/usable-windows.ts';
import { closeAction, launchedHidden, type TrayState } from './install-kind.ts';

export type Presence = 'full' | 'collector';

export interface ShellStateDeps {
  platform: PlatformName;
  argv: readonly string[];
  appWindows(): readonly AppWindow[];
}

/** What the window, the quit, the tray and the presence must agree on. */
export function createShellState({ platform, argv, appWindows }: ShellStateDeps) {
  const state = {
    /** Closing a window now ends it. */
    quitting: false,
    /** The first window of a hidden start stays out of sight. */
    hiddenStartPending: launchedHidden({ platform, argv }),
    trayState: 'pending' as TrayState,
    /** Left by a start that nobody asked for: tells of the tray once the person starts the app themselves. */
    introduceOnOwnLaunch: null as (() => void) | null,
    /** Null until the organization's policy has been read. */
    presence: null as Presence | null,

    /** The workspace windows, in the order in which they were made. */
    appWindows,
    hasUsableWindow: () => hasUsableWindow(appWindows()),
    closeAction: () => closeAction({ quitting: state.quitting, platform, tray: state.trayState }),
  };
  return state;
}

export type ShellState = ReturnType<typeof createShellState>;
