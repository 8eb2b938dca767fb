/*
 * Joins the person's stored choices with the organization's policy into one object of getters and
 * setters. Getters read the settings record anew and, where the organization has a say, ask the
 * policy as well; setters save only the person's side, so a choice made under a lock is kept and
 * shows once the lock is gone. Values from the file are checked on reading, and a damaged one
 * falls back to a default. Folder and Bypass settings come from their own factories, which share
 * the same record.
 */
import { dirname, join } from 'node:path';
import { type MarkTheme, markThemeFrom } from '../../bridge/device-switches/mark-look.ts';
import { markScaleFrom } from '../../bridge/floating-mark/mark-scale.ts';
import { shortcutFrom } from '../../bridge/floating-mark/shortcut.ts';
import type { JsonRecord } from '../../foundation/files/json-file-store.ts';
import { isFiniteNumber, isRecord } from '../../foundation/text/value-guards.ts';
import type { CommandsMode } from '../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { policyHeld, policyOrHeld } from '../../policy/policy-views.ts';
import { createBypassSettings } from './settings-bypass.ts';
import { type DesktopControlSetting, desktopControlFrom } from './settings-desktop-control.ts';
import { createFolderSettings } from './settings-folders.ts';
import { createSettingsRecord } from './settings-record.ts';

export interface DeviceSettingsDeps {
  /** `device-settings.json` in the app's data folder. */
  file: string;
  /** The organization's policy in force. */
  policy: () => DevicePolicy | null | undefined;
  log(line: string): void;
}

/**
 * What the person decided about this computer as a device of the assistant. The files are the state: every read
 * goes to the disk, a setter answers whether its change was saved, and nobody is told of it.
 */
