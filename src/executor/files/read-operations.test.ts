import { appendFileSync, mkdirSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { statIdentified } from '../../policy/path-verdict.ts';
import { OUTSIDE, PERSON_AREA_REFUSAL } from '../contract/refusal-texts.ts';
import type { CallArgs, Operation } from '../operation.ts';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices, type TestServices } from '../testing/test-services.ts';
import { createFingerprintOperation, hashUnchanged } from './fingerprint.ts';
import { createListOperation } from './list-operation.ts';
import { unchanged } from './named-path.ts';
import { createReadOperations } from './read-operations.ts';

let services: TestServices;
let ops: Record<string, Operation>;
beforeEach(() => {
  services = createTestServices(['work', 'Docs', 'lib']);
  ops = {
    ...createReadOperations(services),
    ...createListOperation(services),
    ...createFingerprintOperation(services),
  };
});
afterEach(() => services.remove());

const rootOf = (name = 'work') => services.main.shared.get(name)!.root;
function put(path: string, content: string | Buffer = 'x', folder = 'work'): string {
  const file = join(rootOf(folder), path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}
const call = (name: string, args: CallArgs) => answerOf(ops[name]!, services, { area: 'root', ...args });

describe('a text', () => {
  test.each([
    ['whole, with plain line ends', 'a\r\nb\rc\n', 100, 'a\nb\nc\n', false],
    ['cut between characters, not inside one', 'a😀b', 2, 'a😀\n...<truncated>...', true],
    ['nothing of a file that holds something', 'a', 0, '\n...<truncated>...', true],
    ['nothing of an empty file', '', 0, '', false],
  ])('%s', async (_case, content, max_chars, text, truncated) => {
    put('a.txt', content);
    expect(await call('fs_read_text', { rel_path: './a.txt', max_chars })).toEqual({
      ok: true,
      path: './a.txt',
      resolved_path: 'a.txt',
      text,
      truncated,
    });
  });

  test.each([
    [{ rel_path: 'missing', max_chars: 1 }, 'file not found: missing'],
    [{ rel_path: 'folder', max_chars: 1 }, 'file not found: folder'],
    [{ rel_path: 7, max_chars: 1 }, 'path must be a string'],
    [{ rel_path: 'a.txt' }, 'max_chars must be a non-negative integer'],
    [
      { rel_path: 'a.txt', max_chars: 16_000_001 },
      'max_chars is larger than one read allows (at most 16000000)',
    ],
  ])('is refused for %o', async (args, error) => {
    put('folder/a.txt');
    expect(await call('fs_read_text', args)).toEqual({ ok: false, retryable: false, error });
  });

  test('is not read through a link out of the folder, and not sent once another file has its name', async () => {
    symlinkSync(put('secret', 'hidden', 'lib'), join(rootOf(), 'way-out'));
    const outside = { ok: false, error: OUTSIDE, code: 'outside_grant' };
    expect(await call('fs_read_text', { rel_path: 'way-out', max_chars: 9 })).toMatchObject(outside);

    const [absolute, other] = [put('a.txt', 'old'), put('b.txt', 'new')];
    const opened = await statIdentified(absolute);
    const read = { root: rootOf(), inside: 'a.txt', absolute };
    await unchanged(read, opened);
    renameSync(other, absolute);
    await expect(unchanged(read, opened)).rejects.toThrow(OUTSIDE);
  });
});

test.each([
  [{ offset: 0, max_bytes: 2 }, 'ab', true],
  [{ offset: 1, max_bytes: 2 }, 'bc', false],
  [{ offset: 9, max_bytes: 2 }, '', false],
  [{ offset: 2, max_bytes: 0 }, '', true],
])('a range of bytes %o', async (range, bytes, truncated) => {
  put('a.json', 'abc');
  expect(await call('fs_read_bytes_b64_range', { rel_path: 'a.json', ...range })).toEqual({
    ok: true,
    path: 'a.json',
    resolved_path: 'a.json',
    mime: 'application/json',
    b64: Buffer.from(bytes).toString('base64'),
    truncated,
    bytes_returned: bytes.length,
  });
});

test('where a path leads, and whether something is there', async () => {
  put('sub/a.txt');
  symlinkSync(rootOf('lib'), join(rootOf(), 'out'));
  symlinkSync('sub', join(rootOf(), 'in'));
  const leads = async (rel_path: string) => (await call('resolve_path', { rel_path })).resolved_path;
  expect(await Promise.all(['in/a.txt', 'none/../b', '.', 'out/x', '../x'].map(leads))).toEqual([
    'sub/a.txt',
    'b',
    '.',
    null,
    null,
  ]);
  expect(await call('verify_file_exists', { path: 'in' })).toEqual({
    ok: true,
    retryable: false,
    path: 'in',
  });
  expect(await call('verify_file_exists', { path: 'no' })).toEqual({
    ok: false,
    retryable: false,
    path: 'no',
  });
  expect(await call('resolve_workspace_dir', { area: 'skills' })).toMatchObject({
    ok: true,
    path: expect.stringContaining(services.sessionsDir),
  });
});

describe('a listing', () => {
  const list = async (args: CallArgs) => {
    const answer = await call('fs_list_dir', args);
    const items = Array.isArray(answer.items) ? answer.items : [];
    return {
      ...answer,
      items,
      names: items.map(({ name }) => name),
      paths: items.map(({ rel_path }) => rel_path),
    };
  };

  test('is in Python’s order, with links as links', async () => {
    for (const name of ['b.txt', 'A.txt', 'folder.json/x', '\u{1f600}', '\uffff']) put(`sub/${name}`);
    symlinkSync('folder.json', join(rootOf(), 'sub/way'));
    const { names, items, ...answer } = await list({ rel_dir: './sub/' });
    expect(names).toEqual(['A.txt', 'b.txt', 'folder.json', 'way', '\uffff', '\u{1f600}']);
    expect(answer).toMatchObject({ dir: './sub/', resolved_path: 'sub' });
    expect(answer).not.toHaveProperty('first_folder');
    expect(items).toContainEqual({
      name: 'way',
      rel_path: 'sub/way',
      is_dir: false,
      is_symlink: true,
      bytes: 'folder.json'.length,
      mime: 'application/octet-stream',
    });
    expect(items).toContainEqual(expect.objectContaining({ name: 'folder.json', mime: 'application/json' }));
  });

  test('of the first folder ends in the added ones, which take the place of entries of their name', async () => {
    for (const name of ['a.txt', '@docs', '@other']) put(name);
    const plain = await list({ rel_dir: '.' });
    expect(plain.names).toEqual(['@other', 'a.txt', '@Docs', '@lib']);
    expect(plain).toMatchObject({ first_folder: 'work' });

    const primary = await list({ rel_dir: '', primary_paths: true });
    expect(primary.paths).toEqual(['@./@docs', '@./@other', 'a.txt', '@Docs', '@lib']);
    expect(primary).toMatchObject({ dir: '.', primary_paths: true });

    expect((await list({ rel_dir: '.', folder: 'lib' })).names).toEqual([]);
    put('@a\\b');
    expect(await list({ rel_dir: '.', primary_paths: true })).toMatchObject({ code: 'INVALID_ARGUMENTS' });
  });

  test('of what is no folder is refused', async () => {
    put('a.txt');
    expect(await list({ rel_dir: 'no' })).toMatchObject({ error: 'dir not found: no' });
    expect(await list({ rel_dir: 'a.txt' })).toMatchObject({ error: 'not a directory: a.txt' });
  });
});

describe('fingerprints', () => {
  const fingerprint = (paths: unknown, args: CallArgs = {}) => call('fingerprint_files', { paths, ...args });
  const inRoot = (...paths: string[]) => paths.map(path => ({ path, area: 'root' }));

  test('tell content, identity and absence', async () => {
    put('a.txt', 'abc');
    symlinkSync('a.txt', join(rootOf(), 'same'));
    put('sub/b');
    const abc = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
    const answer = await fingerprint(inRoot('a.txt', 'same', 'sub', 'No'));
    const file = expect.stringMatching(/^file::[0-9a-f]+:[0-9a-f]+:[0-9a-f]+:[0-9a-f]+$/);
    expect(answer).toMatchObject({
      fingerprints: { 'a.txt': abc, same: abc, sub: null, No: null },
      identities: { 'a.txt': file, same: file, sub: 'sub', No: 'No' },
      exists: { 'a.txt': true, same: true, sub: true, No: false },
      write_stamps: { 'a.txt': expect.stringMatching(/^[0-9a-f]+:[0-9a-f]+$/) },
    });
    const { 'a.txt': first, same } = answer.identities as Record<string, string>;
    expect(same).toBe(first);

    const unread = await fingerprint(inRoot('a.txt'), { identities_only: true });
    expect(unread).toMatchObject({ fingerprints: { 'a.txt': null }, identities: { 'a.txt': first } });
    expect(unread).not.toHaveProperty('write_stamps');
  });

  test('are refused whole, before anything large is read', async () => {
    for (const name of ['a', 'b', 'c']) truncateSync(put(name), 100 * 1024 * 1024);
    truncateSync(put('d'), 100 * 1024 * 1024 + 1);
    const cases: [unknown, string][] = [
      ['a', 'paths must be a list'],
      [[{ area: 'root' }], 'each path must be a string'],
      [
        [...inRoot('a'), { path: 'x', area: 'root', folder: 'lib' }],
        'one device call cannot reach two folders',
      ],
      [inRoot('d'), "output 'd' exceeds the fingerprint size limit"],
      [inRoot('a', 'b', 'c'), "output 'c' exceeds the fingerprint size limit"],
      [[{ path: 'skills/x', area: 'person_agents' }], PERSON_AREA_REFUSAL],
    ];
    for (const [paths, error] of cases) expect(await fingerprint(paths)).toMatchObject({ ok: false, error });
  });

  test('a file written to while it is hashed has none', async () => {
    const file = put('log', Buffer.alloc(30 * 1024 * 1024));
    const hashed = hashUnchanged('log', file, { left: 1e9 });
    const writing = setInterval(() => appendFileSync(file, 'x'), 1);
    await expect(hashed.finally(() => clearInterval(writing))).rejects.toThrow(
      "output 'log' changed while fingerprinting",
    );
  });
});
