/*
 * Runs the atomic writers, in both their waiting and blocking forms, and the JSON store against
 * real files in a temporary folder made afresh for each test. Failures are brought about through a
 * commit check that throws, a substituted rename, or targets that cannot be replaced or read. Many
 * tests end by listing the whole folder, so a forgotten temporary file fails them just as wrong
 * content does.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createAtomically, createExclusively, replaceAtomically } from './atomic-write.ts';
import { createFileAtomicallySync, writeFileAtomicallySync } from './atomic-write-sync.ts';
import { createJsonFileStore } from './json-file-store.ts';

let folder: string;
let target: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'larkpin-atomic-write-'));
  target = join(folder, 'target');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The mask drops the file type bits. Status follows links, so a link that was still standing would
 * show the mode of its target.
 */
const modeOf = (file: string) => statSync(file).mode & 0o777;
const refused = Object.assign(new Error('held open'), { code: 'EBUSY' });
/**
 * The code is the one that the creating functions turn into `false` when it comes from their own
 * open or link. A commit check that fails with it must still reject.
 */
const stop = () => {
  throw Object.assign(new Error('the folder moved'), { code: 'EEXIST' });
};

describe('replacing', () => {
  test('keeps the permission bits of the old file, and replaces a link instead of following it', async () => {
    writeFileSync(target, 'old');
    // The execute bits matter here: the temporary file is opened with 0o751 & 0o666 = 0o640 at
    // most, so the expected 0o751 can only come from the later chmod.
    chmodSync(target, 0o751);
    symlinkSync('target', join(folder, 'link'));
    await replaceAtomically(join(folder, 'link'), 'new');
    expect(readFileSync(target, 'utf8')).toBe('old');
    expect(modeOf(join(folder, 'link'))).toBe(0o751);
    await replaceAtomically(join(folder, 'fresh'), 'new');
    // Without an old file the process's mask applies: 0o022, for example, gives 0o644. The
    // blocking form below sets its mode explicitly, so neither the mask nor the old 0o751 shows in
    // the result.
    expect(modeOf(join(folder, 'fresh'))).toBe(0o666 & ~process.umask());
    writeFileAtomicallySync(target, 'new', 0o666);
    expect(modeOf(target)).toBe(0o666);
    expect(readdirSync(folder).sort()).toEqual(['fresh', 'link', 'target']);
  });

  test('a failure leaves the old file and no temporary one', async () => {
    writeFileSync(target, 'old');
    // The check runs after the temporary file is complete but before the rename, so there is
    // something to clean up.
    await expect(replaceAtomically(target, 'new', stop)).rejects.toThrow('the folder moved');
    mkdirSync(join(folder, 'folder'));
    await expect(replaceAtomically(join(folder, 'folder'), 'new')).rejects.toThrow('EISDIR');
    expect(() => writeFileAtomicallySync(join(folder, 'folder'), 'new', 0o600)).toThrow('EISDIR');
    expect(readFileSync(target, 'utf8')).toBe('old');
    expect(readdirSync(folder).sort()).toEqual(['folder', 'target']);
  });

  test('waits on Windows for a file held open, and asks before each try whether to go on', async () => {
    const commit = vi.fn();
    // Two refusals, then the real rename goes through: three tries, hence three calls of the
    // commit check.
    const held = vi.fn(rename).mockRejectedValueOnce(refused).mockRejectedValueOnce(refused);
    await replaceAtomically(target, 'new', commit, { platform: 'win32', rename: held });
    expect(readFileSync(target, 'utf8')).toBe('new');
    expect(commit).toHaveBeenCalledTimes(3);

    let tries = 0;
    const renameSync = () => {
      tries++;
      throw refused;
    };
    expect(() =>
      writeFileAtomicallySync(target, 'x', 0o600, { platform: 'linux', rename: renameSync }),
    ).toThrow();
    expect(tries).toBe(1);
    // The refusal alone would allow another try on this platform, but the target is a folder,
    // which waiting cannot turn into a replaceable file. The count therefore rises by just one,
    // from 1 to 2.
    const asFolder = { platform: 'win32', rename: renameSync } as const;
    expect(() => writeFileAtomicallySync(folder, 'x', 0o600, asFolder)).toThrow();
    expect(tries).toBe(2);
  });
});

describe('creating', () => {
  // The keys become the test names. The blocking form is wrapped so that all the forms share one
  // signature and can be awaited alike.
  const forms = {
    createExclusively,
    createAtomically,
    createFileAtomicallySync: async (file: string, data: string) =>
      createFileAtomicallySync(file, data, 0o600),
  };

  test.each(Object.entries(forms))('%s leaves what is there', async (_, create) => {
    expect(await create(target, 'first')).toBe(true);
    expect(await create(target, 'second')).toBe(false);
    expect(readFileSync(target, 'utf8')).toBe('first');
    expect(readdirSync(folder)).toEqual(['target']);
  });

  test.each([createExclusively, createAtomically])(
    '%o passes on the error of its commit check',
    async create => {
      // One form calls the check before it opens the target, the other after its temporary file is
      // written; the folder must end up empty either way.
      await expect(create(target, 'new', stop)).rejects.toThrow('the folder moved');
      expect(readdirSync(folder)).toEqual([]);
    },
  );

  test('a write that fails half way removes the file it made', async () => {
    // Neither text nor bytes, so the write rejects once the target has been opened and its
    // identity noted. That identity is what lets the clean-up remove the file.
    const endless = { length: 1 } as unknown as Uint8Array;
    await expect(createExclusively(target, endless)).rejects.toThrow();
    expect(readdirSync(folder)).toEqual([]);
  });
});

describe('a JSON store', () => {
  const log = vi.fn();
  // The default path is worked out at each call, when `folder` is already set. Each call also
  // builds a new store, so what one saves reaches the next through the disk.
  const store = (file = join(folder, 'new', 'store.json')) =>
    createJsonFileStore({ file, label: 'device settings', log });
  const add = (current: object) => ({ ...current, added: true });

  test('makes its folder and a private file', () => {
    expect(store().readOrThrow()).toEqual({});
    expect(store().update(() => ({}))).toBe(true);
    expect(readFileSync(join(folder, 'new', 'store.json'), 'utf8')).toBe('{}\n');
    expect(modeOf(join(folder, 'new', 'store.json'))).toBe(0o600);
    expect(store().update(add)).toBe(true);
    expect(store().read()).toEqual({ added: true });
  });

  // The first two are valid JSON but not objects, the third breaks off. Such content was read in
  // full and found useless, so an update may replace it, unlike a file that could not be read at
  // all.
  test.each(['null', '42', '{"half":'])('replaces the damaged text %j', damaged => {
    writeFileSync(target, damaged);
    expect(() => store(target).readOrThrow()).toThrow();
    expect(store(target).read()).toEqual({});
    expect(store(target).update(add)).toBe(true);
    expect(store(target).read()).toEqual({ added: true });
  });

  test('never writes over what it could not read, and says why nothing was saved', () => {
    // A link to itself, so opening it fails with ELOOP.
    symlinkSync('target', target);
    expect(store(target).update(add)).toBe(false);
    expect(log).toHaveBeenLastCalledWith('device settings were not saved: ELOOP');
    expect(store(folder).update(add)).toBe(false);
    expect(log).toHaveBeenLastCalledWith('device settings were not saved: EISDIR');
    // An error without a code is reported by its name; its message stays out of the log.
    const failing = () => {
      throw new TypeError('x');
    };
    expect(store().update(failing)).toBe(false);
    expect(log).toHaveBeenLastCalledWith('device settings were not saved: TypeError');
  });
});
