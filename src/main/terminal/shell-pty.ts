import { join } from 'node:path';
import { START_FAILED } from '../../bridge/terminal/refusals.ts';
import { pause } from '../../foundation/async/timers.ts';
import type { MacSignatures } from '../../foundation/files/mac-signatures.ts';
import { killTreeAsync } from '../../foundation/processes/process-tree.ts';
import { killTerminalSession } from '../../foundation/processes/terminal-session.ts';
import { type PersonShell, shellEnv } from './person-shell.ts';
import { makeExecutable, ptyFolder, ptyRefusal } from './pty-files.ts';
import { createPtyInput } from './pty-input.ts';

const LIBRARY = '@lydell/node-pty';
const STILL_CHECKING = 'The terminal is still checking its files. Try again in a moment.';
/** How long a Windows shell may take to end after its terminal hung up. */
const WINDOWS_EXIT_MS = 10_000;

/** A person's shell in a terminal. */
export interface ShellPty {
  onData(listener: (text: string) => void): void;
  onExit(listener: (exit: { exitCode: number }) => void): void;
  write(text: string): void;
  /** May throw. */
  resize(cols: number, rows: number): void;
  pause(): void;
  resume(): void;
  /** Ends the shell with everything it started; settles when that is done, never rejects. */
  kill(): Promise<void>;
}

/** What is used of the pseudo-terminal library. */
export interface PtyLibrary {
  spawn(file: string, args: string[], options: PtySpawnOptions): PtyTerminal;
}

export interface PtySpawnOptions {
  name: string;
  cols: number;
  rows: number;
  cwd: string;
  env: Record<string, string>;
  /** Windows: the console host that ships with the library, not the system's own. */
  useConptyDll?: boolean;
}

export interface PtyTerminal extends Omit<ShellPty, 'kill'> {
  readonly pid: number;
  kill(): void;
  /** Closes our end, so that the system hangs up on whoever still has the other. */
  destroy(): void;
  /** Our end on macOS and Linux; the pinned versions have these two beyond their documented interface. */
  readonly fd: number;
  readonly _socket: { readonly destroyed: boolean };
}

export interface PtyBuild {
  platform: NodeJS.Platform;
  arch: string;
  packaged: boolean;
  resourcesFolder: string;
  /** By name or by path; the same module on every call. */
  load(module: string): PtyLibrary;
  /** Finds a file of a package; development only. */
  resolve(file: string): string;
  /** Packaged macOS: null until the signatures have been read. */
  signatures(): MacSignatures | null;
}

/** The terminal cannot start, in words for the person. */
export class PtyRefusal extends Error {
  override readonly name = 'PtyRefusal';
}

/** Starts the shell in a folder once the library's files have passed their check, which runs before every start. */
export function spawnCheckedPty(
  build: PtyBuild,
  shell: PersonShell,
  folder: string,
  cols: number,
  rows: number,
): ShellPty {
  return spawnShellPty(loadPty(build), build.platform, shell, { folder, cols, rows });
}

/** Throws a `PtyRefusal` when there is no library that may be used. */
export function loadPty(build: PtyBuild): PtyLibrary {
  try {
    return build.packaged ? loadPacked(build) : loadInstalled(build);
  } catch (failure) {
    throw failure instanceof PtyRefusal ? failure : new PtyRefusal(START_FAILED.error, { cause: failure });
  }
}

function loadInstalled({ platform, arch, load, resolve }: PtyBuild): PtyLibrary {
  if (platform === 'darwin') makeExecutable(resolve(`${LIBRARY}-darwin-${arch}/spawn-helper`));
  return load(LIBRARY);
}

function loadPacked({ platform, arch, resourcesFolder, load, signatures }: PtyBuild): PtyLibrary {
  const signed = platform === 'darwin' ? signatures() : undefined;
  if (signed === null) throw new PtyRefusal(STILL_CHECKING);
  const folder = ptyFolder(resourcesFolder);
  const refusal = ptyRefusal(folder, { platform, arch, signatures: signed });
  if (refusal !== null) throw new PtyRefusal(refusal);
  return load(join(folder, 'lib', 'index.js'));
}

export function spawnShellPty(
  library: PtyLibrary,
  platform: NodeJS.Platform,
  shell: PersonShell,
  { folder, cols, rows }: { folder: string; cols: number; rows: number },
): ShellPty {
  const isWindows = platform === 'win32';
  const terminal = library.spawn(shell.file, [...shell.args], {
    name: 'xterm-256color',
    cols,
    rows,
    cwd: folder,
    env: shellEnv(process.env),
    ...(isWindows && { useConptyDll: true }),
  });
  const input = isWindows
    ? terminal
    : createPtyInput({ fd: terminal.fd, isClosed: () => terminal._socket.destroyed });
  return {
    onData: listener => void terminal.onData(listener),
    onExit: listener => void terminal.onExit(listener),
    write: text => input.write(text),
    resize: (toCols, toRows) => terminal.resize(toCols, toRows),
    pause: () => terminal.pause(),
    resume: () => terminal.resume(),
    kill: isWindows ? hangUpOnWindows(terminal) : () => stopAndHangUp(terminal),
  };
}

/**
 * The tree is read while the shell lives: afterwards a program that moved into a session of its own could no longer be
 * traced back to it.
 */
async function stopAndHangUp(terminal: PtyTerminal): Promise<void> {
  await killTreeAsync(terminal.pid).catch(() => false);
  await killTerminalSession(terminal.pid);
  terminal.destroy();
}

function hangUpOnWindows(terminal: PtyTerminal): () => Promise<void> {
  let hasExited = false;
  const exited = new Promise<void>(resolve => {
    terminal.onExit(() => {
      hasExited = true;
      resolve();
    });
  });
  return async () => {
    if (hasExited) return;
    try {
      terminal.kill();
    } catch {
      // It ends on its own, or is given up below.
    }
    await Promise.race([exited, pause(WINDOWS_EXIT_MS)]);
  };
}
