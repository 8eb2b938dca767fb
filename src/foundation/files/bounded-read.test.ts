/*
 * Checks the bounded readers against real files, links and a named pipe: the cap, the kind of
 * file, malformed text, ranges and prefixes. The fixtures are made once and shared by the tests,
 * which write further files under names of their own. To change a file in the middle of a read,
 * one test replaces a single `open` call and alters the file at a chosen moment.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import * as promises from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import {
  type BoundedTextOptions,
  boundedReadFailure,
  readBoundedFile,
  readRange,
  readTextPrefix,
  readUntrustedFile,
} from './bounded-read.ts';

// Spying keeps the real functions at work, while a test can still override a single call.
vi.mock('node:fs/promises', { spy: true });

let folder: string;
const at = (name: string) => join(folder, name);
const write = (name: string, data: string | Buffer) => {
  writeFileSync(at(name), data);
  return at(name);
};

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'larkpin-bounded-read-'));
  write('ten', '0123456789');
  write('latin', Buffer.from('caf\xe9', 'latin1'));
  write('marked', '\ufefftext');
  symlinkSync('ten', at('link'));
  // Nobody writes to this pipe, so an ordinary blocking open for reading would hang here instead
  // of reaching the check of the file's kind.
  execFileSync('mkfifo', [at('pipe')]);
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

describe('a whole file within its cap', () => {
  // Name, cap, options, and either the text or the failure phrase. The cap is inclusive: ten bytes
  // pass at 10 and fail at 9. The expected 'null' is the null for an absent file put into a
  // string, and a path that runs through a regular file counts as absent too.
  const cases: [string, number, BoundedTextOptions, string][] = [
    ['ten', 10, {}, '0123456789'],
    ['ten', 9, {}, 'is larger than 9 bytes'],
    ['link', 10, {}, '0123456789'],
    ['link', 10, { noFollow: true }, 'is not a file'],
    ['pipe', 10, {}, 'is not a file'],
    ['.', 10, {}, 'is not a file'],
    ['latin', 10, {}, 'caf\ufffd'],
    ['latin', 10, { strictUtf8: true }, 'is not UTF-8 text'],
    ['marked', 10, { strictUtf8: true }, '\ufefftext'],
    ['none', 10, {}, 'null'],
    ['ten/x', 10, {}, 'null'],
  ];
  test.each(cases)('%s, %i bytes, %j: %j', async (name, max, options, expected) => {
    const read = readBoundedFile(at(name), max, options);
    expect(await read.then(({ text }) => text).catch(failure => `${boundedReadFailure(failure, max)}`)).toBe(
      expected,
    );
  });

  test('malformed text still comes with its failure', async () => {
    await expect(readBoundedFile(at('latin'), 10, { strictUtf8: true })).rejects.toMatchObject({
      code: 'EILSEQ',
      text: 'caf\ufffd',
    });
    expect(await readUntrustedFile(at('link'), 10)).toBeNull();
  });

  test('a file that grows while it is read is refused, one that was replaced before it opened too', async () => {
    const { open } = await vi.importActual<typeof promises>('node:fs/promises');
    // With `first` the change falls between the look at the path and the open; without it, between
    // the status and the first read.
    const meanwhile = (change: () => void, first: boolean) =>
      vi.mocked(promises.open).mockImplementationOnce(async (...call) => {
        if (first) change();
        const handle = await open(...call);
        // Kept before the method is replaced on the same handle; otherwise the replacement would
        // call itself.
        const stat = handle.stat.bind(handle);
        const thenChange = async (options?: object) => {
          const status = await stat(options);
          if (!first) change();
          return status;
        };
        return Object.assign(handle, { stat: thenChange });
      });
    const file = write('growing', 'x'.repeat(100));
    // The status still says 100, which is within the cap. The reader asks for 101 bytes, gets them
    // all, and so notices the growth.
    meanwhile(() => appendFileSync(file, 'x'), false);
    await expect(readBoundedFile(file, 100)).rejects.toMatchObject({ code: 'EFBIG' });
    meanwhile(() => {
      // The old file keeps its inode while the link stands.
      execFileSync('ln', [file, at('kept')]);
      // Without the second link, the new file could be given the freed inode number and pass for
      // the old one.
      rmSync(file);
      write('growing', 'other');
    }, true);
    // The cap of 200 rules out size as the cause, and `noFollow` is needed because only then is
    // the path looked at before opening.
    await expect(readBoundedFile(file, 200, { noFollow: true })).rejects.toMatchObject({ code: 'ENOTFILE' });
  });
});

test('a range ends with the file, whatever its status says of its size', async () => {
  const range = async (name: string, offset: number, count: number) =>
    (await readRange(name, offset, count)).data.toString();
  expect(await range(at('ten'), 3, 4)).toBe('3456');
  // The status leaves 10 - 8 = 2 bytes to expect, so the first read takes two; a further read
  // finds nothing and ends the range.
  expect(await range(at('ten'), 8, 100)).toBe('89');
  expect(await range(at('ten'), 99, 5)).toBe('');
  expect(await range(at('ten'), 0, 0)).toBe('');
  // Linux gives this file a size of 0 although it has content, so the range must not be cut to the
  // reported size.
  expect(await range('/proc/self/status', 0, 5)).toBe('Name:');
});

describe('the start of a text', () => {
  test.each([
    ['ab\r\ncd\re\r', 99, 'ab\ncd\ne\n', false],
    ['ab\r\ncd', 3, 'ab\n', true],
    ['ab\r\n', 3, 'ab\n', false],
    ['😀😀é😀', 2, '😀😀', true],
    ['😀😀é😀', 4, '😀😀é😀', false],
    ['x', 0, '', true],
    ['', 0, '', false],
    ['\ufeffa', 9, '\ufeffa', false],
  ])('%j, %i characters', async (content, max, text, truncated) => {
    // Room is counted in code points after line ends are converted: "ab\r\n" fits into 3, and two
    // emoji fit into 2 although they take four UTF-16 units.
    const file = write('prefix', content);
    // Small chunks cut line ends and characters in two.
    for (const chunkBytes of [1, 3, 4, 1_000]) {
      expect(await readTextPrefix(file, max, chunkBytes)).toMatchObject({ text, truncated });
    }
  });

  test('an unfinished character at the end is replaced', async () => {
    // One byte for the letter and two of the emoji's four. Read byte by byte, the fragment stays
    // in the decoder until the final call flushes it as a single replacement character.
    const file = write('cut', Buffer.from('a😀').subarray(0, 3));
    expect((await readTextPrefix(file, 9, 1)).text).toBe('a\ufffd');
  });
});
