/*
 * Creates the app's main window and decides what a request to open it does. An existing usable
 * window is brought forward, and otherwise the launcher is asked for another under a guard that
 * reports failures. The launcher also serves the start of the app through `launch` and `settle`,
 * so both ways share one launcher.
 */
import { join } from 'node:path';
import { LOOPBACK_ORIGIN } from '../../policy/origins.ts';
import { runActivateGuarded } from '../start/guarded-start.ts';
import type { Startup } from '../start/startup.ts';
import type { BrowserSignIn } from '../window/browser-sign-in-handoff.ts';
import { createMainWindows } from '../window/main-window.ts';
import { firstUsableWindow, focusExistingWindow } from '../window/usable-windows.ts';
import { createWindowLauncher } from '../window/window-launcher.ts';

/** The workspace's window: opened at the end of the start, and brought forward or opened again when asked for. */
export function wireWindows(startup: Startup, browserSignIn: BrowserSignIn) {
  const { platform, origins, state, revealHold, dialogs, settings } = startup;
  const { app, crashReporter } = platform;
  const { supportAddress } = settings;

  const createWindow = createMainWindows({
    ...startup,
    crashReporter,
    browserSignIn,
    paths: {
      icon: startup.icon('icon'),
      bridgeScript: join(app.mainScriptFolder, 'pages', 'page-bridge.js'),
    },
    supportAddress,
  });
  const launcher = createWindowLauncher({
    // The address is chosen when a window is made, not at wiring, so `useLoopback` counts as it
    // stands at that moment.
    createWindow: () => createWindow(startup.useLoopback ? LOOPBACK_ORIGIN : origins.devTarget),
    hasWindow: state.hasUsableWindow,
  });

  function open(): void {
    // As a 'collector' the app shows no window, so a request to open one is ignored.
    if (state.presence === 'collector') return;
    // A request to open settles a hidden start that was still pending, whichever window then
    // appears.
    state.hiddenStartPending = false;
    const window = firstUsableWindow(state.appWindows());
    const isShown = focusExistingWindow(window);
    // What waited to be said comes after the window, so that it stands on it.
    if (window) revealHold.release(window);
    // Reached with no usable window, and also with one that could not be brought forward.
    if (!isShown) openAnother();
  }

  function openAnother(): void {
    void runActivateGuarded(launcher.onActivate, {
      hasWindow: state.hasUsableWindow,
      showErrorBox: dialogs.showErrorBox,
      quit: () => app.quit(),
      reportError: error => crashReporter.captureException(error, { tags: { area: 'desktop.activate' } }),
      supportAddress,
    });
  }

  return { open, launch: launcher.launch, settle: launcher.settle };
}
