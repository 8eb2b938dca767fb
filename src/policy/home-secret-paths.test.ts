/*
 * Checks which places of a home folder count as secret, and how they follow folders that a
 * variable moved or a link leads elsewhere. The lookups are built from path rules and a table of
 * links, so Windows and POSIX cases need no real files. protectedBases has to finish first,
 * because the other lookups work from the bases it returns.
 */
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { isWithinOn, type PathRules } from '../foundation/paths/path-keys.ts';
import {
  BASES,
  basePlaces,
  HOME_SECRET_PATH_NAMES,
  holdsProtectedBase,
  homeSecretPathNames,
  isAppTopFolder,
  protectedBases,
  SECRET_NAME_GLOBS,
  variableFolder,
} from './home-secret-paths.ts';

const lookupOn = (rules: PathRules, links: Record<string, string> = {}) => ({
  join: rules.join,
  dirname: rules.dirname,
  within: isWithinOn(rules),
  // For null, protectedBases takes the folder as its own real path.
  real: async (folder: string) => links[folder] ?? null,
});

test('each system has its own list', () => {
  // win32 gets this same list whole, so 67 distinct names and a length of 67 rule out duplicates.
  // Linux loses the 13 names under AppData.
  expect(new Set(HOME_SECRET_PATH_NAMES).size).toBe(67);
  expect(homeSecretPathNames('win32')).toHaveLength(67);
  expect(homeSecretPathNames('linux')).toHaveLength(54);
  expect(homeSecretPathNames('darwin')).toEqual(expect.arrayContaining(['.kube', 'Library/Safari']));
  expect(SECRET_NAME_GLOBS).toHaveLength(25);
  expect(SECRET_NAME_GLOBS.filter(glob => glob.includes('.git/'))).toEqual([]);
});

// \Local has a root but no drive, so a Windows base borrows C: from the home; D:Data has a drive
// but no root and is refused.
test.each([
  ['XDG_CONFIG_HOME', undefined, '/home/ann', null],
  ['XDG_CONFIG_HOME', '', '/home/ann', null],
  ['XDG_CONFIG_HOME', 'cfg', '/home/ann', null],
  ['XDG_CONFIG_HOME', '\\cfg', 'C:\\Users\\ann', null],
  ['XDG_CONFIG_HOME', '/srv/cfg', '/home/ann', '/srv/cfg'],
  ['LOCALAPPDATA', '\\Local', 'C:\\Users\\ann', 'C:\\Local'],
  ['LOCALAPPDATA', 'D:\\Data', 'C:\\Users\\ann', 'D:\\Data'],
  ['LOCALAPPDATA', 'D:Data', 'C:\\Users\\ann', null],
  ['LOCALAPPDATA', '\\\\server\\ann', 'C:\\Users\\ann', '\\\\server\\ann'],
])('%s of %j, with the home at %s, names %s', (variable, value, home, folder) => {
  const base = BASES.find(row => row.variable === variable)!;
  expect(variableFolder(base, { [variable]: value }, home)).toBe(folder);
});

describe('a home whose settings were moved and linked', async () => {
  const lookup = lookupOn(path.posix, { '/home/ann/.config': '/data/old', '/srv/cfg': '/data/cfg' });
  const bases = await protectedBases({ XDG_CONFIG_HOME: '/srv/cfg' }, '/home/ann', lookup);

  test('has its secrets in every place', () => {
    expect(basePlaces('.config/gh', bases, lookup)).toEqual([
      '/home/ann/.config/gh',
      '/data/old/gh',
      '/srv/cfg/gh',
      '/data/cfg/gh',
    ]);
    expect(basePlaces('.config/gh', bases, lookup, true)).toEqual(['/srv/cfg/gh', '/data/cfg/gh']);
    expect(basePlaces('.ssh', bases, lookup)).toEqual(['/home/ann/.ssh']);
    expect(basePlaces('.ssh', bases, lookup, true)).toEqual([]);
    // A base holds only entries longer than its prefix, so .config itself is placed under the home
    // and does not follow the variable.
    expect(basePlaces('.config', bases, lookup)).toEqual(['/home/ann/.config']);
  });

  // The home is a base too, with an empty prefix, so /home/ann/projects lies directly in one and
  // counts as one application's folder.
  test.each([
    ['/', true, false],
    ['/home', true, false],
    ['/home/ann', true, false],
    ['/home/ann/.config', true, true],
    ['/home/ann/.config/Code', false, true],
    ['/data/cfg/Code', false, true],
    ['/home/ann/projects', false, true],
    ['/home/ann/projects/app', false, false],
  ])('%s holds a base: %s, is one application’s: %s', (folder, holds, appTop) => {
    expect(holdsProtectedBase(folder, bases, lookup)).toBe(holds);
    expect(isAppTopFolder(folder, bases, lookup)).toBe(appTop);
  });
});

test('Windows keeps the longest base and looks past letter case', async () => {
  const lookup = lookupOn(path.win32);
  const bases = await protectedBases({ LOCALAPPDATA: 'D:\\Local' }, 'C:\\Users\\Ann', lookup);
  // Both AppData and AppData/Local match here; only the longer one carries the variable, so
  // choosing the shorter would miss the place on D:.
  expect(basePlaces('AppData/Local/Microsoft/Vault', bases, lookup)).toEqual([
    'C:\\Users\\Ann\\AppData\\Local\\Microsoft\\Vault',
    'D:\\Local\\Microsoft\\Vault',
  ]);
  expect(isAppTopFolder('d:\\LOCAL\\Slack', bases, lookup)).toBe(true);
});
