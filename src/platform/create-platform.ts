import { join } from 'node:path';
import { createShell } from './chromium/create-shell.ts';
import type { Platform } from './contract.ts';
import { createSystem, type SystemOptions } from './system/create-system.ts';

export interface PlatformOptions extends SystemOptions {
  /** A browser program in place of the installed ones. */
  browserProgram?: string;
}

const SAME_SIGNAL_MS = 1_000;

/** The desktop of this computer: its services, and the app's windows in an installed browser. */
export function createPlatform(options: PlatformOptions): Platform {
  const { displayName, mainScriptFolder, browserProgram, log } = options;
  const system = createSystem(options);
  const { facts, lock, applicationsFolder, start: startSystem, ...services } = system;
  const shell = createShell({
    appName: displayName,
    platform: facts.platform,
    env: process.env,
    asRoot: process.getuid?.() === 0,
    extensionFolder: join(mainScriptFolder, 'extension'),
    developerTools: !facts.packaged,
    path: facts.path,
    sealing: system.sealing,
    endProcess: code => process.exit(code),
    log,
    ...(browserProgram !== undefined && { program: browserProgram }),
  });
  const { windows, requests, session, dialogs, writeClipboard, whenReady: openShell, ...life } = shell;
  let ready: Promise<void> | null = null;

  // What ends other programs ends this one in order too; whoever is in a hurry asks again. A terminal and the
  // program that started us may both pass on the same Ctrl+C.
  let firstSignal = 0;
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (firstSignal === 0) {
        firstSignal = Date.now();
        life.quit();
      } else if (Date.now() - firstSignal > SAME_SIGNAL_MS) life.exit(1);
    });
  }

  life.onBeforeQuit(event => {
    lock.mayEnd();
    // The other listeners have answered by then.
    queueMicrotask(() => event.defaultPrevented && lock.goOn());
  });
  life.onQuitRefused(lock.goOn);

  return {
    ...services,
    windows,
    requests,
    session,
    dialogs,
    displays: { onChanged: () => () => {} },
    writeClipboard,
    app: {
      ...facts,
      ...life,
      takeSingleInstanceLock: lock.take,
      onSecondInstance: lock.onSecondInstance,
      ...applicationsFolder,
      // Windows and macOS know an app by what it was installed as.
      setAppUserModelId() {},
      registerScheme() {},
      onActivate: () => () => {},
      takeFocus() {},
      whenReady: () => (ready ??= openShell(startSystem())),
    },
  };
}
