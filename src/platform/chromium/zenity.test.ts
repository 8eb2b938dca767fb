/*
 * Runs chooseWithZenity against small shell scripts that are put under the program's name into a
 * temporary folder, the only one on the PATH. A choice or a cancel gives a list, a program that
 * fails to do its work gives null.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { chooseWithZenity } from './zenity.ts';

const folder = mkdtempSync(join(tmpdir(), 'larkpin-zenity-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

// In the first script, octal 037 is the separator between two paths, so the space in a name does
// not split it.
test.each([
  [
    'gives the files that were chosen',
    `printf '/home/ada/a b\\037/home/ada/c\\n'`,
    ['/home/ada/a b', '/home/ada/c'],
  ],
  ['gives nothing when the person cancels', 'exit 1', []],
  ['leaves it to the app when it breaks', 'kill -SEGV $$', null],
  ['leaves it to the app when it may not run', '', null],
  ['leaves it to the app when it is missing', null, null],
])('the desktop’s own dialog %s', async (_what, script, chosen) => {
  const program = join(folder, 'zenity');
  // Removed first, because the mode counts only when writing creates the file. An empty script
  // gets no right to run, and null leaves no file.
  rmSync(program, { force: true });
  if (script !== null) writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: script ? 0o755 : 0o644 });
  const options = { title: 'Share', kind: 'file', folder, name: '', button: 'Open', many: true } as const;
  expect(await chooseWithZenity(options, {}, { PATH: folder })).toEqual(chosen);
});
