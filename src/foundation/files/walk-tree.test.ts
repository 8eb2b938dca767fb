/*
 * Exercises folder listings and the tree walk on a small real tree that is built anew for each
 * test. The first group covers limits, failures, aborts and entries without a stored type; the
 * second covers the walk's order, its entry budget, links and remembered folders. The walk reports
 * its outcome as a word, such as "clear" or "exhausted", and the tests tell these apart.
 */
import { Dirent, mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { forEachEntry, hasKnownType, listDir, listDirStrict, listDirSync, typedSync } from './list-dir.ts';
import { walkTree } from './walk-tree.ts';

let root: string;
const at = (...names: string[]) => join(root, ...names);
/**
 * Sorted because listings come in the operating system's order, which may differ between machines.
 */
const names = (entries: Dirent[] | null) => entries?.map(entry => entry.name).sort();

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'larkpin-walk-tree-'));
  for (const folder of ['a/inner', 'b']) mkdirSync(at(folder), { recursive: true });
  writeFileSync(at('file'), '');
  writeFileSync(at('a/inner/deep'), '');
  symlinkSync('a', at('link'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

describe('listing a folder', () => {
  test('stops at its maximum, and answers a failure as asked', async () => {
    expect(names(listDirSync(root))).toEqual(['a', 'b', 'file', 'link']);
    expect(names(await listDir(root))).toEqual(['a', 'b', 'file', 'link']);
    expect(listDirSync(root, 2)).toHaveLength(2);
    expect(await listDirStrict(root, 0)).toEqual([]);
    expect([listDirSync(at('file')), await listDir(at('none'))]).toEqual([null, null]);
    await expect(listDirStrict(at('none'))).rejects.toMatchObject({ code: 'ENOENT' });
  });

  // The signal has aborted before each call begins. Both listing functions pass its reason on
  // where they would otherwise answer null or false, while the walk turns it into a result.
  test('an abort is an abort, not an unreadable folder', async () => {
    const signal = AbortSignal.abort(new Error('cancelled by the person'));
    await expect(listDir(root, 9, signal)).rejects.toThrow('cancelled by the person');
    await expect(forEachEntry(root, () => {}, signal)).rejects.toThrow('cancelled by the person');
    expect(await walkTree(root, { entries: 99, signal }, () => {})).toBe('aborted');
  });

  test('an entry without a stored type is looked at itself', () => {
    const untyped = (name: string) => {
      // Type 0 stands for unknown, so every type test answers false and the entry's own path has
      // to be looked at.
      const entry: Dirent = Reflect.construct(Dirent, [name, root, 0]);
      expect(hasKnownType(entry)).toBe(false);
      return typedSync(root, entry);
    };
    const link = untyped('link');
    expect(link?.name).toBe('link');
    expect([link?.isSymbolicLink(), link?.isDirectory(), untyped('a')?.isDirectory()]).toEqual([
      true,
      false,
      true,
    ]);
    expect(untyped('gone')).toBeNull();
  });

  test('a visitor may remove what it is given while the folder is read', async () => {
    // More files than the 1,024 fetched per read, so entries are removed while later batches are
    // still to come.
    for (let file = 0; file < 3_000; file++) writeFileSync(at('b', String(file)), '');
    expect(await forEachEntry(at('b'), entry => rmSync(at('b', entry.name)))).toBe(true);
    expect(listDirSync(at('b'))).toEqual([]);
    expect(await forEachEntry(at('none'), () => {})).toBe(false);
    // A visitor's own failure reaches the caller and is not mistaken for an unreadable folder.
    await expect(forEachEntry(root, () => Promise.reject(new Error('visitor')))).rejects.toThrow('visitor');
  });
});

describe('walking a tree', () => {
  // The whole tree: four entries in the root, "inner" in "a", and "deep" in "inner".
  const ENTRIES = 6;

  test('visits depth by depth and never enters a link', async () => {
    const visited: string[] = [];
    expect(await walkTree(root, { entries: ENTRIES }, folder => void visited.push(folder))).toBe('clear');
    expect(visited[0]).toBe(root);
    // Siblings may come in either order, so only the depth is compared.
    expect(visited.slice(1, 3).sort()).toEqual([at('a'), at('b')]);
    expect(visited.slice(3)).toEqual([at('a/inner')]);
    expect(await walkTree(at('link'), { entries: 2 }, () => {})).toBe('clear');
  });

  test('ends at its bound before visiting the folder that passes it', async () => {
    const visited: string[] = [];
    const visit = (folder: string) => void visited.push(basename(folder));
    // With a budget of five, the root's four entries and "inner" still fit; "deep" is the sixth,
    // so the walk ends before "inner" is visited.
    expect(await walkTree(root, { entries: ENTRIES - 1 }, visit)).toBe('exhausted');
    expect(visited).not.toContain('inner');
    expect(await walkTree(root, { entries: 0 }, visit)).toBe('exhausted');
    // An empty folder uses up nothing, so even a budget of zero is enough.
    expect(await walkTree(at('b'), { entries: 0 }, visit)).toBe('clear');
    expect(await walkTree(root, { entries: ENTRIES }, () => true)).toBe('found');
    expect(await walkTree(at('file'), { entries: 9 }, visit)).toBe('unreadable');
  });

  test('a folder that was replaced by a link after it was seen is not read', async () => {
    // The swap happens while the root is visited, when "b" has been listed but not yet read. The
    // walk must then refuse it instead of following the link to the file system's root.
    const swap = (folder: string) => {
      if (folder !== root) return;
      renameSync(at('b'), at('was-b'));
      symlinkSync('/', at('b'));
    };
    expect(await walkTree(root, { entries: 99 }, swap)).toBe('unreadable');
  });

  test('a remembered folder counts without being listed', async () => {
    // Folder "a" counts as 50 entries, and its remembered subfolder is still walked. The sum is 4
    // + 50 + 1 = 55, which fits into 99 but not into 50.
    const known = (folder: string) => (folder === at('a') ? { entries: 50, dirs: [at('a/inner')] } : null);
    const visited: string[] = [];
    const visit = (folder: string) => void visited.push(basename(folder));
    expect(await walkTree(root, { entries: 99, known }, visit)).toBe('clear');
    expect(visited).toContain('inner');
    expect(visited).not.toContain('a');
    expect(await walkTree(root, { entries: 50, known }, visit)).toBe('exhausted');
  });
});
