/*
 * Builds one tree of folders and links in a temporary folder and checks the path functions against
 * it, with the disk itself giving the answers. The tests share that tree and name places in it
 * through `at`, so the expected values are paths under `top`. In the tables a null means that no
 * path comes back, because it is refused, loops or, in the strict tests, does not exist whole. The
 * Windows case alone takes its links from a table in memory. Later tests add folders of their own
 * under names that no other test uses.
 */
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { lstat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { existingLocalRealpath } from './existing-real-path.ts';
import { isPlainFile, mayBePresent, probe, stillResolvesTo, Uninspectable } from './file-probes.ts';
import { localRealpath, localRealpathBelow, onAnotherDrive, realOf } from './local-real-path.ts';
import { driveRealpath, MAX_LINKS, nonStrictRealpath } from './real-path-walk.ts';

let top: string;
const at = (...names: string[]) => join(top, ...names);

beforeAll(() => {
  // The temporary folder may itself lie behind a link. Without its real path the expected values
  // would never equal the resolved ones.
  top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-real-path-')));
  for (const folder of ['real/deep', 'real/c', 'c', 'outside']) mkdirSync(at(folder), { recursive: true });
  writeFileSync(at('real/file.txt'), 'x');
  const links = {
    // Through "into", "../c" is real/c and not the c beside the link.
    into: 'real/deep',
    'real/deep/up': '../c',
    loop: 'loop',
    dangling: 'real/missing/x',
    network: '//server/share',
    'file-as-folder': 'real/file.txt/',
    'real/out': '../outside',
    'real/back': '../real/c',
    chain0: 'real/file.txt',
  };
  for (const [link, text] of Object.entries(links)) symlinkSync(text, at(link));
  // chain0 is already a link, so chainN takes N + 1 links to reach the file: chain39 follows 40,
  // as many as MAX_LINKS allows, and chain40 needs 41.
  for (let link = 1; link <= MAX_LINKS; link++) symlinkSync(`chain${link - 1}`, at(`chain${link}`));
});
afterAll(() => rmSync(top, { recursive: true, force: true }));

describe('where a path leads on this computer', () => {
  test.each([
    ['missing names stay as written', 'into/new/file', 'real/deep/new/file'],
    ['".." climbs from where the link before it led', 'into/up/x', 'real/c/x'],
    ['a dangling link leads to its missing target', 'dangling', 'real/missing/x'],
    ['as many links as allowed', `chain${MAX_LINKS - 1}`, 'real/file.txt'],
    ['one link more', `chain${MAX_LINKS}`, null],
    ['a link to itself', 'loop/x', null],
    ['another computer', 'network/x', null],
  ])('%s', (_, place, expected) => {
    expect(realOf(at(place))).toBe(expected === null ? null : at(expected));
  });

  test('the answer says why a target was refused', () => {
    // A refusal comes back as a bare word, a resolved path as an object that holds the path.
    expect(localRealpath('//server/share')).toBe('remote');
    expect(localRealpath(at('network'))).toBe('remote');
    expect(localRealpath(at('into'), target => target === at('real/deep'))).toBe('inside');
  });

  test('a link is judged where it really stands, after every link above it', () => {
    const judged: string[] = [];
    // `push` returns the new length, which is at least 1, so this judge notes each target and
    // refuses none.
    const judge = (target: string) => judged.push(target) === 0;
    expect(localRealpath(at('into/up/x'), judge)).toEqual({ path: at('real/c/x') });
    expect(judged).toEqual([at('real/deep'), at('real/c')]);
  });

  // In "gone/below/../../../c" the first two ".." only undo the missing names, the third climbs
  // from real to the top, and the c there lies beside real, so the answer is null. "../real/c"
  // climbs just as far but comes back in.
  test.each([
    ['deep/up/x', 'real/c/x'],
    ['c/../file.txt', 'real/file.txt'],
    ['back/x', 'real/c/x'],
    ['../real/c', 'real/c'],
    ['gone/below/../../back/x', 'real/c/x'],
    ['gone/below/../../../c', null],
    ['out/x', null],
    ['../c', null],
  ])('confined to its folder, %s', (relative, expected) => {
    expect(localRealpathBelow(at('real'), relative)).toBe(expected === null ? null : at(expected));
  });

  test('thousands of names below a missing folder are not looked up one by one', () => {
    // Each look used to begin at the top again: the second path alone would go on for minutes.
    const names = (count: number) => Array.from({ length: count }, () => 'x');
    // For 50,000 missing names `longestKnown` asks about all of them, then 49,999, then halves
    // what is left, which makes fewer than twenty questions.
    expect(localRealpathBelow(at('real'), names(50_000).join('/'))).toBe(at('real', ...names(50_000)));
    expect(realOf(at('into', ...names(2_000)))).toBe(at('real/deep', ...names(2_000)));
  });

  test('a name a thousand folders deep is not looked up one folder at a time', () => {
    // Each look begins at the top: together they would take half a minute.
    const deep = Array.from({ length: 1_000 }, () => 'y').join('/');
    mkdirSync(at('real/c', deep), { recursive: true });
    // Only the last name is new here, the case for which `longestKnown` tries all names but the
    // last as its second question.
    expect(localRealpathBelow(at('real'), `back/${deep}/new`)).toBe(at('real/c', deep, 'new'));
    expect(realOf(at('into/up', deep))).toBe(at('real/c', deep));
  });

  test('Windows resolves the text of a link against its folder', () => {
    const links: Record<string, string> = { 'C:\\a\\link': '..\\b\\drive', 'C:\\b\\drive': 'D:\\data' };
    const folders = ['C:\\', 'C:\\a', 'C:\\b', 'D:\\'];
    // The link's text is taken against C:\a, giving C:\b\drive, which is a link to D:\data. That
    // folder is not in the table, so it and "file" are kept as written.
    const walk = nonStrictRealpath('C:\\a\\link\\file', win32);
    const answer = driveRealpath(walk, ({ ask, path }) =>
      ask === 'link' ? (links[path] ?? null) : folders.includes(path) ? path : null,
    );
    expect(answer).toBe('D:\\data\\file');
    expect(onAnotherDrive('D:\\x', 'c:\\y', 'win32')).toBe(true);
    expect(onAnotherDrive('C:\\x', 'c:\\y', 'win32')).toBe(false);
    expect(onAnotherDrive('D:\\x', 'c:\\y', 'linux')).toBe(false);
  });
});

describe('the real path of what exists', () => {
  test.each([
    ['into/up', 'real/c'],
    ['chain3', 'real/file.txt'],
    ['real/c/', 'real/c'],
    ['into/new', null],
    ['real/file.txt/', null],
    ['real/file.txt/.', null],
    ['real/file.txt/x', null],
    ['chain3/x', null],
    ['file-as-folder', null],
    ['dangling', null],
    ['network', null],
    ['loop', null],
    [`chain${MAX_LINKS}`, null],
  ])('%s', async (place, expected) => {
    // Put together as text because `join` would shorten "real/file.txt/." to "real/file.txt",
    // which exists, and the case would be lost.
    expect(await existingLocalRealpath(`${top}/${place}`)).toBe(expected === null ? null : at(expected));
  });

  test('a read that runs out of time fails the question', async () => {
    // Stands in for the disk read. Its failure has to reach the caller and not turn into null,
    // which would say that the path does not exist.
    const read = () => Promise.reject(new Error('timed out'));
    await expect(existingLocalRealpath(at('real'), read)).rejects.toThrow('timed out');
  });
});

describe('looking at files', () => {
  test('absence is told apart from what cannot be inspected', async () => {
    expect(await probe(lstat, at('none'))).toBeNull();
    // A name below a plain file counts as absent, while a loop of links leaves the question open
    // and throws.
    expect(await probe(lstat, at('real/file.txt/x'))).toBeNull();
    await expect(probe(lstat, at('loop/x'))).rejects.toThrow(Uninspectable);
    await expect(probe(lstat, at('loop/x'))).rejects.toThrow('ELOOP');
    expect([at('none'), at('loop'), at('real')].map(file => mayBePresent(file))).toEqual([false, true, true]);
    // chain0 leads to a plain file but is a link itself, so it does not count as one.
    expect(await Promise.all([at('real/file.txt'), at('chain0'), at('none')].map(isPlainFile))).toEqual([
      true,
      false,
      false,
    ]);
  });

  test('a granted folder that was moved away and replaced by a link is not the same', async () => {
    mkdirSync(at('granted'));
    expect(await stillResolvesTo(at('granted'))).toBe(true);
    renameSync(at('granted'), at('moved'));
    expect(await stillResolvesTo(at('granted'))).toBe(false);
    // The link leads to the very folder that was moved, yet the path now resolves to another place
    // than its own name.
    symlinkSync(at('moved'), at('granted'));
    expect(await stillResolvesTo(at('granted'))).toBe(false);
  });
});
