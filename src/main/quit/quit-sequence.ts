import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type { Timers } from '../../foundation/async/timers.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { AppProcess } from '../../platform/contract.ts';
import { logWarning } from '../log.ts';
import { createFlushBeforeQuit } from './quit-hold.ts';

const COOKIE_FLUSH_MS = 1_500;
export const EXECUTOR_EXIT_GRACE_MS = 10_000;
export const QUIT_DEVICE_WAIT_MS = 2 * EXECUTOR_EXIT_GRACE_MS;
export const TOOL_GRANT_QUIT_WAIT_MS = 30_000;
export const QUIT_WORK_MS = QUIT_DEVICE_WAIT_MS + TOOL_GRANT_QUIT_WAIT_MS + COOKIE_FLUSH_MS;

/** What a host of the main process has to do with a quit. */
export interface QuitPart {
  /** Ends what runs and takes nothing new. The quit waits for it. */
  stop?(): Promise<unknown>;
  /** Takes back what the stopped parts were given to work with, once all of them have ended. */
  release?(): Promise<unknown>;
  /** The app goes on after all: the quit was cancelled, or a page refused it. */
  resume?(): unknown;
  /** The app ends now: only what is done at once is done. */
  dispose?(): unknown;
}

export interface QuitSequenceDeps {
  app: Pick<AppProcess, 'quit' | 'onBeforeQuit' | 'onWillQuit' | 'onQuitRefused'>;
  flushCookies(): Promise<unknown>;
  /** Whether closing a window ends it (true) or hides it. */
  setQuitting(quitting: boolean): void;
  timers?: Timers;
}

/**
 * The one way out of the app: hold the quit, stop every part, ask again, tear down. Hosts join as they are built,
 * so a quit that comes before a host exists does not wait for it.
 */
export function createQuitSequence({ app, flushCookies, setQuitting, timers }: QuitSequenceDeps) {
  const parts: QuitPart[] = [];
  let resumes = 0;

  const hold = createFlushBeforeQuit(() => app.quit(), {
    flushStore: () => Promise.all([flushSignIn(), stopParts()]),
    timeoutMs: QUIT_WORK_MS,
    ...(timers && { timers }),
  });
  app.onBeforeQuit(hold);
  // The last that came may lean on the first.
  app.onWillQuit(() => inEach([...parts].reverse(), 'dispose'));
  // A page kept its document in reply to the final quit: the app goes on with everything it had.
  app.onQuitRefused(() => {
    setQuitting(false);
    resumeParts();
  });

  async function flushSignIn(): Promise<void> {
    await boundedCall(flushCookies, COOKIE_FLUSH_MS, 'cookie store flush before quit', timers).catch(
      () => {},
    );
  }

  async function stopParts(): Promise<void> {
    const before = resumes;
    await Promise.all(parts.map(async part => part.stop?.()));
    // A quit cancelled meanwhile has resumed the parts: they still need what this would take from them.
    if (resumes !== before) return;
    const release = () => Promise.all(parts.map(async part => part.release?.()));
    await boundedCall(release, TOOL_GRANT_QUIT_WAIT_MS, 'tool grant release before quit', timers).catch(
      () => {},
    );
  }

  function resumeParts(): void {
    resumes += 1;
    inEach(parts, 'resume');
  }

  return {
    join: (part: QuitPart) => void parts.push(part),
    /** True when a quit was under way and the app now goes on. */
    cancelPendingQuit(): boolean {
      if (!hold.cancelPendingQuit()) return false;
      resumeParts();
      return true;
    },
  };
}

export type QuitSequence = ReturnType<typeof createQuitSequence>;

/** One part's fault keeps no other from its turn. */
function inEach(parts: readonly QuitPart[], step: 'resume' | 'dispose'): void {
  for (const part of parts) {
    void (async () => part[step]?.())().catch(error =>
      logWarning(`a part of the app did not ${step} at a quit: `, describeUnknownError(error)),
    );
  }
}
