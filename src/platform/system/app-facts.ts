import { readFileSync } from 'node:fs';
import { basename, dirname, posix, win32 } from 'node:path';
import type { AppProcess, PlatformName } from '../contract.ts';

export interface AppFactsOptions {
  /** As the package names it; the data folder carries it until `setName` gives another. */
  name: string;
  version: string;
  /** The folder of the script that this process started with. */
  mainScriptFolder: string;
  /** Left out: whether the program is one of our own, and not a plain Node. */
  packaged?: boolean;
  platform: PlatformName;
  arch: string;
  executablePath: string;
  argv: readonly string[];
  env: NodeJS.ProcessEnv;
  home: string;
  temp: string;
  currentFolder: string;
}

export type AppFacts = Pick<
  AppProcess,
  | 'packaged'
  | 'version'
  | 'platform'
  | 'arch'
  | 'executablePath'
  | 'resourcesPath'
  | 'mainScriptFolder'
  | 'argv'
  | 'userDataDirGiven'
  | 'name'
  | 'setName'
  | 'path'
>;

const USER_DATA_SWITCH = '--user-data-dir';

/** What the app knows of itself before anything has started. */
export function createAppFacts(options: AppFactsOptions): AppFacts {
  const { platform, executablePath, mainScriptFolder, argv, home, temp, currentFolder } = options;
  const { join, resolve } = platform === 'win32' ? win32 : posix;
  const packaged =
    options.packaged ?? !/^node(\.exe)?$/i.test(basename(executablePath.replaceAll('\\', '/')));
  const resourcesPath = packaged ? packagedResources(platform, executablePath) : mainScriptFolder;
  const givenFolder = switchValue(argv, USER_DATA_SWITCH);
  let name = options.name;
  let dataFolderRead = false;

  function userData(): string {
    dataFolderRead = true;
    return givenFolder ? resolve(currentFolder, givenFolder) : join(settingsFolder(options), name);
  }

  return {
    packaged,
    version: options.version,
    platform,
    arch: options.arch,
    executablePath,
    resourcesPath,
    mainScriptFolder,
    argv,
    userDataDirGiven: givenFolder !== null,
    name: () => name,
    setName(to) {
      if (to !== name && dataFolderRead) throw new Error('The data folder is in use under the earlier name.');
      name = to;
    },
    path(which) {
      switch (which) {
        case 'userData':
          return userData();
        case 'logs':
          return platform === 'darwin' && !givenFolder
            ? join(home, 'Library/Logs', name)
            : join(userData(), 'logs');
        case 'temp':
          return temp;
        case 'home':
          return home;
        case 'downloads':
          return (platform === 'linux' && chosenDownloads(options)) || join(home, 'Downloads');
        case 'resources':
          return resourcesPath;
      }
    },
  };
}

/** The value of "--name=value"; "" for the bare switch, null without one. What follows "--" are no switches. */
function switchValue(argv: readonly string[], name: string): string | null {
  const end = argv.indexOf('--');
  const switches = end < 0 ? argv : argv.slice(0, end);
  // As with every switch, the last one counts.
  const found = switches.findLast(argument => argument === name || argument.startsWith(`${name}=`));
  return found === undefined ? null : found.slice(name.length + 1);
}

function settingsFolder({ platform, env, home }: AppFactsOptions): string {
  switch (platform) {
    case 'win32':
      return env.APPDATA || win32.join(home, 'AppData', 'Roaming');
    case 'darwin':
      return posix.join(home, 'Library/Application Support');
    case 'linux':
      return xdgConfigHome(env, home);
  }
}

/** A relative value is invalid and passed over, as everywhere on such desktops. */
export function xdgConfigHome(env: NodeJS.ProcessEnv, home: string): string {
  const given = env.XDG_CONFIG_HOME;
  return given && posix.isAbsolute(given) ? given : posix.join(home, '.config');
}

function packagedResources(platform: PlatformName, executablePath: string): string {
  if (platform === 'win32') return win32.join(win32.dirname(executablePath), 'resources');
  const folder = dirname(executablePath);
  return platform === 'darwin' ? posix.join(folder, '../Resources') : posix.join(folder, 'resources');
}

/** The Downloads folder that the person chose; desktops keep it in a file of shell assignments. */
function chosenDownloads({ env, home }: AppFactsOptions): string | null {
  try {
    const text = readFileSync(posix.join(xdgConfigHome(env, home), 'user-dirs.dirs'), 'utf8');
    const value = /^\s*XDG_DOWNLOAD_DIR="((?:\\.|[^"\\])*)"/m.exec(text)?.[1];
    const path = value?.replace(/\\(.)/g, '$1').replace(/^\$HOME(?=\/|$)/, home);
    return path && posix.isAbsolute(path) ? path : null;
  } catch {
    return null;
  }
}
