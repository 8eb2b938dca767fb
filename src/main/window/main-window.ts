/*
 * Creates a workspace window and connects its events to navigation guarding, recovery, page
 * styling, sign-in and the reveal rules. Each main-frame navigation to a new document raises a
 * generation number, and work that waits compares its own number with the current one, so a slow
 * step for an old page cannot act on its successor. The target is loaded last, after the listeners
 * are in place. When a document finishes, it is styled first, then the title bar is matched, and
 * only then is the window revealed.
 */
import type { AppWindow, CrashReporter, MenuItem, Platform, PlatformName } from '../../platform/contract.ts';
import { type DesktopOrigins, isCorvantaOrigin } from '../../policy/origins.ts';
import type { ShellState } from '../start/shell-state.ts';
import type { BrowserSignIn, BrowserSignInResult } from './browser-sign-in-handoff.ts';
import { contextMenuTemplate } from './context-menu.ts';
import { createErrorSurface } from './error-surface.ts';
import { isErrorSurfaceUrl } from './error-surface-page.ts';
import type { NativeDialogs } from './native-dialogs.ts';
import { createPageStyles } from './page-styles.ts';
import { createRecoveryIncident } from './recovery-incident.ts';
import type { RevealHold } from './reveal-hold.ts';
import type { SleepWatch } from './sleep-watch.ts';
import { createTitleBarSync } from './title-bar-overlay.ts';
import { guardNavigation } from './window-navigation.ts';
import { createWindowRecovery } from './window-recovery.ts';
import { STATIC_OVERLAY } from './window-styles.ts';

const WINDOW_SIZE = { width: 1440, height: 900 };
const REVEAL_AFTER_MS = 4_000;
const OVERLAY_POLL_MS = 1_500;

export interface MainWindowDeps {
  platform: Pick<Platform, 'windows' | 'dialogs' | 'session' | 'writeClipboard'> & {
    app: Pick<Platform['app'], 'platform' | 'takeFocus'>;
  };
  state: ShellState;
  origins: DesktopOrigins;
  revealHold: RevealHold;
  sleepWatch: SleepWatch;
  dialogs: NativeDialogs;
  crashReporter: CrashReporter;
  browserSignIn: BrowserSignIn;
  openExternalIfSafe(url: string): void;
  paths: { icon: string; bridgeScript: string };
  supportAddress: string;
}

