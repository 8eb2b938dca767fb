/*
 * Gives the page its calls for the app menu's switches, the floating mark and the apps open to
 * desktop control. Calls that change a setting check their input first and answer false without a
 * request when it does not fit. Reads pass the reply through a coercer that supplies neutral
 * values when there is none. The allowances and the icon are sent without waiting, so the page
 * learns nothing of their outcome.
 */
import { type EndListening, requireFunctions } from '../push-listeners.ts';
import { type PageTransport, requestOrNothing, sendWithoutWaiting } from '../transport.ts';
import {
  DEVICE_SWITCH_CHANNELS,
  type DeviceSwitchView,
  deviceSwitchesFrom,
  isDeviceSwitchId,
} from './contract.ts';
import {
  type DesktopControlAppsView,
  desktopControlAppsViewFrom,
  desktopControlAppsWhole,
} from './desktop-control-apps.ts';
import { isMarkTheme, type MarkTheme, markIconFrom, markThemeFrom } from './mark-look.ts';

/** `deviceSwitches` of the page's object: the app menu's switches and what belongs to the floating mark. */
export function createDeviceSwitchesGroup(transport: PageTransport) {
  // Success is exactly `true`: a failed request or any other reply reads as false.
  async function isDone(channel: string, ...values: unknown[]): Promise<boolean> {
    return (await requestOrNothing(transport, channel, ...values)) === true;
  }

  // Anything but `true` withdraws the allowance instead of being ignored: the text 'true' sends
  // false.
  function allow(channel: string, allowed: unknown): void {
    sendWithoutWaiting(transport, channel, allowed === true);
  }

  return {
    async list(): Promise<DeviceSwitchView[]> {
      return deviceSwitchesFrom(await requestOrNothing(transport, DEVICE_SWITCH_CHANNELS.list));
    },

    async set(id: unknown, on: unknown): Promise<boolean> {
      return isDeviceSwitchId(id) && typeof on === 'boolean' && isDone(DEVICE_SWITCH_CHANNELS.set, id, on);
    },

    async markTheme(): Promise<MarkTheme> {
      return markThemeFrom(await requestOrNothing(transport, DEVICE_SWITCH_CHANNELS.markTheme));
    },

    async setMarkTheme(theme: unknown): Promise<boolean> {
      return isMarkTheme(theme) && isDone(DEVICE_SWITCH_CHANNELS.setMarkTheme, theme);
    },

    allowMark: (allowed: unknown) => allow(DEVICE_SWITCH_CHANNELS.allowMark, allowed),

    setMarkIcon(icon: unknown): void {
      // A broken icon is still sent, as null for both looks.
      sendWithoutWaiting(transport, DEVICE_SWITCH_CHANNELS.markIcon, markIconFrom(icon));
    },

    allowDesktopControl: (allowed: unknown) => allow(DEVICE_SWITCH_CHANNELS.allowDesktopControl, allowed),
    allowMarkDialog: (allowed: unknown) => allow(DEVICE_SWITCH_CHANNELS.allowMarkDialog, allowed),

    async desktopControlApps(): Promise<DesktopControlAppsView> {
      return desktopControlAppsViewFrom(
        await requestOrNothing(transport, DEVICE_SWITCH_CHANNELS.desktopControlApps),
      );
    },

    async setDesktopControlApps(rawApps: unknown): Promise<boolean> {
      // An empty list is valid and clears the choice, so only null may stop the request.
      const apps = desktopControlAppsWhole(rawApps);
      return apps !== null && isDone(DEVICE_SWITCH_CHANNELS.setDesktopControlApps, apps);
    },

    /** The notice carries nothing: the page lists the switches again. */
    onChanged(listener: () => void): EndListening {
      // Checked before subscribing, so a bad listener leaves no subscription behind.
      requireFunctions('onChanged(listener) requires a function', listener);
      return transport.subscribe(DEVICE_SWITCH_CHANNELS.changed, () => listener());
    },
  };
}
