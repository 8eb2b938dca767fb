import { existsSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type { Platform, PlatformName } from '../contract.ts';
import { type AppFacts, createAppFacts } from './app-facts.ts';
import { createApplicationsFolder } from './applications-folder.ts';
import { createCrashReporter } from './crash-reporter.ts';
import { createHelperProcesses } from './helper-processes.ts';
import { createInstanceLock, type InstanceLock } from './instance-lock.ts';
import { createLoginItems } from './login-items.ts';
import { openBus, sessionBusAddress, systemBusAddress } from './message-bus.ts';
import { createNotifications } from './notifications.ts';
import { createOpenOutside } from './open-outside.ts';
import { createPower } from './power.ts';
import { createSealing, openKeychainEntry } from './sealing.ts';
import { createTrayMaker } from './tray.ts';

export interface SystemOptions {
  /** As the package names the app; `facts.setName` may change it until the data folder is read. */
  name: string;
  version: string;
  mainScriptFolder: string;
  /** What the person knows the app as. */
  displayName: string;
  /** The picture beside notifications. */
  iconPath: string;
  /** Left out: whether the running program is one of our own, and not a plain Node. */
  packaged?: boolean;
  /**
   * For a run against the local services: seals with a key file where there is no keychain. A packaged app never
   * does, whatever stands here.
   */
  sealWithKeyFile: boolean;
  log(line: string): void;
}

export type SystemServices = Pick<
  Platform,
  | 'sealing'
  | 'power'
  | 'loginItems'
  | 'tray'
  | 'notifications'
  | 'helpers'
  | 'crashReporter'
  | 'openExternal'
  | 'openPath'
> & {
  facts: AppFacts;
  applicationsFolder: ReturnType<typeof createApplicationsFolder>;
  lock: InstanceLock;
  /** Before the first window: reads the keychain and looks for the desktop's services. Never fails. */
  start(): Promise<void>;
};

/** How long the first window may wait for the desktop's services. They count whenever they come. */
const SERVICES_MS = 2_000;

/** What the operating system does for the app, as far as this process can reach it. Needs no browser. */
export function createSystem(options: SystemOptions): SystemServices {
  const { name, version, mainScriptFolder, displayName, iconPath, sealWithKeyFile, log } = options;
  const { env, argv, execPath, pid } = process;
  const platform = platformName(process.platform);
  const home = homedir();
  const temp = tmpdir();
  const openSessionBus = () => openBus(sessionBusAddress(env));
  const openSystemBus = () => openBus(systemBusAddress(env));

  const facts = createAppFacts({
    name,
    version,
    mainScriptFolder,
    ...(options.packaged !== undefined && { packaged: options.packaged }),
    platform,
    arch: process.arch,
    executablePath: execPath,
    argv,
    env,
    home,
    temp,
    currentFolder: process.cwd(),
  });
  const dataFolder = () => facts.path('userData');
  const { sealing, start: startSealing } = createSealing({
    platform,
    openEntry: () => openKeychainEntry(facts.name()),
    keyFile: sealWithKeyFile && !facts.packaged ? () => join(dataFolder(), 'sealing-key') : null,
    log,
  });
  const { power, start: startPower } = createPower({ platform, openSystemBus, env, log });
  const { notifications, start: startNotifications } = createNotifications({
    platform,
    openSessionBus,
    appName: displayName,
    icon: existsSync(iconPath) ? iconPath : '',
    log,
  });

  return {
    facts,
    applicationsFolder: createApplicationsFolder({ platform, executablePath: execPath, home }),
    lock: createInstanceLock({ dataFolder, platform, argv, temp }),
    sealing,
    power,
    notifications,
    loginItems: createLoginItems({
      platform,
      env,
      home,
      command: facts.packaged ? [execPath] : [execPath, ...argv.slice(1, 2)],
      appName: facts.name,
    }),
    tray: createTrayMaker({ platform, openSessionBus, id: 'larkpin', processId: pid }),
    helpers: createHelperProcesses(),
    crashReporter: createCrashReporter({ fetch, now: Date.now }),
    ...createOpenOutside({ platform, env }),
    async start() {
      const services = [startPower, startNotifications].map(start =>
        boundedCall(start, SERVICES_MS, 'looking for the desktop’s services').catch(() => {}),
      );
      await Promise.all([startSealing(), ...services]);
    },
  };
}

function platformName(platform: NodeJS.Platform): PlatformName {
  return platform === 'win32' || platform === 'darwin' ? platform : 'linux';
}
