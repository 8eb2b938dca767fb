import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type { Timers } from '../../foundation/async/timers.ts';
import type { AppProcess } from '../../platform/contract.ts';
import { createFlushBeforeQuit } from './quit-hold.ts';

const COOKIE_FLUSH_MS = 1_500;
export const EXECUTOR_EXIT_GRACE_MS = 10_000;
export const QUIT_DEVICE_WAIT_MS = 2 * EXECUTOR_EXIT_GRACE_MS;
export const TOOL_GRANT_QUIT_WAIT_MS = 30_000;
export const QUIT_WORK_MS = QUIT_DEVICE_WAIT_MS + TOOL_GRANT_QUIT_WAIT_MS + COOKIE_FLUSH_MS;

/**
 * What a quit stops, and what a cancelled quit starts again. Each host fills in its own steps as it is built, so
 * that a quit asked for before a host exists passes it at once.
 */
export interface QuitSteps {
  stopDevices(): Promise<unknown>;
  stopTerminals(): Promise<unknown>;
  finishCopySteps(): Promise<unknown>;
  stopLoginPath(): Promise<unknown>;
  stopDesktopControl(): Promise<unknown>;
  resumeDesktopControl(): void;
  /** Windows: gives back what confined commands may use of the person's tools. */
  releaseToolGrant(): Promise<unknown>;
}

export interface QuitSequenceDeps {
  app: Pick<AppProcess, 'quit' | 'onBeforeQuit' | 'onWillQuit' | 'onQuitRefused'>;
  flushCookies(): Promise<unknown>;
  /** Whether closing a window ends it (true) or hides it. */
  setQuitting(quitting: boolean): void;
  timers?: Timers;
}

/** The one way out of the app: hold the quit, stop everything, ask again, tear down. */
export function createQuitSequence({ app, flushCookies, setQuitting, timers }: QuitSequenceDeps) {
  const steps: QuitSteps = {
    stopDevices: async () => {},
    stopTerminals: async () => {},
    finishCopySteps: async () => {},
    stopLoginPath: async () => {},
    stopDesktopControl: async () => {},
    resumeDesktopControl: () => {},
    releaseToolGrant: async () => {},
  };
  const resumes: (() => void)[] = [];
  const teardowns: (() => void)[] = [];

  const hold = createFlushBeforeQuit(() => app.quit(), {
    flushStore: stopEverything,
    timeoutMs: QUIT_WORK_MS,
    onCancelled: () => steps.resumeDesktopControl(),
    ...(timers && { timers }),
  });
  app.onBeforeQuit(hold);
  app.onWillQuit(() => {
    for (const tearDown of teardowns) tearDown();
  });
  // A page kept its document in reply to the final quit: the app goes on with everything it had.
  app.onQuitRefused(() => {
    setQuitting(false);
    resumeAll();
    steps.resumeDesktopControl();
  });

  async function stopEverything(): Promise<void> {
    await Promise.all([
      boundedCall(flushCookies, COOKIE_FLUSH_MS, 'cookie store flush before quit', timers).catch(() => {}),
      stopDevicesAndTerminals(),
      steps.finishCopySteps(),
      steps.stopLoginPath(),
      steps.stopDesktopControl(),
    ]);
  }

  async function stopDevicesAndTerminals(): Promise<void> {
    await Promise.all([steps.stopDevices(), steps.stopTerminals()]);
    // A quit cancelled meanwhile has resumed the executors: they still need what this would take from them.
    if (hold.isCancelled()) return;
    await boundedCall(
      steps.releaseToolGrant,
      TOOL_GRANT_QUIT_WAIT_MS,
      'tool grant release before quit',
      timers,
    ).catch(() => {});
  }

  function resumeAll(): void {
    for (const resume of resumes) resume();
  }

  /** True when a quit was under way and the app now goes on. */
  function cancelPendingQuit(): boolean {
    if (!hold.cancelPendingQuit()) return false;
    resumeAll();
    return true;
  }

  return {
    steps,
    cancelPendingQuit,
    /** What starts again when a quit is cancelled, in the order added. */
    onResume: (resume: () => void) => void resumes.push(resume),
    /** What ends with the app, in the order added. Runs synchronously. */
    onTeardown: (tearDown: () => void) => void teardowns.push(tearDown),
  };
}

export type QuitSequence = ReturnType<typeof createQuitSequence>;
