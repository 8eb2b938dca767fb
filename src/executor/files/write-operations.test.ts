/*
 * Calls the operations on real folders and checks the answer together with what is on the disk
 * afterwards. `work` is the folder being changed, and `lib` is the place that nothing may reach
 * through a link. Where timing matters, a test replaces one method of `services.folders` with one
 * that changes the disk or the grant at exactly that step; this takes effect because the write
 * code looks the method up when it calls it. No test may end with a hold still open.
 */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  CALL_CANCELLED,
  MANAGED_SETTINGS_CHANGED,
  OUTSIDE,
  WRITE_WHILE_COMMAND,
  WRITE_WHILE_WRITE,
} from '../contract/refusal-texts.ts';
import type { CallArgs, Operation } from '../operation.ts';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices, type TestServices } from '../testing/test-services.ts';
import { createHeldWrite } from './held-write.ts';
import { createReadOperations } from './read-operations.ts';
import { createRemoveOperations } from './remove-operations.ts';
import { createWriteIn } from './write-in.ts';
import { createWriteOperations } from './write-operations.ts';

let services: TestServices;
let ops: Record<string, Operation>;
let root: string;
beforeEach(() => {
  services = createTestServices(['work', 'lib']);
  // All of them share one `services`, so a change that a test makes there reaches each operation.
  ops = {
    ...createWriteOperations(services),
    ...createRemoveOperations(services),
    ...createReadOperations(services),
  };
  root = services.main.shared.get('work')!.root;
});
afterEach(() => {
  // Every hold that was asked for has ended, whatever became of the change.
  expect(services.main.held).toEqual([]);
  services.remove();
});

/**
 * Reads `root` when it is called, so a test can point it to another folder and go on using this
 * helper. Gives back the absolute path.
 */
