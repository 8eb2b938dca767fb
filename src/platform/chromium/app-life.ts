import type { AppProcess, Cancellable, Windows } from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';

export interface AppLifeDeps {
  windows: Windows;
  onAllWindowsClosed(listener: () => void): void;
  /** Then nobody closed the windows: the app hears of its browser instead. */
  isBrowserLost(): boolean;
  /** A window or its page kept itself open. */
  onCloseRefused(listener: () => void): void;
  /** Ends the browser in order, so that its stores are complete. */
  closeBrowser(): Promise<void>;
  /** Ends the browser without a wait. */
  dropBrowser(): void;
  endProcess(code: number): void;
}

type Life = Pick<
  AppProcess,
  'exit' | 'quit' | 'onBeforeQuit' | 'onWillQuit' | 'onQuitRefused' | 'onAllWindowsClosed'
>;

/** The order in which the app ends: asked, windows closed, the last work done, the browser, the process. */
export function createAppLife(deps: AppLifeDeps): Life {
  const { windows, closeBrowser, dropBrowser, endProcess } = deps;
  const beforeQuit = createSignal<[Cancellable]>();
  const willQuit = createSignal();
  const quitRefused = createSignal();
  const allWindowsClosed = createSignal();
  let state: 'running' | 'closing windows' | 'ending' = 'running';

  deps.onAllWindowsClosed(() => {
    if (state === 'closing windows') void end();
    else if (state === 'running' && !deps.isBrowserLost()) allWindowsClosed.emit();
  });
  deps.onCloseRefused(() => {
    if (state !== 'closing windows') return;
    state = 'running';
    quitRefused.emit();
  });

  function quit() {
    if (state !== 'running' || emitCancellable(beforeQuit, {})) return;
    state = 'closing windows';
    const open = windows.all();
    if (open.length === 0) void end();
    for (const window of open) {
      // The first window that stays ends the quit for all that follow. Read anew: closing changes it.
      if ((state as string) !== 'closing windows') return;
      if (!window.isDestroyed()) window.close();
    }
  }

  async function end() {
    state = 'ending';
    willQuit.emit();
    await closeBrowser();
    endProcess(0);
  }

  return {
    quit,
    exit(code) {
      state = 'ending';
      dropBrowser();
      endProcess(code);
    },
    onBeforeQuit: beforeQuit.on,
    onWillQuit: willQuit.on,
    onQuitRefused: quitRefused.on,
    onAllWindowsClosed: allWindowsClosed.on,
  };
}
