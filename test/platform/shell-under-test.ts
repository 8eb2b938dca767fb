import { mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createShell } from '../../src/platform/chromium/create-shell.ts';
import type { Sealing } from '../../src/platform/contract.ts';

/** A bridge script as small as one can be: everything the page may do is to ask and to listen. */
const BRIDGE = `pageShell.expose('desk', {
  ask: (channel, ...values) => pageShell.request(channel, ...values),
  listen(channel, listener) {
    if (typeof listener !== 'function') throw new TypeError('listen(channel, listener) requires a function');
    return pageShell.subscribe(channel, payload => listener(payload));
  },
  parts: { fixed: true },
});`;

export type TestShell = Awaited<ReturnType<typeof startTestShell>>;

export interface TestShellOptions {
  /** Of an earlier shell, to start with what it left behind. */
  folder?: string;
  sealing?: Sealing;
  env?: NodeJS.ProcessEnv;
}

/** A real browser with a data folder of its own, and the app's shell over it. */
export async function startTestShell({
  folder = newFolder(),
  sealing = openSealing,
  env = process.env,
}: TestShellOptions = {}) {
  const bridgeScript = join(folder, 'bridge.js');
  writeFileSync(bridgeScript, BRIDGE);
  const lines: string[] = [];
  const exits: number[] = [];
  const shell = createShell({
    appName: 'Larkpin',
    platform: 'linux',
    env,
    asRoot: process.getuid?.() === 0,
    extensionFolder: fileURLToPath(new URL('../../src/platform/chromium/extension', import.meta.url)),
    developerTools: false,
    path: which => (which === 'userData' ? folder : join(folder, which)),
    sealing,
    endProcess: code => void exits.push(code),
    log: line => void lines.push(line),
  });
  await shell.whenReady(Promise.resolve()).catch(error => {
    rmSync(folder, { recursive: true, force: true });
    throw error;
  });
  const browser = browserOf(folder);
  return {
    ...shell,
    folder,
    lines,
    exits,
    open: () => shell.windows.create({ width: 800, height: 600, bridgeScript }),
    killBrowser: () => process.kill(browser, 'SIGKILL'),
    async end() {
      if (exits.length === 0) shell.exit(0);
      await until(() => !isRunning(browser));
      await removeFolder(folder);
    },
  };
}

/** A browser's last helpers may still write into its profile when it has ended. */
export async function removeFolder(folder: string): Promise<void> {
  await until(() => {
    try {
      rmSync(folder, { recursive: true, force: true });
      return true;
    } catch {
      return false;
    }
  });
}

const newFolder = () => mkdtempSync(join(tmpdir(), 'larkpin-shell-'));
const openSealing: Sealing = {
  available: () => true,
  backend: () => 'test',
  seal: text => Buffer.from(text),
  unseal: bytes => Buffer.from(bytes).toString(),
};

/** Serves pages by path on loopback and remembers what was asked for. */
export async function serve(
  pages: Record<string, string | ((request: IncomingMessage, response: ServerResponse) => void)>,
) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const path = request.url ?? '';
    if (path !== '/favicon.ico') asked.push(path);
    const page = pages[path];
    if (typeof page === 'function') return page(request, response);
    response.writeHead(page === undefined ? 404 : 200, { 'content-type': 'text/html' });
    response.end(page ?? 'Not here.');
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    asked,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** Waits until the condition holds; the test's own time limit ends a wait in vain. */
export async function until(condition: () => unknown): Promise<void> {
  while (!(await condition())) await new Promise(resolve => setTimeout(resolve, 20));
}

export function once<Values extends unknown[]>(
  on: (listener: (...values: Values) => void) => () => void,
): Promise<Values[0]> {
  return new Promise(resolve => {
    const end = on((...values) => {
      end();
      resolve(values[0]);
    });
  });
}

/** The browser that holds a profile says so in a link: its computer and process. */
export function browserOf(folder: string): number {
  return Number(
    readlinkSync(join(folder, 'browser', 'SingletonLock'))
      .split('-')
      .at(-1),
  );
}

export function isRunning(pid: number): boolean {
  try {
    return !/^\d+ \(.*\) Z/.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}
