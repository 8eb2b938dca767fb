/*
 * Wires one browser process to the parts that need it: windows, page guard, cookies, dialogs,
 * downloads and the app's life. These parts are made before a browser runs and reach it through
 * functions that look it up when called. `whenReady` then starts the browser and connects the
 * parts that follow its events. The closures share the state of that browser, and once it is lost
 * it is not started again; dialogs can fall back to a second one.
 */
import { join } from 'node:path';
import type { AppProcess, Platform, PlatformName, Sealing } from '../contract.ts';
import { createSignal } from '../signal.ts';
import { createAppLife } from './app-life.ts';
import { type Browser, startBrowser } from './browser.ts';
import type { BrowserDeps } from './browser-launch.ts';
import { createCookieJournal } from './cookie-journal.ts';
import { createCookieJar } from './cookies.ts';
import { createDialogs } from './dialogs.ts';
import { createDownloads } from './downloads.ts';
import { createPageGuard } from './page-guard.ts';
import { createSessionRequest } from './session-request.ts';
import { createWindows } from './windows.ts';

export interface ShellOptions {
  appName: string;
  platform: PlatformName;
  env: NodeJS.ProcessEnv;
  asRoot: boolean;
  extensionFolder: string;
  developerTools: boolean;
  /** A program in place of the installed browsers. */
  program?: string;
  path: AppProcess['path'];
  sealing: Sealing;
  endProcess(code: number): void;
  log(line: string): void;
}

export type Shell = ReturnType<typeof createShell>;

/** The windows, pages and session of the app in an installed browser, which lives and ends with it. */
export function createShell(options: ShellOptions) {
  const {
    appName,
    platform,
    env,
    asRoot,
    extensionFolder,
    developerTools,
    program,
    path,
    sealing,
    endProcess,
    log,
  } = options;
  const shellLost = createSignal<[string]>();
  let hardwareAcceleration = true;
  let browser: Browser | null = null;
  // Set once and not cleared. `browser` keeps its object after a loss, so both have to be checked.
  let lost = false;
  let starting: Promise<void> | null = null;
  let boxBrowser: Promise<Browser> | null = null;

  // Looked up on each call, because the parts below are created while `browser` is still null.
  const runningBrowser = () => {
    if (!browser || lost) throw new Error('The browser that shows the windows does not run.');
    return browser;
  };
  const guard = createPageGuard(runningBrowser, log);
  const windows = createWindows({ appName, browser: runningBrowser, guard, log });
  const jar = createCookieJar(runningBrowser);
  const dialogs = createDialogs({
    browser: browserForDialogs,
    surfaceOf: windows.surfaceOf,
    home: () => path('home'),
    env,
    log,
  });
  const downloads = createDownloads({
    waitingFolder: () => join(path('userData'), 'downloads'),
    downloadsFolder: () => path('downloads'),
    dialogs,
    pageOfFrame: windows.pageOfFrame,
    windowOf: windows.windows.windowOf,
    log,
  });
  let journal: ReturnType<typeof createCookieJournal> | null = null;
  const life = createAppLife({
    windows: windows.windows,
    onAllWindowsClosed: windows.onAllClosed,
    isBrowserLost: () => lost,
    onCloseRefused: windows.onCloseRefused,
    async closeBrowser() {
      // The browser for boxes is only told to end; its end is not awaited.
      void boxBrowser?.then(({ drop }) => drop());
      if (!browser || lost) return;
      // The journal may go only after an orderly end. When `close` gives false the browser was
      // killed, perhaps before its store was written, so the file stays for the next start to
      // restore.
      if (await browser.close()) await journal?.close();
    },
    dropBrowser() {
      browser?.drop();
      void boxBrowser?.then(({ drop }) => drop());
    },
    endProcess,
  });

  function start(profileFolder: string) {
    const deps: BrowserDeps = {
      appName,
      platform,
      env,
      asRoot,
      profileFolder,
      extensionFolder,
      hardwareAcceleration,
      developerTools,
      log,
      ...(program !== undefined && { program }),
    };
    return startBrowser(deps);
  }

  async function open(keychainRead: Promise<void>) {
    browser = await start(join(path('userData'), 'browser'));
    // `lost` is set first, so that whoever hears of the loss already finds the browser
    // unavailable.
    browser.onLost(sentence => {
      lost = true;
      shellLost.emit(sentence);
      windows.endAll();
    });
    windows.follow(browser);
    jar.follow(browser);
    journal = createCookieJournal({ file: join(path('userData'), 'cookies.sealed'), jar, sealing, log });
    // Restoring waits for the keychain, as the journal has to be unsealed. Following changes
    // starts only afterwards: a write before that could replace or remove the file that still
    // holds the cookies of a crashed run.
    await Promise.all([downloads.follow(browser), keychainRead.then(journal.restore)]);
    journal.follow();
  }

  /** A box may have to tell that the app's browser did not start or has gone: then it gets one of its own. */
  async function browserForDialogs(): Promise<Browser> {
    // A start under way is awaited, and its failure is swallowed here because it only decides
    // which browser to use.
    await starting?.catch(() => {});
    if (browser && !lost) return browser;
    if (!boxBrowser) {
      // Stored as a promise before any wait, so that boxes asked for at the same time share one
      // browser. Its own folder keeps it apart from the app's profile.
      boxBrowser = start(join(path('userData'), 'browser-for-boxes'));
      const forget = () => {
        boxBrowser = null;
      };
      // Forgotten both when it is lost and when it fails to start, so the next box tries afresh.
      boxBrowser.then(({ onLost }) => onLost(forget), forget);
    }
    return boxBrowser;
  }

  const session: Platform['session'] = {
    cookiesFor: jar.ofUrl,
    onCookieChanged: jar.onChanged,
    async flushCookies() {
      if (!journal) throw new Error('The browser does not run yet.');
      await journal.flush();
    },
    request: createSessionRequest({ jar, userAgent: () => runningBrowser().userAgent, log }),
    // The inner `fetch` is the global one, not this property.
    fetch: (...request) => fetch(...request),
    setPermissionHandlers: guard.setPermissionHandlers,
    setDisplayMediaHandler: guard.setDisplayMediaHandler,
    setCertificateHandler: guard.setCertificateHandler,
    onDownload: downloads.onStarted,
    // The browser tells nobody but the person which words it takes for misspelled, so none is ever offered.
    addWordToDictionary() {},
  };

  return {
    ...life,
    /** The browser starts meanwhile; only what the session keeps is sealed. */
    whenReady: (keychainRead: Promise<void>) => (starting ??= open(keychainRead)),
    onShellLost: shellLost.on,
    // Has to come before `whenReady`, which reads the flag as it launches. Later calls reach only
    // a browser for boxes that has yet to start.
    disableHardwareAcceleration() {
      hardwareAcceleration = false;
    },
    windows: windows.windows,
    requests: windows.requests,
    session,
    dialogs,
    writeClipboard: windows.writeClipboard,
  };
}