export function createDeviceSettings({ file, policy, log }: DeviceSettingsDeps) {
  const record = createSettingsRecord({ file, log });
  // Asked again on each use, so a new policy counts from the next call on.
  const managed = () => policyOrHeld(policy);
  const stored = (field: string): unknown => record.read()[field];
  const save = (change: JsonRecord) => record.save(() => change);
  // Anything but a stored false counts as on, a missing or damaged value too; the twin below needs
  // a stored true.
  const onUnlessOff = (field: string) => stored(field) !== false;
  const onlyIfOn = (field: string) => stored(field) === true;

  // An empty change is enough, because every save leaves this field out. Without the check each
  // start would write the file.
  if (stored('outsideApprovals') !== undefined) save({});

  /** The person's own choice. */
  function chosen(): boolean {
    const commands = stored('commands');
    // Stricter than `onUnlessOff`: a value that is neither missing nor true, such as text, keeps
    // commands off.
    return commands === undefined || commands === true;
  }

  // The policy can only close commands; it cannot open them against the person's choice.
  const locked = () => managed().commands === 'off';
  // Here the lock works the other way: the policy can force the start at sign-in but not forbid
  // it.
  const startAtSignInLocked = () => managed().startAtSignIn === 'on';
  const notifications = () => onUnlessOff('notifications');
  // A kind without a stored switch gives undefined, which is not false, so it is on.
  const notificationEvent = (kind: string) => eventSwitches(stored('notificationEvents')).get(kind) !== false;

  return {
    chosen,
    locked,
    policyUnread: () => policyHeld(managed()),
    commands: (): CommandsMode => (!locked() && chosen() ? 'on' : 'off'),
    setCommands: (on: boolean) => save({ commands: on }),

    startAtSignIn: () => startAtSignInLocked() || onUnlessOff('startAtSignIn'),
    startAtSignInLocked,
    setStartAtSignIn: (on: boolean) => save({ startAtSignIn: on }),

    notifications,
    setNotifications: (on: boolean) => save({ notifications: on }),
    notificationEvent,
    notificationsFor: (kind: string) => notifications() && notificationEvent(kind),
    // Works on the stored map so that the other kinds keep their switches; entries that are not
    // booleans are lost with this save.
    setNotificationEvent: (kind: string, on: boolean) =>
      record.save(({ notificationEvents }) => ({
        notificationEvents: Object.fromEntries(eventSwitches(notificationEvents).set(kind, on)),
      })),

    keepAwake(): boolean {
      const { keepAwake } = managed();
      // The policy decides in both directions; only when it is silent does the person's choice
      // count, with on as the default.
      return keepAwake === undefined ? onUnlessOff('keepAwake') : keepAwake === 'on';
    },
    keepAwakeLocked: () => managed().keepAwake !== undefined,
    setKeepAwake: (on: boolean) => save({ keepAwake: on }),
    keepAwakeOffered: () => onlyIfOn('keepAwakeOffered'),
    setKeepAwakeOffered: () => save({ keepAwakeOffered: true }),

    trayIntroduced: () => onlyIfOn('trayIntroduced'),
    setTrayIntroduced: () => save({ trayIntroduced: true }),

    floatingMark: () => onlyIfOn('floatingMark'),
    setFloatingMark: (on: boolean) => save({ floatingMark: on }),
    floatingMarkPosition: () => pointFrom(stored('floatingMarkPosition')),
    // Rounded to whole numbers before saving: 10.6 and -3.5 become 11 and -3.
    setFloatingMarkPosition: ({ x, y }: Point) =>
      save({ floatingMarkPosition: { x: Math.round(x), y: Math.round(y) } }),
    floatingMarkTheme: () => markThemeFrom(stored('floatingMarkTheme')),
    setFloatingMarkTheme: (theme: MarkTheme) => save({ floatingMarkTheme: markThemeFrom(theme) }),
    floatingMarkScale: () => markScaleFrom(stored('floatingMarkScale')),
    // The same function runs on saving and on reading, so a value changed in the file is brought
    // into line too.
    setFloatingMarkScale: (scale: number) => save({ floatingMarkScale: markScaleFrom(scale) }),
    floatingMarkShortcut: () => shortcutFrom(stored('floatingMarkShortcut')),
    setFloatingMarkShortcut: (shortcut: string | null) =>
      save({ floatingMarkShortcut: shortcutFrom(shortcut) }),

    desktopControl: () => desktopControlFrom(stored('desktopControl')),
    // The field is rebuilt from the two parts given, so the wish to watch has to be carried over
    // by hand or it would be lost.
    setDesktopControl: ({ enabled, policy: { apps } }: DesktopControlSetting) =>
      record.save(({ desktopControl }) => ({
        desktopControl: { enabled, apps, ...(isWatched(desktopControl) && { watch: true }) },
      })),
    desktopWatch: () => isWatched(stored('desktopControl')),
    // Spreads the stored object as it is, so the apps survive, including entries that cannot be
    // read.
    setDesktopWatch: (on: boolean) =>
      record.save(({ desktopControl }) => ({
        desktopControl: { ...(isRecord(desktopControl) && desktopControl), watch: on },
      })),

    ...createFolderSettings(record),
    ...createBypassSettings({
      record,
      revocationsFile: join(dirname(file), 'device-revocations.json'),
      log,
    }),
  };
}

export type DeviceSettings = ReturnType<typeof createDeviceSettings>;

export interface Point {
  x: number;
  y: number;
}

function pointFrom(value: unknown): Point | null {
  if (!isRecord(value)) return null;
  const { x, y } = value;
  // Both coordinates must be usable; half a point counts as none.
  return isFiniteNumber(x) && isFiniteNumber(y) ? { x, y } : null;
}

/** The kinds of notice that the person switched on or off. */
function eventSwitches(value: unknown): Map<string, boolean> {
  const entries = isRecord(value) ? Object.entries(value) : [];
  // Dropped entries count as never switched, which leaves their kinds on.
  return new Map(entries.filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean'));
}

/** Read apart from the apps: a broken list of apps does not end the person's wish to see what happens. */
const isWatched = (desktopControl: unknown) => isRecord(desktopControl) && desktopControl.watch === true;
