/*
 * Puts the built-in error page into the window and follows whether it is wanted, on display or
 * itself broken. A call to show it stops the current load, loads the page within a time limit and,
 * on failure, steps down to a smaller page and then to a system box. Navigations overlap, so each
 * takes a number, and an outdated one may not touch the shared flags. The window has to report its
 * navigations here, because a lost page is handled differently once the error page is the current
 * document.
 */
import { BoundedCallTimeoutError, boundedCall } from '../../foundation/async/bounded-call.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { AppWindow, CrashReporter } from '../../platform/contract.ts';
import { logWarning } from '../log.ts';
import { errorSurfaceDataUrl, isErrorSurfaceUrl } from './error-surface-page.ts';
import { isExpectedNavigationCancellation } from './load-failure-texts.ts';
import type { NativeDialogs } from './native-dialogs.ts';
import type { RecoveryIncident } from './recovery-incident.ts';
import type { RevealHold } from './reveal-hold.ts';
import type { SleepWatch } from './sleep-watch.ts';

/**
 * Covers the whole navigation, including the wait for the earlier load to stop.
 */
const SURFACE_LOAD_TIMEOUT_MS = 15_000;
/** The longest wait for the page's own load to stop first. */
const SURFACE_SETTLE_MS = 2_000;
const SURFACE_FAILURE_TITLE = "Dovra — can't display";

export interface ErrorSurfaceDeps {
  window: AppWindow;
  incident: RecoveryIncident;
  revealHold: RevealHold;
  sleepWatch: SleepWatch;
  dialogs: Pick<NativeDialogs, 'showErrorBox'>;
  crashReporter: Pick<CrashReporter, 'captureMessage'>;
  supportAddress: string;
  /** Rises with every new main-frame document. */
  documentGeneration(): number;
  now?(): number;
}

/**
 * The built-in page that takes the workspace's place when it cannot be shown. When even that page fails, a
 * smaller one is tried, then a system box says so and the incident is spent.
 */
