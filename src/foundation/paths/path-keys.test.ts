/*
 * Runs the path helpers as tables of literal paths and expected answers. The rules or the platform
 * are passed in wherever the answer depends on them, so Windows, macOS and Linux cases give the
 * same result on whichever system runs the tests. The helpers compare text only, so none of these
 * paths has to exist.
 */
import { posix, win32 } from 'node:path';
import { describe, expect, test } from 'vitest';
import {
  inHomeSettings,
  isSamePathOn,
  isWithinOn,
  pathEntriesOn,
  reachesAnotherComputer,
  shownPath,
  strictlyWithinOn,
  toGrantRelative,
  withinAnyOn,
  withoutLongPathPrefix,
} from './path-keys.ts';

test.each([
  [posix, '/a/b', '/a/b', true],
  [posix, '/a/b', '/a/b/c/../d', true],
  [posix, '/a/b', '/a/bc', false],
  [posix, '/a/b', '/a', false],
  [posix, '/a', '/a/..notes', true],
  [posix, '/', '/a', true],
  [posix, '/data', '/Data', false],
  [win32, 'C:\\Data', 'c:/data/x', true],
  [win32, 'C:\\', 'D:\\data', false],
  [win32, 'C:\\', 'c:\\data', true],
  [win32, '\\\\server\\share', '\\\\SERVER\\share\\x', true],
  [win32, '\\\\server\\share', '\\\\server\\shared', false],
])('containment, case %#: %o', (rules, root, candidate, expected) => {
  expect(isWithinOn(rules)(root, candidate)).toBe(expected);
  // The set lookup climbs parent by parent while the pair check compares prefixes, so both must
  // agree. The sibling root must not match: "/a/b-other" does not contain "/a/bc".
  expect(withinAnyOn(rules)([`${root}-other`, root])(candidate)).toBe(expected);
});

test('a folder is the same path as itself and not strictly within itself', () => {
  expect(isSamePathOn(win32)('C:\\A\\.\\b\\', 'c:/a/B')).toBe(true);
  // "/a/" resolves to "/a", so each lies within the other and strictness fails.
  expect(strictlyWithinOn('linux')('/a', '/a/')).toBe(false);
  expect(strictlyWithinOn('linux')('/a', '/a/b')).toBe(true);
});

test('paths are shown from the folder, with forward slashes', () => {
  expect(toGrantRelative('C:\\Work', 'c:\\work\\Sub\\File.txt', win32)).toBe('Sub/File.txt');
  expect(toGrantRelative('/work', '/work')).toBe('.');
  expect(toGrantRelative('/work', '/other')).toBeNull();
  expect(shownPath('C:\\Work', 'D:\\x\\y', win32)).toBe('D:/x/y');
});

test('a search path keeps its absolute folders in order', () => {
  // The value splits into "/b", ".", "", "bin" and "/a"; only the first and last are absolute.
  expect(pathEntriesOn(posix)('/b:.::bin:/a')).toEqual(['/b', '/a']);
  expect(pathEntriesOn(win32)('C:\\b;x;D:\\a')).toEqual(['C:\\b', 'D:\\a']);
  expect(pathEntriesOn(posix)(undefined)).toEqual([]);
});

test.each([
  ['\\\\server\\share', true],
  ['//server/share', true],
  ['/\\server', true],
  ['\\??\\C:\\x', true],
  ['/Device/HarddiskVolume1/x', true],
  ['\\GLOBAL??\\C:\\x', true],
  ['/a\0b', true],
  ['/dev/null', false],
  ['/devices/x', false],
  ['C:\\x', false],
])('reachesAnotherComputer(%j)', (place, expected) => {
  expect(reachesAnotherComputer(place)).toBe(expected);
});

// The first prefix is eight characters long and gives way to two backslashes. A volume name has no
// drive letter to fall back on, so it keeps its prefix.
test.each([
  ['\\\\?\\unc\\server\\share\\x', '\\\\server\\share\\x'],
  ['\\\\?\\C:\\x', 'C:\\x'],
  ['\\\\?\\Volume{1}\\x', '\\\\?\\Volume{1}\\x'],
])('withoutLongPathPrefix(%j)', (place, expected) => {
  expect(withoutLongPathPrefix(place)).toBe(expected);
});

describe('inHomeSettings', () => {
  // Only the first name below home counts, so "src/.env" is ordinary. "Library/CloudStorage" has
  // no third name and therefore still counts as Library.
  test.each([
    ['/Users', true],
    ['/Users/p', true],
    ['/Users/p/.ssh/x', true],
    ['/Users/p/library/Preferences', true],
    ['/Users/p/AppData/x', true],
    ['/Users/p/src/.env', false],
    ['/Users/q/.ssh', false],
    ['/Users/p/Library/CloudStorage', true],
    ['/Users/p/Library/CloudStorage/Dropbox/x', false],
    ['/Users/p/Library/Mobile Documents/com~apple~CloudDocs/x', false],
    ['/Users/p/Library/Mobile Documents/other/x', true],
  ])('%s: %j', (place, expected) => {
    expect(inHomeSettings(place, '/Users/p', 'darwin')).toBe(expected);
  });

  test('cloud drives are ordinary folders on macOS alone', () => {
    expect(inHomeSettings('/home/p/Library/CloudStorage/Dropbox/x', '/home/p', 'linux')).toBe(true);
    expect(inHomeSettings('c:\\users\\P\\APPDATA\\x', 'C:\\Users\\p', 'win32')).toBe(true);
  });
});
