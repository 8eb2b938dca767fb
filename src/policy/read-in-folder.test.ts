/*
 * Builds a small tree of real folders and links in a temporary directory for each test, then reads
 * and resolves paths in its `shared` folder. The tests cover links that stay inside, links that
 * lead out, and a file swapped during the read.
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
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readBoundedFile } from '../foundation/files/bounded-read.ts';
import { readFolderSettingsFile, readInFolder } from './read-in-folder.ts';
import { resolvedInFolder } from './resolved-in-folder.ts';

let top: string;
let folder: string;
const at = (name: string) => join(top, name);
const read = (absolute: string) => readBoundedFile(absolute, 1_000);
const settings = (relative: string, reader = read) =>
  readFolderSettingsFile(folder, relative, reader, (subject, why) => `${subject} ${why}`);

beforeEach(() => {
  // The temporary directory can itself lie behind a link, so its real path is taken.
  top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-read-in-folder-')));
  folder = at('shared');
  for (const name of ['shared/sub', 'shared/real', 'outside']) mkdirSync(at(name), { recursive: true });
  for (const name of ['shared/real/x.json', 'outside/x.json']) writeFileSync(at(name), name);
  symlinkSync('real', at('shared/inside'));
  // Link targets are relative to the folder that holds the link, so this one leads from
  // `shared/sub` to `outside`.
  symlinkSync('../../outside', at('shared/sub/out'));
  symlinkSync('shared', at('alias'));
});
afterEach(() => rmSync(top, { recursive: true, force: true }));

// Each file holds its own path, so the text shows which one was read. A path that climbs out by
// `..` has no link to name and gets the general reason.
test.each([
  ['inside/x.json', { text: 'shared/real/x.json' }],
  ['sub/out/x.json', 'sub/out links outside this folder'],
  ['../outside/x.json', '../outside/x.json could not be read'],
  ['real/none.json', 'real/none.json could not be read'],
])('reading the settings file %s', async (relative, expected) => {
  expect(await settings(relative)).toEqual(expected);
});

test('a file that is replaced while it is read gives nothing', async () => {
  const slow = async (absolute: string) => {
    const answer = await read(absolute);
    // Moved rather than deleted: the old file keeps its identity in use, so the new one cannot be
    // given the same.
    renameSync(absolute, at('kept'));
    writeFileSync(absolute, 'another');
    return answer;
  };
  expect(await settings('real/x.json', slow)).toBe('real/x.json changed while it was being read');
  expect(await readInFolder(folder, 'real/x.json', slow)).toBeNull();
});

// `inside/new` does not exist, yet still resolves through its link.
test.each([
  ['sub/../real/x', 'real/x'],
  ['inside/new', 'real/new'],
  ['.', '.'],
  ['sub/out/x', null],
  ['../outside/x', null],
  ['con', null],
])('%s leads to %j in its folder', (relative, expected) => {
  expect(resolvedInFolder(folder, relative)).toBe(expected);
  // The folder's own link is resolved first, so the alias gives the same answers.
  expect(resolvedInFolder(at('alias'), relative)).toBe(expected);
});
