import { type ChildProcess, spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { type PlatformName, PlatformUnavailable } from '../contract.ts';
import { findBrowser } from './browser-programs.ts';
import { createDevtoolsConnection, type DevtoolsConnection } from './devtools-connection.ts';

/** The first version with everything that the windows need. */
const OLDEST_VERSION = 140;
const START_MS = 30_000;
/** A browser left behind by an app that was killed takes this long to end, and keeps its profile until then. */
const PROFILE_FREE_MS = 10_000;
const TRY_AGAIN_MS = 250;

export interface BrowserDeps {
  /** What the person knows the app as. */
  appName: string;
  platform: PlatformName;
  env: NodeJS.ProcessEnv;
  /** Runs as the computer's administrator, where the browser's own sandbox refuses to start. */
  asRoot: boolean;
  profileFolder: string;
  /** The extension that opens windows and hears of cookies. */
  extensionFolder: string;
  hardwareAcceleration: boolean;
  /** The browser's own tools, which reach everything that a page does: for who develops the app. */
  developerTools: boolean;
  /** A program in place of the installed browsers. */
  program?: string;
  log(line: string): void;
}

export interface LaunchedBrowser {
  child: ChildProcess;
  connection: DevtoolsConnection;
  userAgent: string;
}

/** Starts the installed browser without a window. Rejects with a sentence for the person. */
export async function launchBrowser(deps: BrowserDeps): Promise<LaunchedBrowser> {
  const { appName, platform, env } = deps;
  const program = deps.program ?? (await findBrowser(platform, env));
  if (!program) {
    throw new PlatformUnavailable(
      `${appName} shows its windows with Chromium, Google Chrome or Microsoft Edge, and none of them is installed.`,
    );
  }
  const { child, connection, version, userAgent } = await launch(program, deps);
  const major = Number(/\/(\d+)/.exec(version)?.[1] ?? 0);
  if (major < OLDEST_VERSION) {
    child.kill('SIGKILL');
    throw new PlatformUnavailable(
      `${appName} needs version ${OLDEST_VERSION} or later of the browser that shows its windows, and ${program} is version ${major}. Please update it.`,
    );
  }
  endWithApp(child, platform);
  return { child, connection, userAgent };
}

async function launch(program: string, deps: BrowserDeps) {
  const { appName, profileFolder } = deps;
  // A crashed page leaves its memory in a file, which must not lie among those of the person's own browser, from
  // where they may be sent. Nobody reads ours: the next start removes it.
  const memoryDumps = join(profileFolder, 'crashed-pages');
  rmSync(memoryDumps, { recursive: true, force: true });
  for (
    const end = Date.now() + PROFILE_FREE_MS;
    ;
    await new Promise(resolve => setTimeout(resolve, TRY_AGAIN_MS))
  ) {
    const child = spawn(program, browserArguments(deps), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      // A group of its own: Ctrl+C in a terminal reaches only the app, which then quits in order.
      detached: deps.platform !== 'win32',
      env: { ...deps.env, BREAKPAD_DUMP_LOCATION: memoryDumps },
    });
    const [, , , input, output] = child.stdio;
    const connection = createDevtoolsConnection(output as Readable, input as Writable);
    const ended = new Promise<string>(resolve => {
      child.once('error', error => resolve(error.message));
      child.once('exit', (code, signal) => resolve(signal ?? `code ${code}`));
    });
    void ended.then(how => connection.close(new Error(`The browser ended (${how}).`)));
    try {
      const { product, userAgent } = await boundedCall(
        () => connection.send('Browser.getVersion'),
        START_MS,
        'starting the browser',
      );
      return { child, connection, version: product, userAgent };
    } catch (error) {
      // A signal to a program that never started would reach the app itself.
      if (child.pid !== undefined) child.kill('SIGKILL');
      deps.log(`browser start failed: ${error}`);
      // Code 0: it handed over to another browser that still uses the profile.
      if (child.exitCode === 0 && Date.now() < end) continue;
      throw new PlatformUnavailable(
        `The browser that shows the windows of ${appName} did not start (${program}).`,
      );
    }
  }
}

function browserArguments({
  platform,
  env,
  asRoot,
  profileFolder,
  hardwareAcceleration,
  appName,
}: BrowserDeps) {
  return [
    '--remote-debugging-pipe',
    // Only over the pipe: lets the app load its own extension.
    '--enable-unsafe-extension-debugging',
    `--user-data-dir=${profileFolder}`,
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-crash-reporter',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-sync',
    '--disable-features=Translate,MediaRouter,OptimizationHints',
    '--hide-crash-restore-bubble',
    // Hidden windows run on.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    ...(platform === 'linux' ? [`--class=${appName}`] : []),
    ...(usesX11(platform, env) ? ['--ozone-platform=x11'] : []),
    ...(hardwareAcceleration ? [] : ['--disable-gpu']),
    ...(asRoot ? ['--no-sandbox'] : []),
  ];
}

/** Where windows can be moved through the X display, the browser has to show them there. */
export function usesX11(platform: PlatformName, env: NodeJS.ProcessEnv): boolean {
  return platform === 'linux' && Boolean(env.DISPLAY);
}

/**
 * A killed app cannot end its browser, and a page that holds its unload would keep that open for ever. So a small
 * process waits for the end of the app: then nobody holds the other end of its input any more.
 */
function endWithApp(child: ChildProcess, platform: PlatformName): void {
  if (platform === 'win32' || child.pid === undefined) return;
  const script = 'read -r _; kill -TERM "$1"; sleep 3; kill -KILL "-$1"';
  const watcher = spawn('/bin/sh', ['-c', script, 'sh', String(child.pid)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  watcher.on('error', () => {});
  child.once('exit', () => watcher.pid !== undefined && watcher.kill('SIGKILL'));
}
