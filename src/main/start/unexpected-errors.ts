import { describeStartupDiagnostic } from '../../foundation/redaction/describe-error.ts';
import type { CrashReporter } from '../../platform/contract.ts';
import { logError } from '../log.ts';

const LOG_CHARS = 2_000;

/**
 * A fault that nobody expected is told and reported, and the app goes on: its end would take the person's terminals
 * and the assistant's running work with it.
 */
export function surviveUnexpectedErrors(
  app: Pick<NodeJS.Process, 'on' | 'stdout' | 'stderr'>,
  crashReporter: Pick<CrashReporter, 'captureException'>,
): void {
  const tell = (error: unknown) => {
    crashReporter.captureException(error, { tags: { area: 'desktop.main' } });
    logError('unexpected error: ', describeStartupDiagnostic(error), LOG_CHARS);
  };
  app.on('uncaughtException', tell);
  app.on('unhandledRejection', tell);
  // The terminal that the app was started from may close long before the app does.
  for (const output of [app.stdout, app.stderr]) output.on('error', () => {});
}