export function createErrorSurface(deps: ErrorSurfaceDeps) {
  const { window, incident, revealHold, dialogs, crashReporter, now = Date.now } = deps;
  const { contents } = window;
  // True from the moment the page is asked for, before it has loaded.
  let shown = false;
  // True while the window's document is the error page itself, as reported by `onNavigated`.
  let committed = false;
  let fallbackUsed = false;
  let crashBoxShown = false;
  /** Only the latest navigation to the surface counts. */
  let navigation = 0;

  async function show(message: string, detail: string): Promise<void> {
    if (window.isDestroyed() || incident.isSpent()) return;
    shown = true;
    const own = ++navigation;
    const startedAt = now();
    const slept = deps.sleepWatch.begin();
    // The load is started but not yet awaited, so the window is revealed even if the page is slow
    // or fails.
    const done = navigate(own, message, detail, 'recovery surface navigation');
    revealHold.reveal(window);
    try {
      await done;
    } catch (error) {
      // Another navigation took over, which is no failure: nothing is reported, and no smaller
      // page is tried.
      if (isExpectedNavigationCancellation(error)) return release(own);
      if (fallbackUsed || window.isDestroyed()) return;
      fallbackUsed = true;
      reportFailure(error, now() - startedAt, slept());
      // The second try keeps the message and drops the detail.
      await showMinimal(message);
    }
  }

  async function showMinimal(message: string): Promise<void> {
    const own = ++navigation;
    try {
      await navigate(own, message, '', 'minimal recovery surface navigation');
    } catch (error) {
      if (isExpectedNavigationCancellation(error)) return release(own);
      if (window.isDestroyed()) return;
      showSystemBox();
      // The flags are cleared because no error page stands now. Spending the incident makes later
      // calls of `show` return at once.
      shown = false;
      fallbackUsed = false;
      committed = false;
      incident.spend();
    }
  }

  function navigate(own: number, message: string, detail: string, what: string): Promise<void> {
    // Taken before the wait below, so that a document that arrives meanwhile is noticed.
    const generation = deps.documentGeneration();
    const load = async () => {
      await settleCurrentLoad();
      const outdated = own !== navigation || generation !== deps.documentGeneration();
      // This ends without an error, so a navigation that was overtaken does not set off the
      // smaller page.
      if (window.isDestroyed() || outdated) return release(own);
      await contents.load(errorSurfaceDataUrl(message, detail));
    };
    return boundedCall(load, SURFACE_LOAD_TIMEOUT_MS, what);
  }

  async function settleCurrentLoad(): Promise<void> {
    if (!contents.isLoading()) return;
    const ends: (() => void)[] = [];
    const stopped = new Promise<void>(resolve => {
      // Both listeners are in place before `stop` is called, so an end reported at once is not
      // missed. A destroyed window ends the wait too.
      ends.push(contents.onStoppedLoading(resolve), contents.onDestroyed(resolve));
    });
    contents.stop();
    // A load that will not stop in time does not prevent the error page: the timeout is swallowed
    // and loading goes on.
    await boundedCall(() => stopped, SURFACE_SETTLE_MS, 'settling the load').catch(() => {});
    for (const end of ends) end();
  }

  function release(own: number): void {
    // An older navigation that finishes late must not clear the flags of the newer one.
    if (own !== navigation) return;
    shown = false;
    fallbackUsed = false;
  }

  function reportFailure(error: unknown, elapsedMs: number, computerSlept: boolean): void {
    const cause = error instanceof BoundedCallTimeoutError ? 'timeout' : 'load-error';
    // The incident decides whether a report is sent; the log line below is written either way. A
    // timeout during which the computer slept is reported only as information.
    if (incident.claimReport('surface-failed')) {
      crashReporter.captureMessage('desktop: error surface failed to load', {
        level: cause === 'timeout' && computerSlept ? 'info' : 'error',
        fingerprint: ['desktop-error-surface-failed'],
        tags: { area: 'desktop.recovery', cause },
        extra: { elapsedMs },
      });
    }
    logWarning(`error surface failed to load (${cause}, ${elapsedMs} ms): `, describeUnknownError(error));
  }

  function showSystemBox(): void {
    const text = `Dovra couldn't reach the workspace, and couldn't display its own error screen either.\n\nClose this window and launch the app again. If it keeps failing, contact ${deps.supportAddress}.`;
    // The box waits until the window is visible.
    revealHold.whenVisible(window, () => void dialogs.showErrorBox(SURFACE_FAILURE_TITLE, text));
  }

  /** The page was lost, and reloading it did not help. */
  function showForLostPage(message: string): void {
    // If the error page is the current document, it is the page that was lost, and loading it
    // again is not tried.
    if (committed) return onSurfaceCrashed();
    if (!shown) void show(message, 'The window was reloaded once and stopped again.');
  }

  function onSurfaceCrashed(): void {
    // Repeated crashes bring up one box until `reset` clears the flag.
    if (crashBoxShown || window.isDestroyed()) return;
    crashBoxShown = true;
    crashReporter.captureMessage('desktop: error surface renderer crashed', {
      level: 'error',
      fingerprint: ['desktop-error-surface-crashed'],
      tags: { area: 'desktop.recovery' },
    });
    showSystemBox();
    incident.spend();
  }

  return {
    show,
    showForLostPage,
    isShown: () => shown,
    isCommitted: () => committed,
    /** "Back" leads away from the error page without a word: what follows may fail like any other page. */
    onNavigationStarted(url: string) {
      // Only the wish to show the page ends here. `committed` stays true until the next document
      // is reported, since the navigation may still come to nothing.
      if (committed && !isErrorSurfaceUrl(url)) shown = fallbackUsed = false;
    },
    onNavigated(url: string) {
      committed = isErrorSurfaceUrl(url);
    },
    /** The workspace is being loaded again. */
    reset() {
      // `committed` is left alone, because the error page remains the document until the workspace
      // has replaced it.
      shown = false;
      fallbackUsed = false;
      crashBoxShown = false;
    },
  };
}

export type ErrorSurface = ReturnType<typeof createErrorSurface>;
