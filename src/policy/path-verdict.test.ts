/*
 * These tests check how a path written relative to a granted folder is judged: where it really
 * leads, whether links stand on its way, and which writes are refused. One tree is built before
 * the tests and shared by them, with `root` pointing at its work folder. Cases that the tree
 * cannot show, such as a missing drive or a folder appearing midway, pass in a disk of their own.
 */
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { addedFolderPath, inFolderByName } from './folder-names-in-paths.ts';
import { deviceRefusal, namesLink, resolveInGrant, shellPathInside } from './path-verdict.ts';
import { resolvedInFolder } from './resolved-in-folder.ts';
import { realDisk, type TestDisk } from './testing/test-disk.ts';

let disk: TestDisk;
/**
 * Filled in by `beforeAll`, so only test bodies may read it; the `test.each` tables are built
 * earlier, while it is still empty.
 */
let root = '';
beforeAll(async () => {
  disk = await realDisk({
    elsewhere: 'folder',
    work: 'folder',
    'work/sub': 'folder',
    'work/sub/x': 'file',
    'work/link': { link: 'sub' },
    'work/out': { link: '../elsewhere' },
    'work/round': { link: '../work/sub' },
    'work/lib': 'folder',
  });
  root = `${disk.home}/work`;
});
afterAll(() => disk.remove());

test('names the root, files to come, and nothing once the root is gone', async () => {
  for (const named of ['', undefined, '.', 'sub/..']) {
    expect(await resolveInGrant(root, named)).toEqual({ ok: true, absolute: root });
  }
  // None of the three names exists, so each is set aside until the root resolves, then all are
  // joined back on.
  const written = await resolveInGrant(root, 'new/dir/file.txt', 'write', 'device');
  expect(written).toEqual({ ok: true, absolute: `${root}/new/dir/file.txt` });
  expect(await resolveInGrant(`${disk.home}/gone`, '.')).toMatchObject({ code: 'OUTSIDE_GRANT' });
  expect(await resolveInGrant('/gone', 'x')).toMatchObject({ code: 'OUTSIDE_GRANT' });
});

test('a drive that was pulled out is outside, not searched for ever', async () => {
  const missing = () => Promise.reject(Object.assign(new Error(), { code: 'ENOENT' }));
  // The search climbs from Z:\a\b to Z:\a to Z:\, which is its own parent; that must end the loop.
  const drive = { pathRules: path.win32, realpath: missing, lstat: missing };
  expect(await resolveInGrant('Z:\\', 'a/b', 'write', 'device', drive)).toMatchObject({
    code: 'OUTSIDE_GRANT',
  });
});

test('a folder that another program makes at this very moment is as good as any', async () => {
  const made = `${root}/made`;
  const realpath = async (place: string) => {
    const real = await disk.realpath(place).catch(failure => failure);
    // The folder is made after the failed look but before the failure is thrown, so the following
    // `lstat` finds it and the path is looked up again.
    if (place === made) await disk.put('work/made', 'folder');
    if (real instanceof Error) throw real;
    return real;
  };
  const written = resolveInGrant(root, 'made/file.txt', 'write', 'device', { ...disk, realpath });
  expect(await written).toEqual({ ok: true, absolute: `${made}/file.txt` });
});

test('a root inside a protected folder makes every write in it protected, and says so', () => {
  const inEditor = '/home/ann/.vscode/extension';
  expect(deviceRefusal('read', inEditor, `${inEditor}/src/a.txt`)).toBeNull();
  expect(deviceRefusal('write', inEditor, `${inEditor}/src/a.txt`)).toMatch(
    `src/a.txt, in ${inEditor}, can change what a package manager, editor or shell runs on this computer. The`,
  );
  // The first path passes and the second is refused. Its name is protected by itself, so the
  // message leaves out the root.
  expect(deviceRefusal('write', '/home/ann', '/home/ann/a', '/home/ann/.bashrc')).toMatch(
    /^\.bashrc can change/,
  );
});

// False does not mean inside: `../elsewhere` is refused before any look at the disk. `link/../sub`
// is shortened to `sub` as text, so its link is never met.
test.each([
  ['sub/x', false],
  ['missing/link', false],
  ['link', true],
  ['link/x', true],
  ['link/../sub', false],
  ['../elsewhere', false],
])('a link stands on the way to %s: %s', async (named, link) => {
  expect(await namesLink(root, named)).toBe(link);
});

test.each([
  ['sub/../sub', 'sub'],
  ['link/x', 'sub/x'],
  ['link/new/y', 'sub/new/y'],
  ['round/x', 'sub/x'],
  ['.', '.'],
  ['out/x', null],
  ['../elsewhere', null],
  ['nul', null],
])('%s leads inside the folder to %s', (named, led) => {
  expect(resolvedInFolder(root, named)).toBe(led);
});

// `docs/../docs` would resolve inside, yet any `..` in a shell word is refused, as is the empty
// word, which `grantPath` alone would take for the root.
test.each([
  ['docs', true],
  ['./docs/a b', true],
  ['', false],
  ['~/docs', false],
  ['docs/../docs', false],
  ['/docs', false],
  ['//server/docs', false],
  ['C:docs', false],
  ['docs.', false],
])('cd %j stays inside: %s', (word, inside) => {
  expect(shellPathInside(word)).toBe(inside);
});

describe('a folder’s name as the first segment', () => {
  // Names match whatever their case, and the answer uses the listed spelling: `TOOLS` gives
  // `Tools`. The tree has its own `lib` folder, and `lib/x` is expected to stay as written.
  test.each([
    ['app/x', { at: 'x' }],
    ['App', { at: '.' }],
    ['tools/x.txt', { added: 'Tools', inside: 'x.txt' }],
    ['.\\TOOLS\\a/./b', { added: 'Tools', inside: 'a/b' }],
    ['tools', { added: 'Tools', inside: '.' }],
    ['lib/x', { at: 'lib/x' }],
    ['other/tools', { at: 'other/tools' }],
    ['/tools/x', { at: '/tools/x' }],
    ['t:tools', { at: 't:tools' }],
    ['.', { at: '.' }],
  ])('%s', async (written, placed) => {
    expect(await inFolderByName(written, ['app', 'lib', 'Tools'], root)).toEqual(placed);
  });

  test('is answered with where that folder’s files are', () => {
    const told = (path: string) =>
      `"lib" is a folder added to this conversation: its files are under @lib/, so this path is ${path}. Nothing was read or changed.`;
    expect(addedFolderPath('lib', 'a/b')).toBe(told('@lib/a/b'));
    expect(addedFolderPath('lib', '.')).toBe(told('@lib'));
  });
});
