/*
 * Asks over the transport whether the extension is installed and coerces the reply, so a failed
 * request or an unlisted answer reads as "unknown".
 */
import { type PageTransport, requestOrNothing } from '../transport.ts';
import { BROWSER_EXTENSION_CHANNELS, coerceExtensionInstall, type ExtensionInstall } from './contract.ts';

/** `browserExtension` of the page's object. */
export function createBrowserExtensionGroup(transport: PageTransport) {
  return {
    async installed(): Promise<ExtensionInstall> {
      return coerceExtensionInstall(await requestOrNothing(transport, BROWSER_EXTENSION_CHANNELS.installed));
    },
  };
}
