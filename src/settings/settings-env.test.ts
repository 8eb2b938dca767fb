import { spawnSync } from 'node:child_process';
import { describe, expect, test } from 'vitest';
import { envScript, SETTINGS_ENV } from './env-script.ts';
import {
  combinedEnv,
  isSettableEnvName,
  layeredEnv,
  mergedSettingsEnv,
  parseSettingsEnv,
  refusedEnvNotice,
  sandboxedSettingsEnv,
  sandboxParentProxy,
} from './settings-env.ts';

const many = (count: number, prefix = 'V') =>
  Object.fromEntries(Array.from({ length: count }, (_, i) => [`${prefix}${i}`, '']));

describe('the variables of settings files', () => {
  test.each([
    [[], '"env" is not an object'],
    [many(65), '"env" sets more than 64 variables'],
    [{ 'A-B': '1' }, '"env" names a variable Dovra cannot set'],
    [{ A: '1', B: 2 }, '"env" gives "B" a value that is not text Dovra can set'],
    [{ A: 'a\0b' }, '"env" gives "A" a value that is not text Dovra can set'],
    [{ A: 'x'.repeat(8_000), B: 'x'.repeat(191) }, '"env" sets more than 8192 characters'],
  ])('one that cannot be set leaves all of them unset: %#', (section, why) => {
    expect(parseSettingsEnv(section, 'FILE')).toEqual({
      env: {},
      error: `${why} in FILE, so none of its "env" variables apply.`,
    });
  });

  test('names are one variable on Windows whatever their letters', () => {
    const sets = [{ Path: 'a', X: '1' }, { PATH: 'b' }];
    expect(Object.entries(layeredEnv(sets, 'win32'))).toEqual([
      ['PATH', 'b'],
      ['X', '1'],
    ]);
    expect(layeredEnv(sets, 'linux')).toEqual({ Path: 'a', X: '1', PATH: 'b' });
  });

  test('the files of a folder share one limit', () => {
    const reads = [{ env: many(40, 'A') }, { env: many(40, 'B') }, { envError: 'Broken.' }];
    expect(combinedEnv(reads, ['a', 'b'])).toEqual({
      envError: 'Broken. a and b set more than 64 "env" variables together, so none apply.',
    });
    expect(combinedEnv(reads.slice(1), ['a', 'b'])).toEqual({ env: many(40, 'B'), envError: 'Broken.' });
  });

  test.each([
    ['PATH', true, true],
    ['home', true, false],
    ['XDG_CONFIG_HOME', true, false],
    ['ProgramFiles_x86', true, false],
    ['PWD', false, false],
    ['BASH_FUNC_x', false, false],
    ['larkpin_x', false, false],
  ])('%s may be set by the person: %s, by a folder: %s', (name, person, folder) => {
    expect([isSettableEnvName(name, 'person'), isSettableEnvName(name, 'folder')]).toEqual([person, folder]);
  });

  test('a command gets the folder’s values over the person’s, without what a folder may not set', () => {
    const sets = [
      { source: 'person', env: { FOO: '1', HOME: '/a', PWD: '/' } },
      { source: 'folder', env: { FOO: '2', HOME: '/b' } },
    ] as const;
    expect(mergedSettingsEnv(sets, 'linux')).toEqual({
      env: { FOO: '2', HOME: '/a' },
      refused: ['PWD', 'HOME'],
    });
    expect(refusedEnvNotice(['PWD', 'HOME'])).toMatch(/set PWD, HOME, which .* so they are not changed\.$/);

    const quotes = { A: "'".repeat(8_000) };
    expect(mergedSettingsEnv([{ source: 'person', env: quotes }], 'linux')).toMatchObject({
      env: {},
      error: expect.stringMatching(/more than 16384 characters/),
    });
  });
});

test('a variable that the shell manages ends the script before its command', () => {
  const bash = (env: Record<string, string>) =>
    spawnSync('bash', ['-c', `${envScript(env, SETTINGS_ENV)}printf %s "$A"`], { encoding: 'utf8' });
  expect(bash({ A: "it's\n$HOME", B: '(' }).stdout).toBe("it's\n$HOME");
  expect(bash({ A: 'x', SECONDS: 'many' })).toMatchObject({
    status: 97,
    stdout: '',
    stderr:
      "Dovra: SECONDS does not hold the value your settings' env sets for it, because the shell manages that variable. " +
      "Remove SECONDS from your settings' env.\n",
  });
});

test.each([
  [{ HTTPS_PROXY: 'proxy:8080' }, { https: 'proxy:8080' }],
  [{ all_proxy: 'http://p:1', HTTP_PROXY: '' }, { https: 'http://p:1' }],
  [{ ALL_PROXY: 'socks5://p:1' }, undefined],
  [{ NO_PROXY: 'localhost' }, { noProxy: 'localhost' }],
])('the proxy behind the sandbox’s own: %j', (env, proxy) => {
  expect(sandboxParentProxy(env)).toEqual(proxy);
  expect(sandboxedSettingsEnv({ ...env, A: '1' })).toEqual({ A: '1' });
});
