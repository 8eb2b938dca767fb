import { chmodSync, existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  type MacSignatures,
  readMacFileSignatures,
  signedNow,
} from '../../foundation/files/mac-signatures.ts';
import {
  type PinTable,
  pinnedFile,
  pinnedFileWords,
  pinnedFolderRefusal,
  signedNativeCheck,
} from '../../foundation/files/pinned-files.ts';
import { PTY_PINS } from './pty-pins.ts';

export const PTY_FILE_WORDS = pinnedFileWords("The terminal's files");
export const NO_TERMINAL_HERE = 'This build has no terminal for this computer.';

const PREBUILDS = 'prebuilds/';
/** For the owner, the group and others. */
const EXECUTE_BITS = 0o111;
/** Where the library looks for a native module of its own making, before the shipped one. */
const BUILD_FOLDERS = ['build', 'lib/build'];

/** Where a packaged app keeps the pseudo-terminal library. */
export const ptyFolder = (resourcesFolder: string) => join(resourcesFolder, 'node-pty');

export interface PtyFilesFacts {
  platform: NodeJS.Platform;
  arch: string;
  /** Packaged macOS. */
  signatures?: MacSignatures | undefined;
  pins?: Readonly<Record<string, PinTable>>;
}

/** Null when every file of the library that this computer would load is the one the app shipped. */
export function ptyRefusal(folder: string, facts: PtyFilesFacts): string | null {
  const { platform, arch, signatures, pins = PTY_PINS } = facts;
  const table = pins[platform] ?? {};
  const native = (key: string) => key.startsWith(`${PREBUILDS}${platform}-${arch}/`);
  const needed = Object.keys(table).filter(key => native(key) || !key.startsWith(PREBUILDS));
  if (!needed.some(native)) return NO_TERMINAL_HERE;
  if (BUILD_FOLDERS.some(name => existsSync(pinnedFile(folder, name)))) return PTY_FILE_WORDS.replaced;

  const check = signatures
    ? signedNativeCheck({
        team: signatures.team,
        native,
        signed: signedNow(signatures),
        words: PTY_FILE_WORDS,
      })
    : () => undefined;
  const refusal = pinnedFolderRefusal(folder, table, needed, PTY_FILE_WORDS, { check });
  if (refusal !== null || platform !== 'darwin') return refusal;
  return isExecutable(spawnHelper(folder, arch)) ? null : PTY_FILE_WORDS.replaced;
}

/** Who signed the native files of a packaged macOS app. */
export function readMacSignatures(resourcesFolder: string, arch: string): Promise<MacSignatures> {
  const folder = ptyFolder(resourcesFolder);
  const module = pinnedFile(folder, `${PREBUILDS}darwin-${arch}/pty.node`);
  return readMacFileSignatures(resourcesFolder, [module, spawnHelper(folder, arch)]);
}

/** Package managers unpack the helper as a plain file, and no shell starts without it. */
export function makeExecutable(file: string): void {
  try {
    if (!isExecutable(file)) chmodSync(file, (statSync(file).mode & 0o777) | EXECUTE_BITS);
  } catch {
    // The library then says what is wrong.
  }
}

const spawnHelper = (folder: string, arch: string) =>
  pinnedFile(folder, `${PREBUILDS}darwin-${arch}/spawn-helper`);

const isExecutable = (file: string) => (statSync(file).mode & EXECUTE_BITS) === EXECUTE_BITS;
