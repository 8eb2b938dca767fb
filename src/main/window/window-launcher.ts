export interface WindowLauncherDeps {
  createWindow(): void;
  hasWindow(): boolean;
}

/** Decides when a main window may open: at the end of the start, and later only when none is left. */
export function createWindowLauncher({ createWindow, hasWindow }: WindowLauncherDeps) {
  let starting = true;

  return {
    /** The start's last step. The report may be slow: the window does not wait for it. */
    launch<T>(startReport: () => T | PromiseLike<T>): Promise<T> {
      const report = new Promise<T>(resolve => resolve(startReport()));
      report.catch(() => {});
      try {
        createWindow();
      } finally {
        starting = false;
      }
      return report;
    },
    onActivate() {
      if (!starting && !hasWindow()) createWindow();
    },
    /** The start ended without a window. */
    settle() {
      starting = false;
    },
  };
}
