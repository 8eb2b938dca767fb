import type { AppWindow } from '../../platform/contract.ts';

/** A window whose state cannot be read may still be there, so it counts. */
export function hasUsableWindow(windows: readonly AppWindow[]): boolean {
  return windows.some(window => isDestroyed(window) !== true);
}

export function firstUsableWindow(windows: readonly AppWindow[]): AppWindow | null {
  return (
    windows.find(window => isDestroyed(window) === false) ??
    windows.find(window => isDestroyed(window) === null) ??
    null
  );
}

/** Restores, shows and focuses the window; false when it is gone. */
export function focusExistingWindow(window: AppWindow | null): boolean {
  if (!window) return false;
  try {
    if (window.isDestroyed()) return false;
    if (window.isMinimized()) window.restore();
    if (window.isDestroyed()) return false;
    window.show();
    if (window.isDestroyed()) return false;
    window.focus();
    return true;
  } catch {
    return false;
  }
}

function isDestroyed(window: AppWindow): boolean | null {
  try {
    return window.isDestroyed();
  } catch {
    return null;
  }
}
