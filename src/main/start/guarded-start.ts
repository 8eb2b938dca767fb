/*
 * Puts a guard around the two moments when the app can fail before anybody sees a window: the
 * start and the opening of a window. Each guard catches the error, offers it to `reportError`,
 * shows a box with a redacted description and then decides about ending the app. The start ends it
 * after every failure; a failed window ends it only when no other is open. Failures of the report
 * or the box are swallowed, so they cannot stop that last step.
 */
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type { Timers } from '../../foundation/async/timers.ts';
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import { redactDiagnostic } from '../../foundation/redaction/redact-diagnostic.ts';

const STARTUP_TIMEOUT_MS = 60_000;
/**
 * Longer than the 2,000 ms that `dispatch` gives its crash report flush, so the flush runs out
 * inside this bound.
 */
const STARTUP_REPORT_TIMEOUT_MS = 3_000;
const STARTUP_FAILURE_TITLE = 'Dovra — startup failed';
const ACTIVATE_FAILURE_TITLE = 'Dovra — could not open a window';

export interface StartupHooks {
  showErrorBox(title: string, text: string): unknown;
  exit(code: number): void;
  reportError?(error: unknown): unknown;
  supportAddress: string;
  startTimeoutMs?: number;
  reportTimeoutMs?: number;
  timers?: Timers;
}

/** Starts the app within its bound. A start that fails or hangs is reported, shown, and ends the process. */
export async function runStartupGuarded(start: () => Promise<unknown>, hooks: StartupHooks): Promise<void> {
  const { startTimeoutMs = STARTUP_TIMEOUT_MS, reportTimeoutMs = STARTUP_REPORT_TIMEOUT_MS, timers } = hooks;
  try {
    await boundedCall(start, startTimeoutMs, 'shell startup', timers);
  } catch (error) {
    const report = () => hooks.reportError?.(error);
    // The report is over before the box appears, and one that hangs delays the box by no more than
    // the bound. Without the `catch`, a failed report would skip both the box and the exit.
    await boundedCall(report, reportTimeoutMs, 'startup failure report', timers).catch(() => {});
    try {
      // Has no bound: a promise from the hook holds back the exit until it settles.
      await hooks.showErrorBox(STARTUP_FAILURE_TITLE, describeStartupFailure(error, hooks.supportAddress));
    } catch {
      // A box that cannot be shown must not keep a broken app alive.
    } finally {
      hooks.exit(1);
    }
  }
}

export function describeStartupFailure(error: unknown, supportAddress: string): string {
  return [
    'Dovra could not start and has to close.',
    '',
    `Try launching it again. If it keeps failing, restart your computer, then send this message to ${supportAddress}:`,
    '',
    redactDiagnostic(describeUnknownError(error)),
  ].join('\n');
}

export interface ActivateHooks {
  hasWindow(): boolean;
  showErrorBox(title: string, text: string): unknown;
  quit(): void;
  reportError?(error: unknown): unknown;
  supportAddress: string;
}

/** Opens a window. When that fails the person is told, and the app ends only if nothing is left to see. */
export async function runActivateGuarded(activate: () => void, hooks: ActivateHooks): Promise<void> {
  try {
    activate();
  } catch (error) {
    // Not awaited, so a slow report does not hold back the box.
    void attempt(() => hooks.reportError?.(error));
    // Only a clear `false` leads to quitting. If the check throws, `true` stands in and the app
    // keeps running. The method is passed without its object, so it must not rely on `this`.
    const quits = !(await attempt(hooks.hasWindow, true));
    await attempt(() =>
      hooks.showErrorBox(ACTIVATE_FAILURE_TITLE, describeActivateFailure(error, quits, hooks.supportAddress)),
    );
    // Comes after the box, so the person can read why the app closes.
    if (quits) hooks.quit();
  }
}

/**
 * `quits` must match what the caller then does, as it chooses between the text that announces the
 * end and the one that says the app still runs.
 */
export function describeActivateFailure(error: unknown, quits: boolean, supportAddress: string): string {
  const [headline, guidance] = quits
    ? [
        'Dovra could not open a window and has to close.',
        'Launch it again. If it keeps failing, restart your computer, then send this message to',
      ]
    : [
        'Dovra could not open a new window.',
        'The app is still running, so nothing has been lost. Try again from the taskbar or the Dock. If it keeps failing, quit Dovra and launch it again, then send this message to',
      ];
  const told = redactDiagnostic(describeUnknownError(error));
  return [headline, '', `${guidance} ${supportAddress}:`, '', told].join('\n');
}

/**
 * The `await` inside `try` is needed: without it a rejected promise would go past the `catch` to
 * the caller. A result of `false` or `undefined` is returned as it is; `otherwise` replaces a
 * failure alone.
 */
async function attempt<T>(run: () => T | PromiseLike<T>, otherwise?: T): Promise<T | undefined> {
  try {
    return await run();
  } catch {
    return otherwise;
  }
}