function put(path: string, content = 'old'): string {
  const file = join(root, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}
/**
 * The area stands first, so `args` can name another one, as the test of the skills does.
 */
const call = (name: string, args: CallArgs, signal?: AbortSignal) =>
  answerOf(ops[name]!, services, { area: 'root', ...args }, signal);
const contentOf = (path: string) => readFileSync(join(root, path), 'utf8');
const digestOf = (content: string) => createHash('sha256').update(content).digest('hex');

test('writes a new file below new folders, and replaces one in place', async () => {
  expect(await call('fs_write', { rel_path: 'a/b/c.txt', content: 'grün 😀' })).toEqual({
    ok: true,
    wrote: 'a/b/c.txt',
  });
  expect(contentOf('a/b/c.txt')).toBe('grün 😀');
  chmodSync(join(root, 'a/b/c.txt'), 0o755);
  await call('fs_write', { rel_path: 'a/b/c.txt', content: '' });
  expect(contentOf('a/b/c.txt')).toBe('');
  // Replacing puts a new file under the old name, so the mode has to be carried over or the script
  // would lose its right to run.
  expect(statSync(join(root, 'a/b/c.txt')).mode & 0o777).toBe(0o755);
  // A temporary file left over from the replacement would show up here.
  expect(readdirSync(join(root, 'a/b'))).toEqual(['c.txt']);
});

test('creates a file once, and keeps the one that is there', async () => {
  const create = (content: string) => call('fs_create', { rel_path: 'new.txt', content });
  expect(await create('first')).toEqual({ ok: true, wrote: 'new.txt', created: true });
  // The one link shows that no temporary name still points to the file. The mode is that of a
  // regular file, 0o100000, with 0o666 less the umask: 0o100644 for a umask of 0o022.
  expect(statSync(join(root, 'new.txt'))).toMatchObject({ nlink: 1, mode: 0o100666 & ~process.umask() });
  // A second name for the file must not turn 'kept' into a refusal.
  linkSync(join(root, 'new.txt'), join(root, 'other-name'));
  expect(await create('second')).toEqual({ ok: true, wrote: 'new.txt', created: false });
  expect(contentOf('new.txt')).toBe('first');
  // This path comes out at the shared folder itself, which cannot be a file.
  expect(await call('fs_create', { rel_path: 'lib2/..', content: '' })).toMatchObject({
    code: 'invalid_path',
  });
});

describe('a change guarded by what was read', () => {
  const guarded = (content: string) =>
    call('fs_write', { rel_path: 'a.txt', content: 'new', expected_sha256: digestOf(content) });

  test('is made over that content only', async () => {
    put('a.txt', 'as read');
    expect(await guarded('as read')).toMatchObject({ ok: true });
    put('a.txt', 'edited meanwhile');
    // The digest is that of 'new', which the first write left there, while the disk now holds the
    // edit.
    expect(await guarded('new')).toMatchObject({ ok: false, code: 'file_changed' });
    expect(contentOf('a.txt')).toBe('edited meanwhile');
  });

  test('is not made where the file is gone', async () => {
    // A missing file has no digest at all, so no expected one can match it.
    expect(await guarded('')).toMatchObject({ code: 'file_changed' });
    expect(readdirSync(root)).toEqual([]);
  });
});

test('a guarded change is not made over what is saved while the old text is read', async () => {
  put('a.txt');
  // Goes past `fs_write` to `writeIn` itself, because only there can a test pass its own
  // `beforeReplace`.
  const writeIn = createWriteIn({ folders: services.folders, held: createHeldWrite(services) });
  const args = { area: 'root', rel_path: 'a.txt', expected_sha256: digestOf('old') };
  // The hook runs just before the digest is compared. Were the order the other way round, what is
  // saved here would be overwritten unnoticed.
  const beforeReplace = async (_: string, file: string) => writeFileSync(file, 'saved meanwhile');
  const written = writeIn(services.call(), 'conversation-1', args, Buffer.from('new'), { beforeReplace });
  await expect(written).rejects.toMatchObject({ envelope: { code: 'file_changed' } });
  expect(contentOf('a.txt')).toBe('saved meanwhile');
});

test('Base64 becomes bytes, or is refused', async () => {
  const write = (b64_content: unknown, more: CallArgs = {}) =>
    call('fs_write_bytes_b64', { rel_path: 'a.bin', b64_content, ...more });
  // Four characters stand for three bytes and the two padding signs take two off, which leaves the
  // one byte 0x41, 'A'.
  expect(await write('QQ==')).toEqual({ ok: true, wrote: 'a.bin', bytes: 1 });
  expect(contentOf('a.bin')).toBe('A');
  expect(await write('')).toMatchObject({ bytes: 0 });
  // 'QQ=' is no multiple of four. 'Q=Q=' and '====' have a padding sign among the digits, as at
  // most two at the end count as padding. 'QQ\n=' and 'Qü==' have the right length but a character
  // that is no digit, and undefined is no text.
  for (const wrong of ['QQ=', 'Q=Q=', '====', 'QQ\n=', 'Qü==', undefined]) {
    expect(await write(wrong)).toMatchObject({ error: 'b64_content is not valid base64' });
  }
  expect(await write('', { exclusive: true })).toMatchObject({
    error: 'only a checkpoint is written exclusively',
  });
});

test('8 MiB is the most, counted in bytes', async () => {
  const most = 8 * 1024 * 1024;
  const write = (content: string) => call('fs_write', { rel_path: 'a.txt', content });
  // Each 'é' takes two bytes, so 4,194,304 of them fill the 8,388,608 bytes exactly. The one 'a'
  // more in the next call is refused, although the text has only about half that many characters.
  expect(await write('é'.repeat(most / 2))).toMatchObject({ ok: true });
  expect(await write(`${'é'.repeat(most / 2)}a`)).toMatchObject({
    error: expect.stringContaining(`that write is ${most + 1} bytes`),
  });
  // This text has 11,184,812 characters and is still accepted, since the limit is for the decoded
  // bytes.
  const b64_content = Buffer.alloc(most).toString('base64');
  expect(await call('fs_write_bytes_b64', { rel_path: 'a.bin', b64_content })).toMatchObject({ bytes: most });
});

describe('nothing is changed', () => {
  // Some of these name the file that exists and some a path that does not, so a refusal must
  // neither alter the one nor make the other.
  const changes: [string, CallArgs][] = [
    ['fs_write', { rel_path: 'a.txt', content: 'new' }],
    ['fs_create', { rel_path: 'b.txt', content: 'new' }],
    ['fs_write_bytes_b64', { rel_path: 'a.txt', b64_content: 'QQ==' }],
    ['fs_ensure_dir', { rel_path: 'folder' }],
    ['fs_delete', { rel_path: 'a.txt' }],
  ];
  const allRefused = async (answer: object, signal?: AbortSignal) => {
    put('a.txt');
    for (const [name, args] of changes) {
      expect(await call(name, args, signal)).toMatchObject({ ok: false, ...answer });
    }
    expect(readdirSync(root)).toEqual(['a.txt']);
    expect(contentOf('a.txt')).toBe('old');
  };

  test('while a command runs in the folder', async () => {
    // The command works in a subfolder and the writes go beside it, yet they are refused: a claim
    // on a part blocks the folder around it.
    const release = services.turns.claimFolder(join(root, 'sub'), 'command')!;
    await allRefused({ error: WRITE_WHILE_COMMAND, code: 'folder_busy', retryable: true });
    release();
    expect(await call(...changes[0]!)).toMatchObject({ ok: true });
  });

  test('while anybody else changes or uses the folder', async () => {
    // From here on a request for a hold is turned down, as if others were using the folder.
    services.main.holdsGiven = false;
    await allRefused({ error: WRITE_WHILE_WRITE, code: 'folder_busy', retryable: true });
  });

  test('for a call that was cancelled', () =>
    allRefused({ error: CALL_CANCELLED, cancelled: true }, AbortSignal.abort()));

  test('under managed settings that the turn did not know', async () => {
    services.turns.staleReport = () => true;
    await allRefused({ error: MANAGED_SETTINGS_CHANGED, code: 'managed_settings_changed' });
  });

  test('once the folder is not shared any more, up to the last moment', async () => {
    const { stillGranted } = services.folders;
    let asked = 0;
    services.folders.stillGranted = async (...call) => {
      // Withdraws the folder right before the last look at the grant, when the new content is
      // ready but has not taken the file's name.
      if (++asked === 1) services.main.shared.delete('work');
      return stillGranted(...call);
    };
    put('a.txt');
    expect(await call(...changes[0]!)).toMatchObject({ ok: false, code: expect.stringMatching(/^no_/) });
    // One question was enough: the refusal came from this look and not from a later one.
    expect(asked).toBe(1);
    expect(contentOf('a.txt')).toBe('old');
    expect(readdirSync(root)).toEqual(['a.txt']);
  });
});

// A link as the last part of the path is an invalid path, while a path that goes on through a link
// to another folder is outside the grant.
test.each([
  ['fs_write', { rel_path: 'link.txt', content: '' }, 'invalid_path'],
  ['fs_write', { rel_path: 'out/a.txt', content: '' }, 'outside_grant'],
  ['fs_ensure_dir', { rel_path: 'out/folder' }, 'outside_grant'],
  ['fs_ensure_dir', { rel_path: 'a.txt' }, 'invalid_path'],
  ['fs_delete', { rel_path: 'link.txt' }, 'invalid_path'],
  ['fs_delete', { rel_path: 'folder' }, 'invalid_path'],
  ['fs_write', { rel_path: '.git/config', content: '' }, 'secret_path'],
  ['fs_write', { rel_path: 'lib/a.txt', content: '' }, 'no_folder'],
])('%s of %o is refused', async (name, args, code) => {
  put('folder/b.txt');
  symlinkSync(put('a.txt'), join(root, 'link.txt'));
  symlinkSync(services.main.shared.get('lib')!.root, join(root, 'out'));
  expect(await call(name, args)).toMatchObject({ ok: false, code });
  // The links and the folder are still there, and nothing was added beside them.
  expect(readdirSync(root).sort()).toEqual(['a.txt', 'folder', 'link.txt', 'out']);
  expect(readdirSync(services.main.shared.get('lib')!.root)).toEqual([]);
});

test('makes folders, and nothing for the folder itself', async () => {
  expect(await call('fs_ensure_dir', { rel_path: 'a/b/c' })).toEqual({ ok: true, path: 'a/b/c' });
  expect(statSync(join(root, 'a/b/c')).isDirectory()).toBe(true);
  // Without holds a change would be refused. That these calls succeed shows that a path for the
  // folder itself asks for none.
  services.main.holdsGiven = false;
  for (const path of ['.', '', 'a/..']) {
    expect(await call('fs_ensure_dir', { rel_path: path })).toEqual({ ok: true, path });
  }
});

test('removes a file, and says when there was none', async () => {
  put('a.txt');
  const remove = () => call('fs_delete', { rel_path: 'a.txt' });
  expect(await remove()).toEqual({ ok: true, path: 'a.txt', deleted: true });
  // Removing what is not there is a success, so a call can be repeated.
  expect(await remove()).toEqual({ ok: true, path: 'a.txt', deleted: false });
});

test('keeps a file that changes while it is being removed', async () => {
  put('a.txt');
  const { stillGranted, stillCurrent } = services.folders;
  // Saves other content at the moment when the removal checks that it may go on, then puts the
  // real method back so that this happens once.
  services.folders.stillCurrent = async (...call) => {
    put('a.txt', 'saved by the person just now');
    services.folders.stillCurrent = stillCurrent;
    await stillGranted(call[0], call[1]);
  };
  expect(await call('fs_delete', { rel_path: 'a.txt' })).toMatchObject({ ok: false, retryable: true });
  expect(existsSync(join(root, 'a.txt'))).toBe(true);
});

test('removes compiled Python from the skills, but follows no link', async () => {
  const { path: skills } = await call('resolve_workspace_dir', { area: 'skills' });
  // Made while `root` is still the shared folder, so the link below leads out of the skills.
  const kept = dirname(put('elsewhere/c.pyc'));
  // Lets `put` write into the skills; `beforeEach` sets the variable back for the next test.
  root = String(skills);
  for (const path of ['a/__pycache__/x.pyc', 'a/deep/b.pyc', 'a/b.py']) put(path);
  symlinkSync(kept, join(root, 'a/link'));
  expect(await call('prune_bytecode_caches', { area: 'skills' })).toEqual({ ok: true, removed: 2 });
  // `__pycache__` is gone as a whole, while `deep` stays although its only file was removed.
  expect(readdirSync(join(root, 'a')).sort()).toEqual(['b.py', 'deep', 'link']);
  expect(readdirSync(kept)).toEqual(['c.pyc']);
  expect(await call('prune_bytecode_caches', {})).toMatchObject({ error: 'unknown area: root' });
});

test('a folder replaced by a link once the write was admitted takes nothing elsewhere', async () => {
  const elsewhere = services.main.shared.get('lib')!.root;
  put('sub/a.txt');
  const { mkdirChecked } = services.folders;
  // Swaps the folder for a link after it was checked and made, and before the file is written into
  // it.
  services.folders.mkdirChecked = async (...call) => {
    await mkdirChecked(...call);
    renameSync(join(root, 'sub'), join(root, 'moved'));
    symlinkSync(elsewhere, join(root, 'sub'));
  };
  // In the second round `sub` is a link from the start, so `fs_create` meets the finished swap and
  // not the swap in progress.
  for (const name of ['fs_write', 'fs_create']) {
    expect(await call(name, { rel_path: 'sub/new.txt', content: 'x' })).toMatchObject({ error: OUTSIDE });
  }
  expect(readdirSync(elsewhere)).toEqual([]);
  // The folder that was moved away has received nothing either.
  expect(readdirSync(join(root, 'moved'))).toEqual(['a.txt']);
});
