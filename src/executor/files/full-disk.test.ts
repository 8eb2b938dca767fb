/*
 * Checks that three write operations leave the folder as it was when the disk refuses part of a
 * write. The test lowers the file size limit of its own process, expects each write to fail with
 * EFBIG and then looks for leftovers.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { answerOf } from '../testing/answer-of.ts';
import { createTestServices } from '../testing/test-services.ts';
import { createWriteOperations } from './write-operations.ts';

const ROOM_BYTES = 64 * 1024;
/** Lets this process write no file beyond the size: the disk then refuses the rest of a write, as a full one does. */
function limitFiles(bytes: number | 'unlimited'): void {
  // The trailing colon sets the soft limit only. The hard limit stays, so the process can raise
  // its own limit again afterwards.
  execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`]);
}

test.runIf(process.platform === 'linux')(
  'a write that the disk cannot hold leaves everything as it was',
  async () => {
    const services = createTestServices();
    const { fs_write, fs_create, fs_write_bytes_b64 } = createWriteOperations(services);
    const root = services.main.shared.get('work')!.root;
    const args = { area: 'root', rel_path: 'a.txt' };
    // 196,608 characters. Read as base64 they still give 147,456 bytes, more than the 65,536
    // allowed.
    const tooMuch = 'x'.repeat(3 * ROOM_BYTES);
    try {
      expect(await answerOf(fs_write, services, { ...args, content: 'old' })).toMatchObject({ ok: true });
      limitFiles(ROOM_BYTES);
      const answers = [
        await answerOf(fs_write, services, { ...args, content: tooMuch }),
        await answerOf(fs_create, services, { ...args, rel_path: 'b.txt', content: tooMuch }),
        await answerOf(fs_write_bytes_b64, services, { ...args, b64_content: tooMuch }),
      ];
      expect(answers.map(({ error }) => error)).toEqual([
        'fs_write failed (EFBIG)',
        'fs_create failed (EFBIG)',
        'fs_write_bytes_b64 failed (EFBIG)',
      ]);
      // Neither `b.txt` nor a temporary file may remain.
      expect(readdirSync(root)).toEqual(['a.txt']);
      expect(readFileSync(join(root, 'a.txt'), 'utf8')).toBe('old');
    } finally {
      // The limit covers the whole process, so it is lifted even after a failed expectation.
      limitFiles('unlimited');
      services.remove();
    }
  },
);
