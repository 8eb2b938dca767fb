import { createHash } from 'node:crypto';
import { chmodSync, linkSync, lstatSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { ownPrivateDir } from '../../foundation/files/own-private-dir.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import { randomHex } from '../../foundation/text/random-hex.ts';
import { isStringArray } from '../../foundation/text/value-guards.ts';
import type { PlatformName, Unsubscribe } from '../contract.ts';
import { createSignal } from '../signal.ts';

export interface InstanceLockDeps {
  /** The lock is this folder's: another folder is another app. Read when the lock is taken. */
  dataFolder(): string;
  platform: PlatformName;
  argv: readonly string[];
  temp: string;
  /** How long the holder may take to say that it got our arguments. */
  answerMs?: number;
}

export interface InstanceLock {
  take(): Promise<boolean>;
  onSecondInstance(listener: (argv: readonly string[]) => void): Unsubscribe;
  /**
   * This process may be about to end: a start that handed over now would be lost with it. Later starts wait until
   * `goOn` is called, or the process has ended and the lock is theirs.
   */
  mayEnd(): void;
  goOn(): void;
  /** The system does the same when the process ends, however it ends. */
  release(): void;
}

const ANSWER_MS = 5_000;
const MAX_ARGV_CHARS = 4 * 1024 * 1024;
const ATTEMPTS = 20;
const RETRY_MS = 25;
/** The shortest limit of a socket's address on the systems we run on, less the name we append while binding. */
const MAX_SOCKET_PATH_BYTES = 80;
const GOT_IT = 'ok\n';

/**
 * Lets one process at a time run on a data folder. Whoever holds the lock listens on a socket in the folder; a
 * later start finds it, hands over its arguments and learns that it lost.
 */
export function createInstanceLock(deps: InstanceLockDeps): InstanceLock {
  const { platform, argv, answerMs = ANSWER_MS } = deps;
  const secondInstance = createSignal<[readonly string[]]>();
  let held: Server | null = null;
  /** What waits to be taken in, while it is open whether this process ends. */
  let waiting: (() => void)[] | null = null;

  async function take(): Promise<boolean> {
    if (held) return true;
    const address = lockAddress(deps);
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      const seen = platform === 'win32' ? null : identityOf(address);
      const answer = await handOver(address, argv, answerMs);
      if (answer === 'taken') return false;
      if (answer === 'dead' && seen) removeDead(address, seen);
      held = answer === 'ended' ? null : await listen(address, platform, receive);
      if (held) return true;
      // Another start was faster, or the holder is just ending: ask again.
      await new Promise(resolve => setTimeout(resolve, RETRY_MS));
    }
    throw new Error('The app could not find out whether it is running already.');
  }

  /** Reads one line of arguments. Only this account's processes reach the socket, yet the line is checked. */
  function receive(peer: Socket) {
    let text = '';
    peer.setEncoding('utf8');
    peer.setTimeout(ANSWER_MS, () => peer.destroy());
    peer.on('error', () => peer.destroy());
    peer.on('data', (chunk: string) => {
      text += chunk;
      if (text.length > MAX_ARGV_CHARS) return peer.destroy();
      if (!chunk.endsWith('\n')) return;
      const theirs = parseArgv(text);
      if (!theirs) return peer.destroy();
      const accept = () => {
        if (peer.destroyed) return;
        peer.end(GOT_IT);
        secondInstance.emit(theirs);
      };
      if (waiting) waiting.push(accept);
      else accept();
    });
  }

  return {
    take,
    onSecondInstance: secondInstance.on,
    mayEnd() {
      waiting ??= [];
    },
    goOn() {
      const starts = waiting ?? [];
      waiting = null;
      for (const accept of starts) accept();
    },
    release() {
      held?.close();
      held = null;
    },
  };
}

/** Where the holder listens. The folder is closed to other accounts, and so is the socket in it. */
function lockAddress({ dataFolder, platform, temp }: InstanceLockDeps): string {
  const folder = dataFolder();
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const key = createHash('sha256').update(folder).digest('hex').slice(0, 16);
  if (platform === 'win32') return `\\\\.\\pipe\\larkpin-${key}`;
  if ((statSync(folder).mode & 0o077) !== 0) chmodSync(folder, 0o700);
  const inFolder = join(folder, 'running.sock');
  if (Buffer.byteLength(inFolder) <= MAX_SOCKET_PATH_BYTES) return inFolder;
  // A socket's address is short, a data folder's path need not be.
  const shortFolder = join(temp, `larkpin-${process.getuid?.()}`);
  if (!ownPrivateDir(shortFolder)) throw new Error(`${shortFolder} is not a private folder of this account.`);
  return join(shortFolder, `${key}.sock`);
}

/**
 * "taken": the holder has our arguments, or will read them once it comes round. "dead": a socket that nobody
 * listens on. "ended": the holder went away while we spoke.
 */
function handOver(
  address: string,
  argv: readonly string[],
  answerMs: number,
): Promise<'taken' | 'free' | 'dead' | 'ended'> {
  return new Promise((resolve, reject) => {
    let connected = false;
    const socket = createConnection(address, () => {
      connected = true;
      socket.write(`${JSON.stringify(argv)}\n`);
    });
    const done = (answer: 'taken' | 'free' | 'dead' | 'ended') => {
      socket.destroy();
      resolve(answer);
    };
    socket.setTimeout(answerMs, () => done('taken'));
    socket.on('data', () => done('taken'));
    socket.on('end', () => done('ended'));
    socket.on('error', error => {
      const code = errorCode(error);
      if (connected) done('ended');
      else if (code === 'ENOENT') done('free');
      else if (code === 'ECONNREFUSED') done('dead');
      else if (code === 'EAGAIN') done('ended');
      else reject(error);
    });
  });
}

/**
 * Null when another process was faster. The socket gets its name only once it listens: a start that found it
 * earlier would take it for a dead one.
 */
async function listen(
  address: string,
  platform: PlatformName,
  receive: (peer: Socket) => void,
): Promise<Server | null> {
  const server = createServer(receive);
  const bound = platform === 'win32' ? address : `${address}.${randomHex(4)}`;
  try {
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(bound, resolve);
    });
    if (bound !== address) {
      linkSync(bound, address);
      rmSync(bound, { force: true });
    }
  } catch (error) {
    server.close();
    if (errorCode(error) === 'EADDRINUSE' || errorCode(error) === 'EEXIST') return null;
    throw error;
  }
  // A peer that breaks off before it is accepted must not end the app.
  server.on('error', () => {});
  server.unref();
  return server;
}

/** Removes the socket that was found dead, and no other: a faster start may have put its own there since. */
function removeDead(address: string, seen: string): void {
  const aside = `${address}.${randomHex(4)}`;
  try {
    renameSync(address, aside);
    if (identityOf(aside) !== seen) linkSync(aside, address);
  } catch (error) {
    const code = errorCode(error);
    if (code !== 'ENOENT' && code !== 'EEXIST') throw error;
  } finally {
    rmSync(aside, { force: true });
  }
}

/** Systems give a removed file's number to the next one at once; the time tells them apart. */
function identityOf(path: string): string | null {
  const status = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return status ? `${status.ino}:${status.mtimeNs}` : null;
}

function parseArgv(text: string): string[] | null {
  try {
    const value: unknown = JSON.parse(text);
    return isStringArray(value) ? value : null;
  } catch {
    return null;
  }
}
