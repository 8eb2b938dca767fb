/** The person's apps, as the assistant may use them: what an executor asks of the main process and hears from it. */

export const DESKTOP_SWITCH_NAMES = ['desktop_control', 'show_bixle'] as const;
export type DesktopSwitchName = (typeof DESKTOP_SWITCH_NAMES)[number];

/** Fields typed unknown come from the assistant as they are; who carries out the request judges them. */
export type DesktopRequest =
  | { op: 'list_windows' }
  | { op: 'read_window'; windowId: string; screenshot: boolean; menus?: true; session?: string }
  | { op: 'press'; windowId: string; token: string }
  | { op: 'type'; windowId: string; text: unknown }
  | { op: 'key'; windowId: string; key: unknown; shift: unknown }
  | { op: 'click'; windowId: string; x: unknown; y: unknown; session?: string }
  | { op: 'request_app'; app: string; session: string }
  | { op: 'request_switch'; switch: DesktopSwitchName; session: string };

export interface DesktopWindow {
  windowId: string;
  app: string;
  title: string;
  /** Only for a window that the person must bring back. */
  reach?: 'hidden' | 'elsewhere';
}

export type DesktopAnswer =
  | { ok: true; windows: DesktopWindow[] }
  | { ok: true; allowed: string; already?: boolean }
  | { ok: true; switched: DesktopSwitchName; already?: boolean; apps?: string[] }
  | {
      ok: true;
      window: DesktopWindow;
      elements: unknown[];
      truncated: boolean;
      screenshot?: { mimeType: string; dataBase64: string };
    }
  /** To questions of the app itself; these never reach the assistant. */
  | { ok: true; open: unknown[] }
  | { ok: true; permitted: boolean };

export interface DesktopRefusal {
  ok: false;
  refusal: string;
  code: string;
}

/** What the assistant is told each turn; it is offered the desktop's tools only while `state` is "on". */
export interface DesktopControlState {
  state: 'on' | 'off' | 'unavailable';
  reason?: string;
  /** Names of the allowed apps. */
  apps?: string[];
  /** The person can be asked to turn desktop control on. */
  ask?: true;
  /** Other switches that the assistant may ask for now. */
  asks?: DesktopSwitchName[];
}

export const DESKTOP_CONTROL_OFF: DesktopRefusal = {
  ok: false,
  refusal: 'Desktop control is off on this computer. The person can turn it on in the Vell settings.',
  code: 'off',
};
export const DESKTOP_CONTROL_CANCELLED: DesktopRefusal = {
  ok: false,
  refusal: 'The call was stopped before anything was pressed.',
  code: 'cancelled',
};
