/*
 * Prunes a real temporary directory and checks that just the live conversation stays and that
 * files behind links survive.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { pruneSessionDirs } from './prune-session-dirs.ts';

test('only live conversations keep their folders, and nothing is removed through a link', async () => {
  const top = mkdtempSync(join(tmpdir(), 'larkpin-prune-'));
  const at = (...names: string[]) => join(top, ...names);
  // Named like an entry that an earlier prune set aside but did not get to remove; it has to go
  // too.
  const leftByACrash = `.pruning-${'0'.repeat(16)}`;
  for (const name of ['live', 'ended', leftByACrash])
    mkdirSync(at('sessions', name, 'skills'), { recursive: true });
  mkdirSync(at('work'));
  writeFileSync(at('work', 'notes.md'), '');
  symlinkSync(at('work'), at('linked'));
  symlinkSync(at('work'), at('sessions', 'link'));

  // A linked directory and one that does not exist are passed over without an error.
  await pruneSessionDirs([at('sessions'), at('linked'), at('new')], new Set(['live']));
  expect(readdirSync(at('sessions'))).toEqual(['live']);
  expect(existsSync(at('work', 'notes.md'))).toBe(true);
  rmSync(top, { recursive: true });
});
