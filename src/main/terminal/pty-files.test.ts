/*
 * Checks which copies of the pseudo-terminal library are accepted, when loading is refused, and
 * how a shell that does not end is let go. Before each test a small library is written to a
 * temporary folder and its digests become the pins, so a test only has to change a file to make
 * the copy differ from the shipped one.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type PinTable, sha256File } from '../../foundation/files/pinned-files.ts';
import { makeExecutable, NO_TERMINAL_HERE, PTY_FILE_WORDS, ptyRefusal } from './pty-files.ts';
import { loadPty, type PtyBuild, type PtyLibrary, spawnShellPty } from './shell-pty.ts';

/**
 * The order matters: `HELPER` is taken by index, and the re-signing test treats everything from
 * index 2 on as native.
 */
const FILES = [
  'LICENSE',
  'lib/index.js',
  'prebuilds/darwin-arm64/pty.node',
  'prebuilds/darwin-arm64/spawn-helper',
];
const HELPER = FILES[3]!;

let folder: string;
let pins: Record<string, PinTable>;
const at = (key: string) => path.join(folder, key);

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'larkpin-pty-files-'));
  for (const key of FILES) {
    mkdirSync(path.dirname(at(key)), { recursive: true });
    writeFileSync(at(key), `as shipped: ${key}`);
  }
  // A newly written file has no execute bits, and on macOS a helper without all three is refused.
  chmodSync(at(HELPER), 0o755);
  pins = { darwin: Object.fromEntries(FILES.map(key => [key, sha256File(at(key))])) };
});
afterEach(() => rmSync(folder, { recursive: true }));

describe('a packaged library', () => {
  const refusal = (facts = {}) => ptyRefusal(folder, { platform: 'darwin', arch: 'arm64', pins, ...facts });

  // A build folder is refused for merely existing, though no pin names it. Mode 0o655 lacks the
  // owner's execute bit: 0o655 & 0o111 is 0o011, not 0o111.
  test.each<[string, () => void, string | null]>([
    ['as it was shipped', () => {}, null],
    ['without a script', () => rmSync(at('lib/index.js')), PTY_FILE_WORDS.missing],
    ['with a changed script', () => writeFileSync(at('lib/index.js'), 'other'), PTY_FILE_WORDS.replaced],
    [
      'with a folder for a script',
      () => {
        rmSync(at('lib/index.js'));
        mkdirSync(at('lib/index.js'));
      },
      PTY_FILE_WORDS.unreadable,
    ],
    ['beside a module built here', () => mkdirSync(at('lib/build')), PTY_FILE_WORDS.replaced],
    ['with a helper that cannot run', () => chmodSync(at(HELPER), 0o655), PTY_FILE_WORDS.replaced],
  ])('%s', (_, change, answer) => {
    change();
    expect(refusal()).toBe(answer);
  });

  test('has nothing for other systems and processors', () => {
    // Undefined `pins` bring in the real `PTY_PINS`, which have no table for Linux and only x64
    // and arm64 files for Windows.
    expect(refusal({ platform: 'linux', pins: undefined })).toBe(NO_TERMINAL_HERE);
    expect(refusal({ platform: 'win32', arch: 'ia32', pins: undefined })).toBe(NO_TERMINAL_HERE);
  });

  test('re-signed: its native files are judged by their signature, the others still by digest', () => {
    const native = FILES.slice(2);
    // Overwriting keeps a file's mode, so the helper stays executable and only the digests change.
    for (const key of native) writeFileSync(at(key), `signed: ${key}`);
    const signed = new Map(native.map(key => [at(key), sha256File(at(key))]));
    // Matching digests are not enough here: without a team the re-signed files still count as
    // replaced.
    expect(refusal({ signatures: { team: null, signed } })).toBe(PTY_FILE_WORDS.replaced);
    const signatures = { team: 'ABCDE12345', signed };
    expect(refusal({ signatures })).toBeNull();
    writeFileSync(at(HELPER), 'changed since');
    expect(refusal({ signatures })).toBe(PTY_FILE_WORDS.replaced);
  });
});

test('the helper of a development copy can be run', () => {
  chmodSync(at(HELPER), 0o640);
  makeExecutable(at(HELPER));
  // A missing file must not throw: the failed `statSync` is swallowed.
  makeExecutable(at('missing'));
  // Execute bits are added and the others kept: 0o640 | 0o111 is 0o751.
  expect(statSync(at(HELPER)).mode & 0o777).toBe(0o751);
});

test.each<[string, Partial<PtyBuild>, string]>([
  [
    'while signatures are read',
    { platform: 'darwin' },
    'The terminal is still checking its files. Try again in a moment.',
  ],
  ['on packaged Linux', { platform: 'linux' }, NO_TERMINAL_HERE],
  ['when the library does not load', { packaged: false }, 'The terminal could not start on this computer.'],
])('nothing is loaded %s', (_, facts, words) => {
  // Each row overrides part of this packaged Linux build. `signatures` answering null means that
  // they are still being read, and `load` throws, so no row can pass by loading something.
  const build: PtyBuild = {
    platform: 'linux',
    arch: 'x64',
    packaged: true,
    resourcesFolder: folder,
    load() {
      throw new Error('no such module');
    },
    resolve: file => file,
    signatures: () => null,
    ...facts,
  };
  expect(() => loadPty(build)).toThrow(expect.objectContaining({ name: 'PtyRefusal', message: words }));
});

test('a Windows shell that does not end is given up after ten seconds', async () => {
  vi.useFakeTimers();
  try {
    let options = {};
    const library = {
      spawn(_file: string, _args: string[], given: object) {
        options = given;
        // The exit is never announced and `kill` does nothing, so only the time limit can settle
        // the promise.
        return { onExit() {}, kill() {} };
      },
    } as unknown as PtyLibrary;
    const shell = { file: 'powershell.exe', name: 'PowerShell', args: [] };
    const pty = spawnShellPty(library, 'win32', shell, { folder, cols: 80, rows: 24 });
    expect(options).toMatchObject({ cwd: folder, useConptyDll: true });
    let settled = false;
    // Not awaited, because the faked clock moves only when the test advances it.
    void pty.kill().then(() => (settled = true));
    await vi.advanceTimersByTimeAsync(9_999);
    expect(settled).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(settled).toBe(true);
  } finally {
    // Restored even after a failed expectation, or later tests would run on the faked clock.
    vi.useRealTimers();
  }
});
