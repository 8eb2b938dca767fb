import type { Bounds, Unsubscribe } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { DevtoolsConnection } from './devtools-connection.ts';

/** One browser window as the screen has it. What is read here is what was last heard, without a wait. */
export interface Surface {
  show(activate: boolean): void;
  hide(): void;
  activate(): void;
  restore(): void;
  place(bounds: Bounds): void;
  bounds(): Bounds;
  isMinimized(): boolean;
  isFocused(): boolean;
  onFocused(listener: () => void): Unsubscribe;
  /** Where the screen does not tell which window has the keyboard, its page does. */
  pageHasFocus?(has: boolean): void;
}

export interface SurfaceRequest {
  /** Stands in the new window's title, and in no other's. */
  mark: string;
  browserWindow: number;
  targetId: string;
  bounds: Partial<Bounds> & { width: number; height: number };
  kind?: 'window' | 'dialog' | 'menu';
  /** Width, height and pixels, where windows carry a picture of their own. */
  icon?: number[] | undefined;
  /** The window that this one belongs to and stays above. */
  parent?: Surface | undefined;
}

export interface Surfaces {
  /** Takes over a window that the browser just made and hides it. */
  adopt(request: SurfaceRequest): Promise<Surface>;
  /** Where the pointer is, or null where nobody tells. */
  pointer(): Promise<{ x: number; y: number } | null>;
}

/**
 * For screens where only the browser itself can move its windows: a hidden window is a minimised one there. The
 * focus is followed through the page.
 */
export function createPlainSurfaces(browser: DevtoolsConnection): Surfaces {
  return {
    pointer: async () => null,
    async adopt({ browserWindow: windowId, targetId, bounds: { x = 80, y = 60, width, height } }) {
      const focused = createSignal();
      let bounds: Bounds = { x, y, width, height };
      let shown = false;
      let hasFocus = false;

      const change = (to: object) => browser.send('Browser.setWindowBounds', { windowId, bounds: to });
      /** A window takes a size only in its normal state, so the two go one after the other. */
      async function bringUp(activate: boolean) {
        const { x: left, y: top, width, height } = bounds;
        await change({ windowState: 'normal' });
        await change({ left, top, width, height });
        if (activate) await browser.send('Target.activateTarget', { targetId });
      }
      function show(activate: boolean) {
        shown = true;
        bringUp(activate).catch(() => {});
      }
      return {
        show,
        hide() {
          shown = false;
          change({ windowState: 'minimized' }).catch(() => {});
        },
        activate: () => show(true),
        restore: () => show(true),
        place(to) {
          bounds = to;
          if (shown) show(false);
        },
        bounds: () => bounds,
        isMinimized: () => false,
        isFocused: () => shown && hasFocus,
        onFocused: focused.on,
        pageHasFocus(has) {
          if (has && !hasFocus) focused.emit();
          hasFocus = has;
        },
      };
    },
  };
}
