import { mkdirSync, mkdtempSync, realpathSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { Refusal } from './contract/envelope.ts';
import { privateSessionDir } from './private-session-dir.ts';

let folder: string;
beforeAll(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-private-session-')));
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('a conversation gets a folder of its own, or the sentence of whoever asked', () => {
  const own = privateSessionDir(join(folder, 'commands'), 'session', 'Nothing ran.');
  expect(own).toMatch(/\/commands\/[0-9a-f]{64}$/);
  expect(statSync(own).mode & 0o777).toBe(0o700);

  mkdirSync(join(folder, 'elsewhere'));
  symlinkSync('elsewhere', join(folder, 'link'));
  let refusal: unknown;
  try {
    privateSessionDir(join(folder, 'link'), 'session', 'Nothing ran.');
  } catch (error) {
    refusal = error;
  }
  expect(refusal).toBeInstanceOf(Refusal);
  expect(refusal).toMatchObject({
    envelope: { ok: false, error: 'Nothing ran.', code: 'sandbox_unavailable', sandboxed: false },
  });
});
