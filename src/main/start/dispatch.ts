import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { describeStartupDiagnostic } from '../../foundation/redaction/describe-error.ts';
import { logError, logWarning } from '../log.ts';
import { runStartupGuarded, type StartupHooks } from './guarded-start.ts';
import { launchedHidden, MACHINE_START_ARG } from './install-kind.ts';
import type { Startup } from './startup.ts';

const REPORT_FLUSH_MS = 2_000;
const STARTUP_LOG_CHARS = 2_000;
const SHELL_LOST_TITLE = 'Dovra has to close';

/** The running app, as the process's own events reach it. */
export interface Shell {
  start(): Promise<void>;
  /** Brings the window forward, or opens one. */
  open(): void;
  /** True when a quit was under way and the app now goes on. */
  cancelQuit(): boolean;
}

/** One app runs per account and data folder: a second start hands its command line to the first and ends. */
export async function dispatch(startup: Startup, createShell: () => Shell): Promise<void> {
  const { platform, state } = startup;
  const { app } = platform;

  async function start(): Promise<void> {
    if (!(await app.takeSingleInstanceLock())) {
      logWarning('the app runs already, and this start was handed to it');
      return app.exit(0);
    }
    // Before every other listener: from now on closing a window ends it.
    app.onBeforeQuit(() => {
      state.quitting = true;
    });
    const shell = createShell();
    followApp(startup, shell);
    await app.whenReady();
    await shell.start();
  }
  await runStartupGuarded(start, startupHooks(startup));
}

/** What happens to the app as a whole, for as long as it runs. */
function followApp({ platform: { app, dialogs }, state }: Startup, shell: Shell): void {
  app.onSecondInstance(argv => {
    if (launchedHidden({ platform: app.platform, argv })) return;
    if (shell.cancelQuit()) state.quitting = false;
    state.introduceOnOwnLaunch?.();
    state.introduceOnOwnLaunch = null;
    shell.open();
  });
  app.onAllWindowsClosed(() => {
    if (app.platform !== 'darwin' && state.presence !== 'collector') app.quit();
  });
  app.onActivate(shell.open);
  app.onShellLost(async sentence => {
    // When the person's session ends, the system ends the browser and the app at once: no news for anybody.
    if (!state.quitting) await dialogs.errorBox(SHELL_LOST_TITLE, sentence).catch(() => {});
    app.quit();
  });
}

function startupHooks({ platform, settings }: Startup): StartupHooks {
  const { app, crashReporter, dialogs } = platform;
  return {
    supportAddress: settings.supportAddress,
    exit: code => app.exit(code),
    showErrorBox(title, text) {
      // Nobody asked for the fleet's start at sign-in: it fails in silence.
      if (!app.argv.includes(MACHINE_START_ARG)) return dialogs.errorBox(title, text);
    },
    async reportError(error) {
      crashReporter.captureException(error, { tags: { area: 'desktop.startup' } });
      logError('startup failed: ', describeStartupDiagnostic(error), STARTUP_LOG_CHARS);
      const flush = () => crashReporter.flush(REPORT_FLUSH_MS);
      await boundedCall(flush, REPORT_FLUSH_MS, 'crash report flush').catch(() => {});
    },
  };
}
