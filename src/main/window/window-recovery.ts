/*
 * Watches one window for trouble and chooses between trying again, reloading and showing the error
 * surface. Failed loads and server errors come in through the page's events, lost and hanging
 * pages go through `crashRecovery`, and network drops go through `loadRetry`. All of them share
 * the surface and the incident, which remembers what was already reported and whether recovery is
 * used up. `loadTarget` is the one way to the workspace: a fresh call ends the incident, a retry
 * carries it on.
 */
import { redactUrl } from '../../foundation/redaction/redact-diagnostic.ts';
import type { AppWindow, CrashReporter } from '../../platform/contract.ts';
import { logWarning } from '../log.ts';
import { createCrashRecovery, createUnresponsiveWatch } from './crash-recovery.ts';
import type { ErrorSurface } from './error-surface.ts';
import {
  describeHttpFailure,
  describeLoadFailure,
  describeLoadUrlRejection,
  isExpectedNavigationCancellation,
  isTransientNetworkFailure,
  loadUrlRejectionCode,
  shouldReportLoadUrlRejection,
  shouldShowHttpFailure,
  shouldShowLoadFailure,
} from './load-failure-texts.ts';
import { createLoadRetry } from './load-retry.ts';
import type { RecoveryIncident } from './recovery-incident.ts';

export interface WindowRecoveryDeps {
  window: AppWindow;
  targetUrl: string;
  surface: ErrorSurface;
  incident: RecoveryIncident;
  crashReporter: Pick<CrashReporter, 'captureException' | 'captureMessage' | 'addBreadcrumb'>;
}

/** Brings the workspace back after a failed load, a server error, or a lost or hanging page. */
export function createWindowRecovery({
  window,
  targetUrl,
  surface,
  incident,
  crashReporter,
}: WindowRecoveryDeps) {
  const { contents } = window;

  const loadRetry = createLoadRetry({
    retry: () => {
      // The retry fires after a delay, and the window may have been closed by then. With `rearm`
      // true each retry would end the incident and make its reports go out again.
      if (!window.isDestroyed()) void loadTarget({ rearm: false });
    },
    onRetryScheduled: (number, delayMs) =>
      logWarning(`page load failed on a network drop; retry ${number} in ${delayMs} ms`),
  });
  const crashRecovery = createCrashRecovery({
    reload: () => {
      if (window.isDestroyed()) return;
      // Lost during its first load, the window has only an empty page to reload.
      if (contents.url() === '') void loadTarget({ rearm: false });
      else contents.reload();
    },
    showSurface: surface.showForLostPage,
    isRecoverySurfaceActive: surface.isCommitted,
    isRecoveryExhausted: incident.isSpent,
  });
  // Only a confirmed hang is reported and handed on to `crashRecovery`, which also deals with lost
  // pages.
  const unresponsive = createUnresponsiveWatch({
    onConfirmed() {
      if (window.isDestroyed()) return;
      crashReporter.captureMessage('desktop: renderer unresponsive', {
        level: 'error',
        fingerprint: ['desktop-renderer-unresponsive'],
        tags: { area: 'desktop.renderer' },
      });
      crashRecovery.onUnresponsive();
    },
  });

  contents.onLoadFailed(failure => {
    // A surface that is already up keeps its first message, and the later failure schedules no
    // retry from here.
    if (!shouldShowLoadFailure(failure) || surface.isShown()) return;
    // The retry is set up before the surface appears, so the person sees the message while another
    // attempt may be on its way.
    if (isTransientNetworkFailure(failure.code)) loadRetry.onTransientFailure();
    void surface.show(
      'Dovra could not load this page. Check your internet connection, then try again.',
      withUrl(describeLoadFailure(failure.code, failure.description), failure.url),
    );
  });
  contents.onNavigated(({ url, status }) => {
    // The surface hears of the new address before `isShown` is asked below, so that the answer
    // takes this navigation into account.
    surface.onNavigated(url);
    if (!shouldShowHttpFailure(status) || surface.isShown()) return;
    void surface.show(
      'Dovra could not load this page. The server sent an error. Please try again.',
      withUrl(describeHttpFailure(status), url),
    );
  });
  contents.onProcessGone(({ reason }) => {
    // The hang watch is told first, since a page whose process is gone can no longer answer it.
    unresponsive.onRendererGone();
    // The order matters: a clean exit stops at the first test and leaves the incident's one report
    // for a real loss. `crashRecovery` below still hears of each loss, reported or not.
    if (reason !== 'clean-exit' && incident.claimReport('renderer-gone')) {
      crashReporter.captureMessage(`desktop: renderer process gone (${reason})`, {
        level: 'error',
        fingerprint: ['desktop-render-process-gone'],
        tags: { area: 'desktop.renderer', reason },
      });
    }
    crashRecovery.onRenderProcessGone({ reason });
  });
  window.onUnresponsive(unresponsive.onUnresponsive);
  window.onResponsive(unresponsive.onResponsive);
  contents.onStoppedLoading(loadRetry.onLoadSettled);

  /** Loads the workspace. A retry passes `rearm` false: it belongs to the trouble that is under way. */
  async function loadTarget({ rearm = true } = {}): Promise<void> {
    // A retry still waiting would otherwise start a second load on top of this one.
    loadRetry.cancel();
    surface.reset();
    if (rearm) incident.end();
    try {
      await contents.load(targetUrl);
    } catch (error) {
      // A load that was cancelled in an expected way is no failure and leaves the screen alone.
      if (!isExpectedNavigationCancellation(error)) onTargetRejected(error);
    }
  }

  function onTargetRejected(error: unknown): void {
    const code = loadUrlRejectionCode(error);
    const transient = isTransientNetworkFailure(code);
    // A retry is asked for only after a network drop; any other code leaves `retrying` false. What
    // `shouldReportLoadUrlRejection` turns down is logged once no retry follows, and stays silent
    // while one does. The surface is shown in each case.
    const retrying = transient && loadRetry.onTransientFailure();
    if (shouldReportLoadUrlRejection(code, retrying)) {
      crashReporter.captureException(error, { tags: { area: 'desktop.launch.loadURL' } });
    } else if (!retrying) {
      logWarning(`workspace load offline after retries (${code})`);
      crashReporter.addBreadcrumb({
        category: 'desktop.launch',
        level: 'warning',
        message: 'workspace load offline after retries',
        data: { code },
      });
    }
    void surface.show(
      'Dovra could not reach the workspace. Check your internet connection, then try again.',
      describeLoadUrlRejection(error),
    );
  }

  return {
    loadTarget,
    /**
     * The person closed the window and asks for it again: also what the last box of a spent incident tells them to
     * do. Where nothing is on screen, or nothing tries any more, that is a new beginning.
     */
    onReturn() {
      // A window that is still loading its first page also has an empty address, so `isLoading`
      // keeps that load from being started anew.
      const isEmpty = contents.url() === '' && !contents.isLoading();
      if (incident.isSpent() || isEmpty) void loadTarget();
    },
    cancelRetry: loadRetry.cancel,
    onLoadSucceeded: crashRecovery.onLoadSucceeded,
    // Ends the hang watch and the waiting retry, so that neither acts for a window that is being
    // given up.
    dispose() {
      unresponsive.dispose();
      loadRetry.cancel();
    },
  };
}

/**
 * Without an address the detail stands alone, with no dangling dash. Otherwise the address passes
 * through `redactUrl` before it reaches the screen.
 */
function withUrl(detail: string, url: string): string {
  return url === '' ? detail : `${detail} — ${redactUrl(url)}`;
}
