import type { AppWindow } from '../../platform/contract.ts';

/** Keeps windows out of sight until the person asks for the app, and what they have to say until then. */
export function createRevealHold() {
  const held = new WeakSet<AppWindow>();
  const deferred = new WeakMap<AppWindow, (() => void)[]>();

  function release(window: AppWindow): void {
    held.delete(window);
    const waiting = deferred.get(window) ?? [];
    deferred.delete(window);
    for (const run of waiting) run();
  }

  return {
    hide(window: AppWindow) {
      held.add(window);
      if (!window.isDestroyed()) window.hide();
    },
    /** For a window that was made hidden and stays so. */
    hold: (window: AppWindow) => void held.add(window),
    release,
    whenVisible(window: AppWindow, run: () => void) {
      if (held.has(window)) deferred.set(window, [...(deferred.get(window) ?? []), run]);
      else run();
    },
    reveal(window: AppWindow) {
      if (!held.has(window) && !window.isDestroyed() && !window.isVisible()) window.show();
    },
    /** Without a tray there is no way back to a hidden window: every held one is shown. */
    trayUnavailable(windows: readonly AppWindow[]) {
      for (const window of windows) {
        if (!held.has(window)) continue;
        held.delete(window);
        if (!window.isDestroyed() && !window.isVisible()) window.show();
        release(window);
      }
    },
  };
}

export type RevealHold = ReturnType<typeof createRevealHold>;
