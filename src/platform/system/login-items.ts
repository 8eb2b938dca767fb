import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { writeFileAtomicallySync } from '../../foundation/files/atomic-write-sync.ts';
import { runSync } from '../../foundation/processes/run-program.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import { requiredSystem32Program } from '../../foundation/windows/windows-folder.ts';
import type { LoginItemState, LoginItems, PlatformName } from '../contract.ts';
import { xdgConfigHome } from './app-facts.ts';

export interface LoginItemsDeps {
  platform: PlatformName;
  env: NodeJS.ProcessEnv;
  home: string;
  /** How this app is started: the program, and the script of an unpackaged one. */
  command: readonly string[];
  appName(): string;
  /** Runs reg.exe. */
  registry?(args: readonly string[]): { status: number | null; stdout: string };
}

/** What the system starts when the person signs in. */
export function createLoginItems(deps: LoginItemsDeps): LoginItems {
  return deps.platform === 'win32' ? registryItems(deps) : fileItems(deps);
}

// ── Linux and macOS: one file for each item ─────────────────────────────────────────────────────────────

function fileItems({ platform, env, home, command, appName }: LoginItemsDeps): LoginItems {
  const linux = platform === 'linux';
  const folder = linux
    ? posix.join(xdgConfigHome(env, home), 'autostart')
    : posix.join(home, 'Library/LaunchAgents');
  const fileOf = (name: string) =>
    posix.join(folder, name.replace(/[^\w.-]+/g, '-').replace(/^-/, '') + (linux ? '.desktop' : '.plist'));

  return {
    read() {
      const text = readIfThere(fileOf(appName()));
      // The desktop's own settings turn an entry off by a line in it.
      const on =
        text !== null && !/^\s*(Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false)/im.test(text);
      return { openAtLogin: on, executableWillLaunchAtLogin: on, launchItems: [] };
    },
    write({ openAtLogin, enabled = true, path, args = [], name = appName() }) {
      const file = fileOf(name);
      if (!openAtLogin || !enabled) return rmSync(file, { force: true });
      mkdirSync(folder, { recursive: true });
      const started = [...(path ? [path] : command), ...args];
      writeFileAtomicallySync(file, linux ? desktopEntry(name, started) : launchAgent(name, started), 0o644);
    },
  };
}

function desktopEntry(name: string, command: readonly string[]): string {
  return `[Desktop Entry]\nType=Application\nName=${name}\nExec=${command.map(quoteExec).join(' ')}\n`;
}

/** Quoted twice: the line's own quotes, and the backslashes of every value in such a file. "%" starts a field. */
function quoteExec(argument: string): string {
  const quoted = `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n');
}

function launchAgent(name: string, command: readonly string[]): string {
  const text = (value: string) =>
    `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</string>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key>${text(name)}
<key>ProgramArguments</key><array>${command.map(text).join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}

function readIfThere(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

// ── Windows: the registry's lists of programs to run ────────────────────────────────────────────────────

const WINDOWS = 'Software\\Microsoft\\Windows\\CurrentVersion';
const RUN = `${WINDOWS}\\Run`;
/** Where Windows notes what the person turned off: the first byte is odd then. */
const APPROVED = `${WINDOWS}\\Explorer\\StartupApproved\\Run`;
const ON = `02${'00'.repeat(11)}`;
const OFF = `03${'00'.repeat(11)}`;
const HIVES = [
  ['user', 'HKCU'],
  ['machine', 'HKLM'],
] as const;
const REGISTRY_MS = 30_000;

function registryItems({ command, appName, registry = runRegistry }: LoginItemsDeps): LoginItems {
  function change(...args: string[]) {
    const { status } = registry([...args, '/f']);
    if (status !== 0) throw new Error(`reg.exe ${args[0]} ended with ${status}`);
  }

  /** Name and data of each value; a key that is not there has none. */
  function valuesOf(key: string): Map<string, string> {
    const { status, stdout } = registry(['query', key]);
    if (status !== 0 && status !== 1) throw new Error(`reg.exe query ended with ${status}`);
    const lines = stdout.matchAll(/^ {4}(.+?) {4}REG_(?:SZ|EXPAND_SZ|BINARY) {4}(.*?)\r?$/gm);
    return new Map(Array.from(lines, ([, name, data]) => [name!, data!]));
  }

  return {
    read({ path, args = [] } = {}): LoginItemState {
      const program = comparable(commandLine([path ?? command[0]!]));
      const wanted = comparable(commandLine([...(path ? [path] : command), ...args]));
      const items = HIVES.flatMap(([scope, hive]) => {
        const states = valuesOf(`${hive}\\${APPROVED}`);
        return Array.from(valuesOf(`${hive}\\${RUN}`), ([name, value]) => ({
          name,
          scope,
          starts: comparable(value),
          enabled: Number.parseInt((states.get(name) ?? ON).slice(0, 2), 16) % 2 === 0,
        }));
      }).filter(({ starts }) => `${starts} `.startsWith(`${program} `));
      return {
        openAtLogin: items.some(({ starts }) => starts === wanted),
        executableWillLaunchAtLogin: items.some(({ enabled }) => enabled),
        launchItems: items.map(({ name, scope, enabled }) => ({ name, scope, enabled })),
      };
    },
    write({ openAtLogin, enabled = true, path, args = [], name = appName() }) {
      const key = `HKCU\\${RUN}`;
      if (openAtLogin) {
        const value = commandLine([...(path ? [path] : command), ...args]);
        change('add', key, '/v', name, '/t', 'REG_SZ', '/d', value);
        change('add', `HKCU\\${APPROVED}`, '/v', name, '/t', 'REG_BINARY', '/d', enabled ? ON : OFF);
      } else if (valuesOf(key).has(name)) {
        change('delete', key, '/v', name);
      }
    },
  };
}

function runRegistry(args: readonly string[]) {
  return runSync(requiredSystem32Program('reg.exe'), args, { timeout: REGISTRY_MS, windowsHide: true });
}

/** Paths are quoted, other arguments only where a blank would part them. None of ours holds a quotation mark. */
function commandLine(command: readonly string[]): string {
  return command
    .map(argument => (win32.isAbsolute(argument) || /\s/.test(argument) ? `"${argument}"` : argument))
    .join(' ');
}

/** reg.exe prints in the console's old code page, which leaves other letters unreadable. */
function comparable(commandText: string): string {
  return commandText.toLowerCase().replace(/[^\x20-\x7e]+|\?+/g, '?');
}
