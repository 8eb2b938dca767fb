/*
 * Runs the opener code against a shell script called `xdg-open`, in a temporary folder that comes
 * first in PATH. The script records its arguments in the file `got` and then ends or runs on as
 * the test asks.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createOpenOutside } from './open-outside.ts';

const folder = mkdtempSync(join(tmpdir(), 'larkpin-open-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** `xdg-open` as the desktop has it, recorded. */
function openWith(script: string, settledMs?: number) {
  // `printf` repeats its format for each argument, so `a b` passed whole gives `a b|`, while two
  // arguments would give `a|b|`.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s|' "$@" > ${folder}/got\n${script}\n`);
  chmodSync(join(folder, 'xdg-open'), 0o755);
  const env = { PATH: `${folder}:/usr/bin:/bin` };
  return createOpenOutside({ platform: 'linux', env, ...(settledMs && { settledMs }) });
}
const got = () => readFileSync(join(folder, 'got'), 'utf8');

test('URLs and paths reach the system’s opener as one argument, and its refusal is told', async () => {
  const taken = openWith('exit 0');
  await taken.openExternal('https://a.example/?a=1&b=$(id)');
  expect(got()).toBe('https://a.example/?a=1&b=$(id)|');
  expect(await taken.openPath('/tmp/a b;`id`.txt')).toBe('');
  expect(got()).toBe('/tmp/a b;`id`.txt|');

  // Replaces the script on disk, so `taken` would be refused from here on too.
  const refused = openWith('exit 3');
  await expect(refused.openExternal('mailto:a@b.example')).rejects.toThrow('no program for it');
  expect(await refused.openPath('/tmp/a')).toBe('This computer has no program for it.');
});

test('nothing that the opener could read as an option reaches it', async () => {
  const { openExternal, openPath } = openWith('exit 0');
  // Clears the earlier recording, so that a missing file at the end proves the script never ran.
  rmSync(join(folder, 'got'), { force: true });
  await expect(openExternal('--version')).rejects.toThrow();
  expect(await openPath('--version')).not.toBe('');
  expect(got).toThrow();
});

test('an opener that runs on as the browser itself counts, a missing one does not', async () => {
  // The script outlives the 200 ms limit, so the timer and not an exit code settles the call.
  await openWith('exec sleep 2', 200).openExternal('https://a.example/');
  const none = createOpenOutside({ platform: 'linux', env: { PATH: '/nowhere' } });
  await expect(none.openExternal('https://a.example/')).rejects.toThrow('no program');
});