/** Makes the window of the workspace, and wires everything that can happen to it. */
export function createMainWindows(deps: MainWindowDeps) {
  const { platform, state, revealHold } = deps;
  const system = platform.app.platform;
  const isOwnedPage = (url: string) => isCorvantaOrigin(url, deps.origins);
  const pageIsTitleBar = !platform.windows.haveTitleBars;
  const syncOverlay = createTitleBarSync({ platform: system, isOwnedPage, pageIsTitleBar });

  return function createWindow(targetUrl: string): AppWindow {
    const window = platform.windows.create({
      ...WINDOW_SIZE,
      icon: deps.paths.icon,
      bridgeScript: deps.paths.bridgeScript,
      ...titleBarOptions(system),
    });
    if (state.hiddenStartPending) {
      // The hold is for one window: clearing the flag lets later windows show normally.
      state.hiddenStartPending = false;
      revealHold.hold(window);
    }
    try {
      setUpWindow(window, targetUrl);
      return window;
    } catch (error) {
      // A half-wired window must not stay behind, and a failure while destroying it must not hide
      // the first error.
      try {
        window.destroy();
      } catch {
        // The first error is the one to tell.
      }
      throw error;
    }
  };

  function setUpWindow(window: AppWindow, targetUrl: string): void {
    const { contents } = window;
    let generation = 0;
    // The destroyed check matters as much as the number, since a window can close during a wait
    // without any new navigation.
    const isCurrent = (of: number) => of === generation && !window.isDestroyed();

    const incident = createRecoveryIncident();
    // Passed as a function, so the surface reads the number of the moment and not the one at
    // setup.
    const surface = createErrorSurface({ ...deps, window, incident, documentGeneration: () => generation });
    const recovery = createWindowRecovery({ ...deps, window, targetUrl, surface, incident });
    const styles = createPageStyles({
      window,
      platform: system,
      pageIsTitleBar,
      isOwnedPage,
      isCurrent,
    });
    const signIn = deps.browserSignIn.forWindow(window, finishSignIn);

    window.onClose(event => {
      if (state.closeAction() === 'close') return;
      event.preventDefault();
      revealHold.hide(window);
      // Recovery gets its turn when the person brings the hidden window back.
      revealHold.whenVisible(window, recovery.onReturn);
    });
    // Windows asks no app twice: the account logs off or the computer ends.
    window.onSessionEnd(() => {
      // Set before the window closes, so that the close handler lets it go instead of hiding it.
      state.quitting = true;
    });
    contents.onContextMenu(params => {
      const items = contextMenuTemplate(params, {
        replaceMisspelling: word => contents.replaceMisspelling(word),
        addToDictionary: word => platform.session.addWordToDictionary(word),
        copyText: text => platform.writeClipboard(text),
      });
      if (items.length > 0) popUpMenu(window, items);
    });
    guardNavigation({
      ...deps,
      window,
      signIn,
      isErrorSurfaceOnScreen: surface.isCommitted,
      loadTarget: () => void recovery.loadTarget(),
    });
    contents.onNavigationStarted(({ url, sameDocument, mainFrame }) => {
      // Subframes and moves within a document keep the page, so work under way for it stays valid.
      if (!mainFrame || sameDocument) return;
      generation += 1;
      surface.onNavigationStarted(url);
      // Showing the error page is itself a navigation; cancelling there would drop the retry that
      // was scheduled with it. Any other address means that the page has moved on.
      if (!isErrorSurfaceUrl(url)) recovery.cancelRetry();
    });
    contents.onNavigated(({ url }) => void styles.ensureUnownedPageReset(url, generation));
    contents.onFinishedLoad(() => void finishDocument(generation));

    // A fallback for a page that never finishes loading; a window on hold stays hidden even then.
    const revealTimer = setTimeout(() => revealHold.reveal(window), REVEAL_AFTER_MS);
    let polling = false;
    const overlayPoll = setInterval(async () => {
      if (polling) return;
      polling = true;
      // Taken before the wait, so a page that replaces this one meanwhile makes the check fail.
      const of = generation;
      await syncOverlay(window, () => isCurrent(of));
      polling = false;
    }, OVERLAY_POLL_MS);
    window.onClosed(() => {
      // The poll and the reveal timer would otherwise go on for a window that is gone.
      clearInterval(overlayPoll);
      clearTimeout(revealTimer);
      recovery.dispose();
    });

    void recovery.loadTarget();

    async function finishDocument(of: number): Promise<void> {
      const url = contents.url();
      // Finishing the error page does not end the incident, or each failure would count as the
      // first.
      if (!surface.isShown() && !isErrorSurfaceUrl(url)) incident.end();
      // The styling step decides whether to go on; stopping here leaves the window unrevealed by
      // this document.
      if (!(await styles.style(url, of))) return;
      await syncOverlay(window, () => isCurrent(of));
      // Checked again, because the page may have changed while the title bar was being matched.
      if (!isCurrent(of)) return;
      revealHold.reveal(window);
      if (!surface.isShown()) recovery.onLoadSucceeded();
    }

    function finishSignIn(result: BrowserSignInResult): void {
      if (result.ok) {
        void recovery.loadTarget();
        // A hidden window still loads its target but does not take the focus.
        if (!window.isVisible()) return;
        window.focus();
        if (system === 'darwin') platform.app.takeFocus();
        return;
      }
      contents.reload();
      // The page is reloaded at once, while the warning waits until there is a visible window to
      // attach it to.
      revealHold.whenVisible(window, () => {
        const { reason: detail } = result;
        const box = { type: 'warning', message: "Sign-in didn't finish", detail, buttons: ['OK'] } as const;
        void deps.dialogs.ask(window, box);
      });
    }
  }

  function popUpMenu(window: AppWindow, items: readonly MenuItem[]): void {
    void platform.dialogs.popUpMenu(window, items);
  }
}

function titleBarOptions(platform: PlatformName) {
  return platform === 'darwin'
    ? ({ titleBarStyle: 'hiddenInset' } as const)
    : ({ titleBarStyle: 'hidden', titleBarOverlay: STATIC_OVERLAY } as const);
}
