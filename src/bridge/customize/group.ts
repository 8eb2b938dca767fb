/*
 * Turns the page's calls about customization into requests over the transport and gives back
 * coerced answers. Values from the page first pass a rebuild or a guard; when that fails, the
 * caller gets CUSTOMIZE_UNAVAILABLE and no request is made. What passes goes through `ask`, which
 * sends it and shapes the reply into the method's type. The group holds nothing but the transport.
 */
import { isBridgeFolderRoot } from '../files/contract.ts';
import { type PageTransport, requestOrNothing } from '../transport.ts';
import {
  coerceCustomizeDone,
  coerceCustomizeFolderAdded,
  coerceCustomizeFolders,
  coerceCustomizeList,
  coerceCustomizeText,
} from './answers.ts';
import {
  CUSTOMIZE_CHANNELS,
  CUSTOMIZE_UNAVAILABLE,
  type CustomizeDone,
  type CustomizeFolder,
  type CustomizeFolderAdded,
  type CustomizeList,
  type CustomizeText,
  rebuildCustomizeDelete,
  rebuildCustomizePath,
  rebuildCustomizeScope,
  rebuildCustomizeWrite,
} from './contract.ts';

/** `customize` of the page's object. */
export function createCustomizeGroup(transport: PageTransport) {
  // The coercer also receives what `requestOrNothing` yields when a request fails, so each one
  // passed here has to turn a non-answer into a valid T.
  async function ask<T>(coerce: (answer: unknown) => T, channel: string, ...values: unknown[]): Promise<T> {
    return coerce(await requestOrNothing(transport, channel, ...values));
  }

  return {
    async folders(): Promise<CustomizeFolder[]> {
      return ask(coerceCustomizeFolders, CUSTOMIZE_CHANNELS.folders);
    },

    async list(rawScope: unknown): Promise<CustomizeList> {
      const scope = rebuildCustomizeScope(rawScope);
      return scope ? ask(coerceCustomizeList, CUSTOMIZE_CHANNELS.list, scope) : CUSTOMIZE_UNAVAILABLE;
    },

    async read(rawScope: unknown, rawPath: unknown): Promise<CustomizeText> {
      // Scope and path are checked as a pair, and the rebuilt pair is what gets sent, not the
      // page's own values.
      const item = rebuildCustomizePath(rawScope, rawPath);
      if (!item) return CUSTOMIZE_UNAVAILABLE;
      return ask(coerceCustomizeText, CUSTOMIZE_CHANNELS.read, item.scope, item.path);
    },

    async write(rawScope: unknown, rawTarget: unknown, rawText: unknown): Promise<CustomizeDone> {
      const write = rebuildCustomizeWrite(rawScope, rawTarget, rawText);
      if (!write) return CUSTOMIZE_UNAVAILABLE;
      return ask(coerceCustomizeDone, CUSTOMIZE_CHANNELS.write, write.scope, write.target, write.text);
    },

    async delete(rawScope: unknown, rawPath: unknown): Promise<CustomizeDone> {
      const item = rebuildCustomizeDelete(rawScope, rawPath);
      if (!item) return CUSTOMIZE_UNAVAILABLE;
      return ask(coerceCustomizeDone, CUSTOMIZE_CHANNELS.delete, item.scope, item.path);
    },

    /** Folders picked lately that are not the person's yet: the only ones that `addRecent` takes. */
    async recent(): Promise<CustomizeFolder[]> {
      return ask(coerceCustomizeFolders, CUSTOMIZE_CHANNELS.recent);
    },

    async addRecent(root: unknown): Promise<CustomizeFolderAdded> {
      // The root is sent as it came, so this guard must run before `ask`.
      if (!isBridgeFolderRoot(root)) return CUSTOMIZE_UNAVAILABLE;
      return ask(coerceCustomizeFolderAdded, CUSTOMIZE_CHANNELS.addRecent, root);
    },

    // Takes nothing from the page, and its answer has the same shape as that of `addRecent`.
    async browse(): Promise<CustomizeFolderAdded> {
      return ask(coerceCustomizeFolderAdded, CUSTOMIZE_CHANNELS.browse);
    },

    async remove(root: unknown): Promise<CustomizeDone> {
      if (!isBridgeFolderRoot(root)) return CUSTOMIZE_UNAVAILABLE;
      return ask(coerceCustomizeDone, CUSTOMIZE_CHANNELS.remove, root);
    },
  };
}
