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
    async adopt({ browserWindow: windowId, bounds: { x = 80, y = 60, width, height } }) {
      const focused = createSignal();
      let bounds: Bounds = { x, y, width, height };
      let shown = false;

      /** A window takes a size only in its normal state, so the two go one after the other. */
      function change(windowState: 'normal' | 'minimized') {
        const to = (bounds: object) => browser.send('Browser.setWindowBounds', { windowId, bounds });
        const { x: left, y: top, width, height } = bounds;
        void to({ windowState })
          .then(async () => {
            if (windowState === 'normal') await to({ left, top, width, height });
          })
          .catch(() => {});
      }
      function show() {
        shown = true;
        change('normal');
      }
      return {
        show,
        hide() {
          shown = false;
          change('minimized');
        },
        activate: show,
        restore: show,
        place(to) {
          bounds = to;
          if (shown) change('normal');
        },
        bounds: () => bounds,
        isMinimized: () => false,
        isFocused: () => shown,
        onFocused: focused.on,
      };
    },
  };
}
