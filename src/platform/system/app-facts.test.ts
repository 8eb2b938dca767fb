/*
 * Checks the paths and the packaged flag that `createAppFacts` derives from plain options, so one
 * machine can answer for Linux, macOS and Windows. Most cases only compare computed strings. The
 * downloads test also reads a real file below the shared temporary `home`, which is removed after
 * the last test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { type AppFactsOptions, createAppFacts } from './app-facts.ts';

const home = mkdtempSync(join(tmpdir(), 'larkpin-facts-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

/**
 * The empty `env` keeps the machine's own XDG_CONFIG_HOME out of the results. An override replaces
 * a whole value and is not merged into it.
 */
function factsOf(options: Partial<AppFactsOptions>) {
  return createAppFacts({
    name: 'larkpin',
    version: '1.2.3',
    mainScriptFolder: '/code/dist',
    platform: 'linux',
    arch: 'x64',
    executablePath: '/usr/bin/node',
    argv: [],
    env: {},
    home,
    temp: '/tmp',
    currentFolder: '/somewhere',
    ...options,
  });
}

test.each<[string, Partial<AppFactsOptions>, string]>([
  ['Linux', {}, `${home}/.config/larkpin`],
  ['a settings folder of the person', { env: { XDG_CONFIG_HOME: '/conf' } }, '/conf/larkpin'],
  ['a relative one, which counts as none', { env: { XDG_CONFIG_HOME: 'conf' } }, `${home}/.config/larkpin`],
  ['macOS', { platform: 'darwin' }, `${home}/Library/Application Support/larkpin`],
  ['Windows', { platform: 'win32', env: { APPDATA: 'C:\\A' } }, 'C:\\A\\larkpin'],
  ['the switch', { argv: ['--user-data-dir=/a', '--user-data-dir=b c'] }, '/somewhere/b c'],
  ['a bare switch', { argv: ['--user-data-dir'] }, `${home}/.config/larkpin`],
  ['a file of that name', { argv: ['--', '--user-data-dir=/a'] }, `${home}/.config/larkpin`],
])('the data folder: %s', (_, options, expected) => {
  expect(factsOf(options).path('userData')).toBe(expected);
});

test('the data folder follows the name until it is in use', () => {
  const facts = factsOf({});
  facts.setName('@corvanta/desktop-dev');
  // Reading the path is what locks the name: afterwards the same name still passes, and a
  // different one throws.
  expect(facts.path('userData')).toBe(`${home}/.config/@corvanta/desktop-dev`);
  facts.setName('@corvanta/desktop-dev');
  expect(() => facts.setName('other')).toThrow();
});

test('a program of our own is a packaged app, with its resources beside it', () => {
  const facts = (platform: AppFactsOptions['platform'], executablePath: string) => {
    const { packaged, resourcesPath } = factsOf({ platform, executablePath });
    return [packaged, resourcesPath];
  };
  expect(facts('linux', '/usr/bin/node')).toEqual([false, '/code/dist']);
  // The program's name is compared without regard to case, and backslashes count as separators
  // even when the test runs on POSIX.
  expect(facts('win32', 'C:\\Node\\NODE.EXE')).toEqual([false, '/code/dist']);
  expect(facts('win32', 'C:\\Larkpin\\Larkpin.exe')).toEqual([true, 'C:\\Larkpin\\resources']);
  expect(facts('darwin', '/Applications/Larkpin.app/Contents/MacOS/Larkpin')).toEqual([
    true,
    '/Applications/Larkpin.app/Contents/Resources',
  ]);
});

test('downloads go where the person keeps them', () => {
  // Has to come before the file is written: with no user-dirs.dirs the read throws, and the
  // fallback is `Downloads` under home.
  expect(factsOf({}).path('downloads')).toBe(`${home}/Downloads`);
  mkdirSync(join(home, '.config'), { recursive: true });
  // In the file the first value reads `$HOME/Geladenes \"neu\"`; the backslashes go first, then
  // `$HOME` becomes the home folder.
  for (const [value, expected] of [
    ['$HOME/Geladenes \\"neu\\"', `${home}/Geladenes "neu"`],
    ['/data/in', '/data/in'],
    ['relative', `${home}/Downloads`],
  ]) {
    writeFileSync(join(home, '.config/user-dirs.dirs'), `# mine\nXDG_DOWNLOAD_DIR="${value}"\n`);
    expect(factsOf({}).path('downloads')).toBe(expected);
  }
});
