/*
 * Tries out, on real folders, how a private folder is claimed and how a folder is moved aside
 * before it is deleted. Each test gets a fresh temporary folder, which is removed afterwards.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ownPrivateDir } from './own-private-dir.ts';
import { isSetAside, removeSetAside, setAside } from './private-folders.ts';

let folder: string;
const at = (name: string) => join(folder, name);
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'larkpin-private-folders-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('a private folder is made, or closed to others', () => {
  const mode = (name: string) => statSync(at(name)).mode & 0o777;
  expect(ownPrivateDir(at('new/inner'))).toBe(true);
  expect(mode('new/inner')).toBe(0o700);
  mkdirSync(at('open'));
  chmodSync(at('open'), 0o755);
  expect(ownPrivateDir(at('open'))).toBe(true);
  expect(mode('open')).toBe(0o700);
});

// Making the folder fails because the name is taken, which is tolerated; the status of the link
// itself then refuses it. That comes before the platform is considered, so win32 gives the same
// answer.
test('a link to a folder is not a private folder', () => {
  mkdirSync(at('real'));
  symlinkSync('real', at('link'));
  expect(ownPrivateDir(at('link'))).toBe(false);
  expect(ownPrivateDir(at('link'), 'win32')).toBe(false);
});

// Only root may give a folder to another account, so the test is skipped for other users.
test.runIf(process.getuid?.() === 0)("another account's folder is not a private folder", () => {
  mkdirSync(at('theirs'), { mode: 0o700 });
  chownSync(at('theirs'), 65_534, 65_534);
  expect(ownPrivateDir(at('theirs'))).toBe(false);
});

test('what is removed is moved aside first, under a name that the next run knows', async () => {
  mkdirSync(at('old/full'), { recursive: true });
  const aside = setAside(folder, 'old');
  expect(existsSync(at('old'))).toBe(false);
  expect(isSetAside(aside?.slice(folder.length + 1) ?? '')).toBe(true);
  expect(setAside(folder, 'none')).toBeNull();
  // The missing path does not make the removal fail.
  await removeSetAside([aside ?? '', at('none')]);
  expect(existsSync(aside ?? '')).toBe(false);
  // Fifteen digits, seventeen digits and upper-case letters are all refused: the name needs
  // exactly sixteen lower-case ones.
  const digits = '0123456789abcdef';
  expect(
    [digits.slice(1), `${digits}0`, digits.toUpperCase()].some(hex => isSetAside(`.pruning-${hex}`)),
  ).toBe(false);
});
