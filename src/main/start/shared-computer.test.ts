/*
 * Feeds made-up registry listings to the check for other people on a Windows computer, so it runs
 * on any system. The first table tests the decision itself; the last test goes through
 * readSharedComputer with a false program runner, to see that failures count as shared.
 */
import { expect, test } from 'vitest';
import { readSharedComputer, sharedFromRegistry } from './shared-computer.ts';

const HOME = 'C:\\Users\\ada';
const SANDBOX = 'S-1-5-21-1-2-3-2000';
const ADA = 'S-1-5-21-1-2-3-1001';
const LIST = 'HKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\ProfileList';

/**
 * Imitates what reg.exe prints: a line for the key, then indented lines of name, type and data.
 */
const version = (edition = 'Professional', type = 'Client') =>
  `\r\nHKEY_LOCAL_MACHINE\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\r\n    EditionID    REG_SZ    ${edition}\r\n    InstallationType    REG_SZ    ${type}\r\n`;
const profiles = (...entries: [sid: string, path: string][]) =>
  entries
    .map(([sid, path]) => `\r\n${LIST}\\${sid}\r\n    ProfileImagePath    REG_EXPAND_SZ    ${path}\r\n`)
    .join('');

// The '.bak' key folds into its account, leaving one account at home: not shared. A second person
// makes two accounts with one at home, and two accounts in one home make two at home; both are
// shared.
test.each([
  ['only the person and the sandbox account', version(), profiles([ADA, HOME], [SANDBOX, 'C:\\x']), false],
  [
    'a left-over second key of the same account',
    version(),
    profiles([ADA, HOME], [`${ADA}.bak`, 'C:\\old']),
    false,
  ],
  ['a path written with a variable', version(), profiles([ADA, '%SYSTEMDRIVE%\\Users\\Ada']), false],
  ['service accounts do not count', version(), profiles([ADA, HOME], ['S-1-5-18', 'C:\\Windows']), false],
  ['a second person', version(), profiles([ADA, HOME], ['S-1-5-21-1-2-3-1002', 'C:\\Users\\bo']), true],
  ['two accounts in one home', version(), profiles([ADA, HOME], ['S-1-12-1-1-2-3-4', HOME]), true],
  ['a multi-session edition', version('ServerRdsh'), profiles([ADA, HOME]), true],
  ['Windows Server', version('x', 'Server Core'), profiles([ADA, HOME]), true],
])('%s', (_what, current, list, shared) => {
  // SystemDrive is spelled unlike the %SYSTEMDRIVE% in the row above, so that row also tests that
  // case is ignored.
  expect(sharedFromRegistry(current, list, HOME, SANDBOX, { SystemDrive: 'C:' })).toBe(shared);
});

test('every doubt counts as shared', async () => {
  const ask = (status: number, sandboxSid: string | null) =>
    readSharedComputer({
      run: async (_program, args) => {
        // Only the profile query passes '/s', which tells the two calls apart.
        const stdout = args.includes('/s') ? profiles([ADA, HOME]) : version();
        return { status, stdout, stderr: '' };
      },
      reg: 'C:\\Windows\\System32\\reg.exe',
      home: HOME,
      sandboxSid: async () => sandboxSid,
      env: {},
    });
  // The first call is the one with nothing in doubt; each of the others changes a single answer
  // and must turn to true.
  expect(await ask(0, SANDBOX)).toBe(false);
  expect(await ask(0, null)).toBe(true);
  expect(await ask(1, SANDBOX)).toBe(true);
});
