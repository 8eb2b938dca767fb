/*
 * Checks how the Windows folder is derived from a report's list of loaded libraries, and what
 * callers get when it is unknown. Reports and folders are passed in by hand, so the cases need no
 * Windows computer.
 */
import { expect, test } from 'vitest';
import { loadedWindowsFolder, requiredSystem32Program, withWindowsFolderEnv } from './windows-folder.ts';

// The first ntdll.dll in the list decides alone. For 'C:\\System32\\ntdll.dll' the parent of
// System32 is the drive root, which is no Windows folder; in the last row a bare string is no
// list, so it counts as empty.
test.each([
  [['C:\\app\\larkpin.exe', 'C:\\WINDOWS\\SYSTEM32\\ntdll.dll', 'D:\\x\\System32\\ntdll.dll'], 'C:\\WINDOWS'],
  [[null, 'D:\\Win\\System32\\NTDLL.DLL'], 'D:\\Win'],
  [['C:\\System32\\ntdll.dll'], null],
  [['C:\\Windows\\SysWOW64\\ntdll.dll'], null],
  [['\\\\server\\Windows\\System32\\ntdll.dll'], null],
  [['\\??\\C:\\Windows\\System32\\ntdll.dll'], null],
  [['Windows\\System32\\ntdll.dll'], null],
  [['C:\\Windows\\System32\\kernel32.dll'], null],
  ['C:\\Windows\\System32\\ntdll.dll', null],
])('the loaded libraries %j tell the Windows folder %s', (sharedObjects, folder) => {
  expect(loadedWindowsFolder(() => ({ sharedObjects }))).toBe(folder);
});

test('a report that cannot be made tells no folder, and no program is started without one', () => {
  const failing = () => {
    throw new Error('no report');
  };
  expect(loadedWindowsFolder(failing)).toBeNull();
  expect(() => requiredSystem32Program('WindowsPowerShell\\v1.0\\powershell.exe', null)).toThrow(
    "Windows' own folder is not known, so powershell.exe was not started.",
  );
});

test('the environment names the true Windows folder once, however it was spelled before', () => {
  // SYSTEMROOT and SystemRoot are two keys in a plain object, so both must go.
  const env = { SYSTEMROOT: 'C:\\Evil', SystemRoot: 'C:\\Evil', WinDir: 'C:\\Evil', Path: 'C:\\x' };
  const named = { Path: 'C:\\x', SystemRoot: 'C:\\Windows', windir: 'C:\\Windows' };
  expect(withWindowsFolderEnv(env, 'C:\\Windows')).toEqual(named);
  expect(withWindowsFolderEnv(env, null)).toEqual(env);
});
