import { firstUnits, isOneOf, membersOf } from '../plain-data.ts';

/** What the workspace page and the main process say about the app menu's switches and the floating mark. */
export const DEVICE_SWITCH_CHANNELS = {
  list: 'corvanta:device-switches:list',
  set: 'corvanta:device-switches:set',
  markTheme: 'corvanta:device-switches:mark-theme',
  setMarkTheme: 'corvanta:device-switches:set-mark-theme',
  allowMark: 'corvanta:device-switches:allow-mark',
  markIcon: 'corvanta:device-switches:mark-icon',
  allowDesktopControl: 'corvanta:device-switches:allow-desktop-control',
  allowMarkDialog: 'corvanta:device-switches:allow-mark-dialog',
  desktopControlApps: 'corvanta:device-switches:desktop-control-apps',
  setDesktopControlApps: 'corvanta:device-switches:set-desktop-control-apps',
  changed: 'corvanta:device-switches:changed',
} as const;

const MAX_LABEL_CHARS = 120;

/** Every switch that pages see, in order, and whether turning it on lets the assistant reach more. */
export const WIDENS_ACCESS = {
  commands: true,
  'start-at-sign-in': true,
  notifications: false,
  'notify-finished': false,
  'notify-failed': false,
  'notify-needs-you': false,
  'keep-awake': false,
  // Its cards show the start of each reply over other apps, where a screen share sees it.
  'floating-mark': true,
  'desktop-control': true,
  // A border and a word over an app that the person allowed already.
  'desktop-watch': false,
} as const;

export type DeviceSwitchId = keyof typeof WIDENS_ACCESS;
export const DEVICE_SWITCH_IDS = Object.keys(WIDENS_ACCESS) as DeviceSwitchId[];
/** Turning one of these on from a page needs the person's own yes. */
export const WIDENING_DEVICE_SWITCHES: ReadonlySet<DeviceSwitchId> = new Set(
  DEVICE_SWITCH_IDS.filter(id => WIDENS_ACCESS[id]),
);

export function isDeviceSwitchId(value: unknown): value is DeviceSwitchId {
  return isOneOf(DEVICE_SWITCH_IDS, value);
}

export function notificationSwitchId<Kind extends 'finished' | 'failed' | 'needs-you'>(
  kind: Kind,
): `notify-${Kind}` {
  return `notify-${kind}`;
}

/** One switch of the app menu as a page sees it. */
export interface DeviceSwitchView {
  id: DeviceSwitchId;
  /** Behind the labels of the submenus that hold it. */
  label: string;
  on: boolean;
  enabled: boolean;
}

export function deviceSwitchesFrom(value: unknown): DeviceSwitchView[] {
  if (!Array.isArray(value)) return [];
  const switches = new Map<DeviceSwitchId, DeviceSwitchView>();
  for (const entry of value) {
    const { id, label, on, enabled } = membersOf(entry, 'id', 'label', 'on', 'enabled') ?? {};
    if (!isDeviceSwitchId(id) || switches.has(id)) continue;
    if (typeof label !== 'string' || label.trim() === '') continue;
    if (typeof on !== 'boolean' || typeof enabled !== 'boolean') continue;
    switches.set(id, { id, label: firstUnits(label, MAX_LABEL_CHARS), on, enabled });
  }
  return [...switches.values()];
}
