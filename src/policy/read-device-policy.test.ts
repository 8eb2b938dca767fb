/*
 * Runs readDevicePolicy with a fake `run`, so every policy comes from a table in the test, and
 * checks the merged result or the error that rejects the read. The Windows half answers `reg.exe`
 * from listings keyed by arguments and records each query, because the number of queries is part
 * of what is checked. The macOS half uses one map both for which files exist and for what `plutil`
 * prints. The listing parsers have a test of their own, and Linux must give an empty policy
 * without starting a program.
 */
import { describe, expect, test } from 'vitest';
import { readDevicePolicy } from './read-device-policy.ts';
import { parseRegQuery, regStringValuesByKey, regValue } from './registry-listing.ts';

/**
 * Written out rather than imported, so a change to MULTI_SZ_SEPARATOR makes the answers below miss
 * their queries.
 */
const UNIT = '\u001f';
const RECORD = '\u001e';
const MACHINE = 'HKEY_LOCAL_MACHINE\\SOFTWARE';
/**
 * Queries use the short hive name and listings the long one. listedName spells out the hive and
 * lowers the case, so `Software` here still matches a query for `HKCU\SOFTWARE`.
 */
const USER = 'HKEY_CURRENT_USER\\Software';

describe('the Windows registry', () => {
  /** Answers by the arguments after "query"; a key that is not listed fails, as reg.exe does. */
  function registry(answers: Record<string, string | null>) {
    const runs: string[] = [];
    return {
      runs,
      read: () =>
        readDevicePolicy({
          platform: 'win32',
          windowsFolder: 'C:\\Windows',
          async run(program, [verb, ...args], options) {
            // A mismatch throws inside `run` and so rejects the read, which fails the test that
            // called it.
            expect([program, verb]).toEqual(['C:\\Windows\\System32\\reg.exe', 'query']);
            expect(options).toEqual({ timeout: 30_000, windowsHide: true });
            runs.push(args.join(' '));
            const stdout = answers[args.join(' ')] ?? null;
            return stdout === null ? { status: 1, stdout: '' } : { status: 0, stdout };
          },
        }),
    };
  }
  // Some subkey is listed, so the hive counts as read, but `Policies` is not among them: policyKey
  // returns null after one query.
  const noUserPolicy = { 'HKCU\\SOFTWARE': `\r\n${USER}\\Microsoft\r\n` };
  const key = 'HKLM\\SOFTWARE\\Policies\\Corvanta\\Larkpin';
  // One listing for each step of policyKey, each naming the next key down. Without any one of them
  // the walk fails before the values are asked for.
  const wayToMachinePolicy = {
    'HKLM\\SOFTWARE': `\r\n${MACHINE}\\Policies\r\n${MACHINE}\\Microsoft\r\n`,
    'HKLM\\SOFTWARE\\Policies': `${MACHINE}\\Policies\\Corvanta\r\n`,
    'HKLM\\SOFTWARE\\Policies\\Corvanta': `${MACHINE}\\Policies\\Corvanta\\Larkpin\r\n`,
  };
  // Exactly four blanks stand between type and data, since valueLine counts a fifth as part of the
  // data.
  const multi = (name: string, entries: string[], joiner: string) =>
    `    ${name}    REG_MULTI_SZ    ${entries.join(joiner)}\r\n`;

  test('is empty where neither hive has the policy key', async () => {
    const { read, runs } = registry({ ...noUserPolicy, 'HKLM\\SOFTWARE': `${MACHINE}\\Microsoft` });
    expect(await read()).toEqual({});
    // Sorted because both hives are read at the same time, so the order of their queries is not
    // fixed.
    expect(runs.sort()).toEqual(['HKCU\\SOFTWARE', 'HKLM\\SOFTWARE']);
  });

  // `a.example,b.example` is one entry when joined by UNIT but two when joined by a comma, so
  // withCheckedLists marks that list unreadable and it ends up empty. The denied domains split
  // into the same two entries both times and are kept. The URL keeps its comma because its list is
  // compared under RECORD instead. `constructor` is no key of the CHECKED_LISTS map, so it is not
  // compared.
  test('a list that splits otherwise under its second joiner is not trusted', async () => {
    const values = (joiner: string) =>
      `${MACHINE}\\Policies\\Corvanta\\Larkpin\r\n` +
      '    commandsEnabled    REG_DWORD    0x1\r\n' +
      '    folderAccessEnabled    REG_DWORD    0x0\r\n' +
      '    kavroMode    REG_SZ    collector\r\n' +
      multi('constructor', ['no list of ours'], joiner) +
      multi('NetworkAllowedDomains', ['a.example,b.example'], joiner) +
      multi('networkDeniedDomains', ['c.example', 'd.example'], joiner) +
      multi('allowedHttpHookUrls', ['https://a.example/x,y'], joiner);
    const { read, runs } = registry({
      ...noUserPolicy,
      ...wayToMachinePolicy,
      [`${key} /se ${UNIT}`]: values(UNIT),
      [`${key} /se ,`]: values(','),
      [`${key} /se ${RECORD}`]: values(RECORD),
    });
    expect(await read()).toEqual({
      folders: 'off',
      networkAllowedDomains: [],
      networkDeniedDomains: ['c.example', 'd.example'],
      httpHooks: { urls: ['https://a.example/x,y'] },
      kavroMode: 'collector',
    });
    // Three listings lead down to the key, then the values are read with UNIT, the comma and
    // RECORD. Both domain lists share the one comma query.
    expect(runs.filter(run => run.startsWith('HKLM'))).toHaveLength(6);
  });

  // The machine hive has no policy key here, and the same policy path is moved to the user hive.
  // withoutFleetValues drops `kavroMode` and `kavroLinkCode` from it, while `bypassEnabled` still
  // counts.
  test('the user hive cannot speak for the fleet', async () => {
    const machineWay = Object.entries(wayToMachinePolicy);
    const userWay = machineWay.map(([name, listing]) => [
      name.replace('HKLM', 'HKCU'),
      listing.replaceAll(MACHINE, USER),
    ]);
    const { read } = registry({
      'HKLM\\SOFTWARE': `${MACHINE}\\Microsoft`,
      ...Object.fromEntries(userWay),
      [`${key.replace('HKLM', 'HKCU')} /se ${UNIT}`]:
        '    kavroMode    REG_SZ    collector\r\n    kavroLinkCode    REG_SZ    x\r\n    bypassEnabled    REG_DWORD    0x0\r\n',
    });
    expect(await read()).toEqual({ bypass: 'off' });
  });

  // None of these may pass for "no policy". The second case exits with status 0 but lists just the
  // key itself, which policyKey refuses at the SOFTWARE level. In the third the walk succeeds and
  // the `/se` query has no answer.
  test.each([
    [
      'a hive cannot be read',
      { 'HKLM\\SOFTWARE': `${MACHINE}\\Microsoft` },
      'reg query HKCU\\SOFTWARE failed',
    ],
    [
      'a listing names no subkey',
      { ...noUserPolicy, 'HKLM\\SOFTWARE': `${MACHINE}\r\n` },
      'reg query HKLM\\SOFTWARE listed no subkey',
    ],
    ['the values cannot be read', { ...noUserPolicy, ...wayToMachinePolicy }, `reg query ${key} failed`],
  ])('the whole read fails when %s', async (_, answers, message) => {
    await expect(registry(answers).read()).rejects.toThrow(message);
  });

  // The lines cover a hexadecimal number, a list without data, an empty entry between two
  // separators, data with leading blanks and a line separator character, a repeated name in
  // another case, and a key line with a trailing blank.
  test('listings are read value by value', () => {
    const output = [
      'HKEY_CURRENT_USER\\A',
      '    Size    REG_DWORD    0x1f',
      '    Empty    REG_MULTI_SZ',
      `    List    REG_MULTI_SZ    a${UNIT}${UNIT}b c`,
      '    Path    REG_EXPAND_SZ      two leading\u2028blanks',
      '    Two words    REG_SZ    x',
      'hkey_current_user\\B ',
      '    path    REG_SZ    second',
      '    path    REG_DWORD    0x2',
    ].join('\r\n');
    const values = parseRegQuery(output);
    expect(values).toMatchObject({ Size: 31, Empty: [], List: ['a', 'b c'] });
    // `Path` and `path` are separate properties of the parsed record, and regValue returns the
    // first that matches without letter case. Six blanks follow the type: four are the gap and two
    // belong to the data.
    expect(regValue(values, 'PATH')).toBe('  two leading\u2028blanks');
    // The second `path` under B is a REG_DWORD and is passed over, as only text types are
    // collected.
    expect(regStringValuesByKey(output, 'Path')).toEqual([
      { key: 'HKEY_CURRENT_USER\\A', value: '  two leading\u2028blanks' },
      { key: 'hkey_current_user\\B', value: 'second' },
    ]);
  });
});

