/*
 * Checks which git, search folders and shell are picked when some folders are shared with the
 * assistant. The first group builds real files and links in a temporary folder, because the
 * outcome depends on modes and on where links lead. The Windows group replaces the disk with a
 * list of files, so it runs on any platform. Each search must skip what leads into a shared folder
 * and go on to the next candidate.
 */
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { gitSearchPath, resolveGit, resolveProgram, searchDirs } from './outside-grants.ts';
import { machineShell, resolvePersonShell } from './person-shell.ts';

describe('on this computer', () => {
  let top: string;
  const at = (inside: string) => join(top, inside);
  const program = (inside: string, mode = 0o755) => {
    mkdirSync(dirname(at(inside)), { recursive: true });
    writeFileSync(at(inside), '#!/bin/sh\n');
    chmodSync(at(inside), mode);
  };

  beforeAll(() => {
    // Answers are real paths, so the temporary folder is resolved first; where it is itself
    // reached through a link, the expected paths would otherwise not match.
    top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-outside-grants-')));
    program('shared/bin/git');
    program('tools/git');
    program('notes/git', 0o644);
    program('a:b/git');
    mkdirSync(at('planted'));
    mkdirSync(at('folders/git'), { recursive: true });
    // The folder planted lies outside shared and only its git leads inside, so checking the
    // folders of the search path is not enough: the program found must be resolved too.
    symlinkSync(at('shared/bin/git'), at('planted/git'));
    symlinkSync(at('shared/bin'), at('into-shared'));
    symlinkSync(at('tools'), at('into-tools'));
    symlinkSync(at('a:b'), at('into-two'));
  });
  afterAll(() => rmSync(top, { recursive: true }));

  const pathOf = (...folders: string[]) => ({ PATH: folders.join(':') });

  test('git never comes out of a shared folder, nor is it anything that cannot run', () => {
    const refused = [
      '',
      'bin',
      at('shared/bin'),
      at('into-shared'),
      at('planted'),
      at('notes'),
      at('folders'),
    ];
    const shared = [at('shared')];
    expect(resolveGit('linux', pathOf(...refused), shared)).toBeNull();
    expect(resolveGit('linux', pathOf(...refused, at('into-tools')), shared)).toBe(at('tools/git'));
    // Shared under the name of a link to it.
    expect(resolveGit('linux', pathOf(at('shared/bin')), [at('into-shared')])).toBeNull();
  });

  test('a search path keeps its order, and no folder that would be read as two', () => {
    const env = pathOf(at('into-tools'), at('into-shared'), at('into-two'), at('notes'), at('tools'));
    // The link into-two has no colon in its name but resolves to a:b, which would split in a
    // joined search path. Here it stays, as the folders are a list; the next line expects it
    // dropped. The second tools shows that duplicates are kept.
    expect(searchDirs('linux', env, [at('shared')])).toEqual(['tools', 'a:b', 'notes', 'tools'].map(at));
    expect(gitSearchPath('linux', env, [at('shared')])).toBe(['tools', 'notes', 'tools'].map(at).join(':'));
    expect(gitSearchPath('linux', {}, [])).toBe('');
  });

  test('the first places come before the search path', () => {
    // The missing file is passed over, planted/git leads into shared, and so the third wins before
    // tools is tried. A colon does no harm in a single candidate.
    const first = [at('missing'), at('planted/git'), at('a:b/git')];
    expect(resolveProgram('linux', pathOf(at('tools')), [at('shared')], 'git', { first })).toBe(
      at('a:b/git'),
    );
  });
});

describe('on Windows', () => {
  // Names and values vary in case on purpose: PATH is asked for but spelled Path, and the first
  // two roots differ only in case and a trailing backslash.
  const env = {
    PROGRAMFILES: 'C:\\Program Files',
    ProgramW6432: 'c:\\program files\\',
    'ProgramFiles(x86)': 'C:\\Program Files (x86)',
    LOCALAPPDATA: 'C:\\Users\\ann\\AppData\\Local',
    Path: 'relative;D:\\PROJECT\\bin;E:\\Git\\cmd',
  };
  const OWN = 'C:\\Users\\ann\\AppData\\Local\\Programs\\Git';
  const diskOf = (...files: string[]) => ({
    exists: (path: string) => files.includes(path),
    real: (path: string) => path,
  });
  const shared = ['d:\\project'];

  // The number is the index in files of the git expected. In the last row D:\\PROJECT\\bin comes
  // first on the search path but lies in the shared d:\\project, so index 1 wins.
  test.each([
    [['C:\\Program Files (x86)\\Git\\cmd\\git.exe', `${OWN}\\cmd\\git.exe`], undefined, 0],
    [['E:\\Git\\cmd\\git.exe', `${OWN}\\cmd\\git.exe`], undefined, 1],
    [[`${OWN}\\cmd\\git.exe`, `${OWN}\\mingw64\\bin\\git.exe`], ['mingw64', 'bin'], 1],
    [['D:\\PROJECT\\bin\\git.exe', 'E:\\Git\\cmd\\git.exe'], undefined, 1],
  ])('of %j git is found where it is installed, then on the search path', (files, windowsParts, found) => {
    const git = resolveGit('win32', env, shared, {
      ...diskOf(...files),
      ...(windowsParts && { windowsParts }),
    });
    expect(git).toBe(files[found]);
  });

  const shellOf = (install: string) => `${install}\\bin\\bash.exe`;
  const gitIn = (install: string) => [
    `${install}\\cmd\\git.exe`,
    `${install}\\usr\\bin\\bash.exe`,
    shellOf(install),
  ];

  // With only the bin folder shared, git under cmd is still found, but the bash.exe beside it is
  // refused, so the answer is null.
  test.each([
    ["the computer's", [...gitIn('C:\\Program Files\\Git'), ...gitIn(OWN)], [], 'C:\\Program Files\\Git'],
    ["the person's own", gitIn(OWN), shared, OWN],
    ['one on the search path', gitIn('E:\\Git'), [], 'E:\\Git'],
    ['none from a shared folder', gitIn(OWN), ['C:\\Users\\ann'], null],
    ['none when only part of it is shared', gitIn(OWN), [`${OWN}\\bin`], null],
    ['none without a whole installation', gitIn(OWN).slice(0, 1), [], null],
  ])('the shell is %s', (_, files, roots, install) => {
    const shell = resolvePersonShell('win32', env, roots, diskOf(...files));
    expect(shell).toBe(install && shellOf(install));
  });
});

// In the second case everything but /bin/bash exists, so null shows that the search path is not
// tried for a shell.
test('elsewhere the shell is the one that every computer has', () => {
  expect(machineShell('linux', {}, path => path === '/bin/bash')).toBe('/bin/bash');
  expect(
    resolvePersonShell('darwin', { PATH: '/opt' }, [], { exists: path => path !== '/bin/bash' }),
  ).toBeNull();
});
