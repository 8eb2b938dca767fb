import { isOneOf } from '../plain-data.ts';

/** Whether the browser extension is installed in one of the person's browsers. */
export const BROWSER_EXTENSION_CHANNELS = { installed: 'corvanta:browser-extension:installed' } as const;

/** "disabled" wherever it was found; "unknown" when a browser could not be read. */
export const EXTENSION_INSTALLS = ['installed', 'disabled', 'not-installed', 'unknown'] as const;
export type ExtensionInstall = (typeof EXTENSION_INSTALLS)[number];

export function coerceExtensionInstall(value: unknown): ExtensionInstall {
  return isOneOf(EXTENSION_INSTALLS, value) ? value : 'unknown';
}