describe('macOS managed preferences', () => {
  const personFile = '/Library/Managed Preferences/ada/ai.corvanta.desktop.plist';
  const computerFile = '/Library/Managed Preferences/ai.corvanta.desktop.plist';
  const read = (files: Record<string, string | null>) =>
    readDevicePolicy({
      platform: 'darwin',
      username: 'ada',
      // A file mapped to null exists but makes `plutil` fail, while a file left out of the map is
      // never read.
      exists: file => file in files,
      async run(program, args) {
        // Taken off first, so that the remaining arguments can be compared as a fixed list.
        const file = args.pop()!;
        expect([program, ...args]).toEqual(['/usr/bin/plutil', '-convert', 'json', '-o', '-']);
        const stdout = files[file] ?? null;
        return stdout === null ? { status: 1, stdout: '' } : { status: 0, stdout };
      },
    });

  // Both files contribute to the denied domains, and the order `a`, `b` shows that the person's
  // file is merged first.
  test('the person’s file comes before the computer’s', async () => {
    expect(await read({})).toEqual({});
    expect(
      await read({
        [computerFile]: '{"networkDeniedDomains":["b"],"kavroMode":"full"}',
        [personFile]: '{"networkDeniedDomains":["a"],"bypassEnabled":false}',
      }),
    ).toEqual({ bypass: 'off', networkDeniedDomains: ['a', 'b'] });
  });

  // The three failures come from the exit status, from the isRecord check on an array, and from
  // JSON.parse itself.
  test.each([
    [{ [personFile]: null }, `plutil ${personFile} failed`],
    [{ [computerFile]: '[]' }, `${computerFile} is not a dictionary`],
    [{ [computerFile]: 'oops' }, 'JSON'],
  ])('a file that cannot be read fails the read: %j', async (files, message) => {
    await expect(read(files)).rejects.toThrow(message);
  });
});

// `run` rejects when called, so an empty policy also proves that it was not called.
test('Linux has no managed policy, and nothing is run for it', async () => {
  const run = () => Promise.reject(new Error('ran a program'));
  expect(await readDevicePolicy({ platform: 'linux', run })).toEqual({});
});
