import type { AppWindow, PlatformName, StyleSheetHandle } from '../../platform/contract.ts';
import { buildDragRegionCss, buildUnownedPageResetCss } from './window-styles.ts';

export interface PageStylesDeps {
  window: AppWindow;
  platform: PlatformName;
  /** The page's header takes the place of the system's title bar. */
  pageIsTitleBar: boolean;
  isOwnedPage(url: string): boolean;
  isCurrent(generation: number): boolean;
}

/**
 * The style sheets that the window adds to its pages: the app's own pages move the window by their header,
 * others not at all. A sheet that arrives in a newer document than it was meant for is taken out again.
 */
export function createPageStyles({
  window,
  platform,
  pageIsTitleBar,
  isOwnedPage,
  isCurrent,
}: PageStylesDeps) {
  const { contents } = window;
  let dragRegion: StyleSheetHandle | null = null;
  let reset: { handle: StyleSheetHandle; generation: number } | null = null;
  let resetUnderWay: { generation: number; done: Promise<void> } | null = null;

  function ensureUnownedPageReset(url: string, generation: number): Promise<void> {
    if (isOwnedPage(url) || !isCurrent(generation) || reset?.generation === generation) {
      return Promise.resolve();
    }
    if (resetUnderWay?.generation === generation) return resetUnderWay.done;
    const insertion = { generation, done: insertReset(generation).catch(() => {}) };
    resetUnderWay = insertion;
    return insertion.done.finally(() => {
      if (resetUnderWay === insertion) resetUnderWay = null;
    });
  }

  async function insertReset(generation: number): Promise<void> {
    const handle = await contents.insertStyleSheet(buildUnownedPageResetCss());
    if (!isCurrent(generation) || isOwnedPage(contents.url())) return remove(handle);
    const earlier = reset?.handle;
    reset = { handle, generation };
    if (earlier !== undefined && earlier !== handle) await remove(earlier);
  }

  /** Styles a finished document; false when another one took its place meanwhile. */
  async function style(url: string, generation: number): Promise<boolean> {
    const owned = isOwnedPage(url);
    if (!owned) await ensureUnownedPageReset(url, generation);
    if (!isCurrent(generation)) return false;

    const outdated = dragRegion;
    dragRegion = null;
    if (outdated !== null) await remove(outdated);
    if (!isCurrent(generation)) return false;
    if (!owned) return true;

    const oldReset = reset;
    reset = null;
    if (oldReset) await remove(oldReset.handle);
    if (!isCurrent(generation)) return false;

    if (!pageIsTitleBar) return true;
    const handle = await contents.insertStyleSheet(buildDragRegionCss(platform)).catch(() => null);
    if (!isCurrent(generation)) {
      if (handle !== null) await remove(handle);
      return false;
    }
    dragRegion = handle;
    return true;
  }

  async function remove(handle: StyleSheetHandle): Promise<void> {
    await contents.removeStyleSheet(handle).catch(() => {});
  }

  return { ensureUnownedPageReset, style };
}
