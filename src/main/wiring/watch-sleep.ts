/*
 * Passes the computer's suspend and resume signals to the sleep watch and, if crash reports have
 * an address, also to a watch that turns blocks of the main process's event loop into breadcrumbs.
 */
import type { Startup } from '../start/startup.ts';
import { watchEventLoopBlocks } from '../window/event-loop-blocks.ts';

/** Tells those who measure time when the computer sleeps. */
export function watchSleep({ platform, sleepWatch, settings }: Startup): void {
  const { power, crashReporter } = platform;
  power.onSuspend(sleepWatch.suspended);
  power.onResume(sleepWatch.resumed);

  if (settings.crashReportDsn === '') return;
  const blocks = watchEventLoopBlocks(blockedMs =>
    crashReporter.addBreadcrumb({
      category: 'desktop.event-loop',
      level: 'warning',
      message: `the main process was blocked for ${blockedMs} ms`,
      data: { blockedMs },
    }),
  );
  power.onSuspend(blocks.suspended);
  power.onResume(blocks.resumed);
}
