/*
 * Works out once, from the platform and the environment, the values that the main process starts
 * from, and returns them as one object. Crash reporting starts right after the settings are built,
 * so the later steps already run with it. Then come the facts about this copy, from which the
 * installed state, the Windows app id and the move offer are derived. The shell state is made last
 * and gives the dialogs their window list.
 */
import { join } from 'node:path';
import {
  scrubBreadcrumb,
  scrubSentryEvent,
  scrubSentryLog,
} from '../../foundation/redaction/crash-report-scrubbers.ts';
import type { Platform } from '../../platform/contract.ts';
import { isExternalAddress, resolveRunOrigins } from '../../policy/origins.ts';
import { createNativeDialogs } from '../window/native-dialogs.ts';
import { createRevealHold } from '../window/reveal-hold.ts';
import { createSleepWatch } from '../window/sleep-watch.ts';
import { buildSettings } from './build-settings.ts';
import {
  type InstalledCopy,
  iconFile,
  isInstalledRelease,
  isStorePackage,
  offersMoveToApplications,
  windowsAppUserModelId,
} from './install-kind.ts';
import { createShellState } from './shell-state.ts';

export const APP_DISPLAY_NAME = 'Dovra';
/** Keeps a development build's data apart from the installed app's. */
const DEV_APP_NAME = '@corvanta/desktop-dev';

export interface StartupFacts {
  platform: Platform;
  env: NodeJS.ProcessEnv;
  exists(path: string): boolean;
}

/** What every part of the main process shares, made before anything runs. Opens no window. */
export function createStartup({ platform, env, exists }: StartupFacts) {
  const { app, crashReporter } = platform;
  if (!app.packaged) app.setName(DEV_APP_NAME);

  const settings = buildSettings(app.packaged, env);
  // Without a DSN the reporter is never started. With one, events, transactions, breadcrumbs and
  // logs each get a scrubber, so a new kind of report needs its own hook here.
  if (settings.crashReportDsn !== '') {
    crashReporter.start({
      dsn: settings.crashReportDsn,
      release: `corvanta-desktop@${app.version}`,
      environment: app.packaged ? 'production' : 'development',
      beforeSend: scrubSentryEvent,
      beforeSendTransaction: scrubSentryEvent,
      beforeBreadcrumb: scrubBreadcrumb,
      beforeSendLog: scrubSentryLog,
    });
  }

  const { origins, useLoopback } = resolveRunOrigins(settings, {
    packaged: app.packaged,
    forceLoopback: env.DESKTOP_FORCE_LOOPBACK,
  });
  // Spread into both the installed check and the move offer, so that the two judge from the same
  // facts.
  const copy = {
    platform: app.platform,
    packaged: app.packaged,
    ownProfile: app.userDataDirGiven,
    execPath: app.executablePath,
    windowsStore: isStorePackage(app.platform, app.executablePath),
  };
  const installed = isInstalledRelease({
    ...copy,
    exists,
    inApplicationsFolder: () => app.inApplicationsFolder(),
  });
  // The last three fields are fixed values, not looked up here, and the app id below is worked out
  // with them as they stand.
  const installedCopy: InstalledCopy = {
    platform: app.platform,
    installed,
    windowsStore: copy.windowsStore,
    packageFamily: null,
    rootInstalled: false,
    collectorMoves: false,
  };
  const appUserModelId = windowsAppUserModelId(installedCopy);
  if (appUserModelId !== null) app.setAppUserModelId(appUserModelId);

  const state = createShellState({
    platform: app.platform,
    argv: app.argv,
    // Asks the platform anew on each call, so windows opened after startup are seen too.
    appWindows: () => platform.windows.all(),
  });

  return {
    platform,
    env,
    settings,
    origins,
    useLoopback,
    installedCopy,
    /** macOS: this copy runs from where it was downloaded, and may move itself to where apps belong. */
    moveOffered: offersMoveToApplications({ ...copy, installed }),
    state,
    revealHold: createRevealHold(),
    sleepWatch: createSleepWatch(),
    dialogs: createNativeDialogs({
      title: APP_DISPLAY_NAME,
      windows: state.appWindows,
      dialogs: platform.dialogs,
    }),
    icon: (name: string) => join(app.mainScriptFolder, 'assets', iconFile(name, app.platform)),

    /** Hands https, http and mailto addresses to the system; everything else goes nowhere. */
    openExternalIfSafe(url: string): void {
      // The caller is not told whether the system took the address. The empty catch keeps a failed
      // opening from surfacing as an unhandled rejection.
      if (isExternalAddress(url)) platform.openExternal(url).catch(() => {});
    },
  };
}

export type Startup = ReturnType<typeof createStartup>;
