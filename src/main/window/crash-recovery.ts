import { ordinaryTimers, type TimerHandle, type Timers } from '../../foundation/async/timers.ts';

/** How long a reloaded page must have stood before its next loss earns another reload. */
export const CRASH_STABILITY_MS = 10_000;
/** How long a page must hang to count as lost. */
export const UNRESPONSIVE_CONFIRM_MS = 30_000;

export interface CrashRecoveryOptions {
  reload(): void;
  showSurface(message: string): void;
  isRecoverySurfaceActive?(): boolean;
  isRecoveryExhausted?(): boolean;
  now?(): number;
  stabilityMs?: number;
}

/** Reloads a lost page once; a page that is lost again before it proved stable gives way to the error page. */
export function createCrashRecovery({
  reload,
  showSurface,
  isRecoverySurfaceActive = () => false,
  isRecoveryExhausted = () => false,
  now = Date.now,
  stabilityMs = CRASH_STABILITY_MS,
}: CrashRecoveryOptions) {
  let reloaded = false;
  let loadedAt: number | null = null;

  function onLoss(reason: string): void {
    if (isRecoveryExhausted()) return;
    const sentence = `The app window stopped responding (${reason}).`;
    const stable = loadedAt !== null && now() - loadedAt >= stabilityMs;
    loadedAt = null;
    if (isRecoverySurfaceActive()) return showSurface(sentence);
    if (reloaded && !stable) return showSurface(sentence);
    reloaded = true;
    try {
      reload();
    } catch {
      // The next loss decides.
    }
  }

  return {
    onRenderProcessGone(gone: { reason?: string }) {
      const reason = rendererLossReason(gone);
      if (reason !== null) onLoss(reason);
    },
    onUnresponsive: () => onLoss('unresponsive'),
    onLoadSucceeded() {
      loadedAt = now();
    },
  };
}

/** Null for a page that ended as it should. */
export function rendererLossReason({ reason }: { reason?: string }): string | null {
  return reason === 'clean-exit' ? null : (reason ?? 'crashed');
}

export interface UnresponsiveWatchOptions {
  onConfirmed(): void;
  confirmMs?: number;
  timers?: Timers;
}

/** Confirms a hang only after it has lasted. */
export function createUnresponsiveWatch({
  onConfirmed,
  confirmMs = UNRESPONSIVE_CONFIRM_MS,
  timers = ordinaryTimers,
}: UnresponsiveWatchOptions) {
  let timer: TimerHandle | null = null;

  function disarm(): void {
    if (timer !== null) timers.clearTimeout(timer);
    timer = null;
  }

  return {
    onUnresponsive() {
      timer ??= timers.setTimeout(() => {
        timer = null;
        onConfirmed();
      }, confirmMs);
    },
    onResponsive: disarm,
    onRendererGone: disarm,
    dispose: disarm,
  };
}
