/*
 * Runs real bash shells against a profile written into a temporary home, to check which PATH is
 * found and what becomes of a read that hangs or is stopped by a quit. A read is started first and
 * its answer awaited through current(). Separate tests cover the choice of shell, Windows, and the
 * cutting of the answer out of the output.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { processAlive } from '../../foundation/processes/process-state.ts';
import { personShell } from '../terminal/person-shell.ts';
import { createLoginShellPath, pathBetween } from './login-shell-path.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(path.join(tmpdir(), 'larkpin-login-shell-'));
});
afterEach(() => rmSync(home, { recursive: true }));

describe.skipIf(process.platform === 'win32')("the login shell's PATH", () => {
  /** A real shell with the person's profile. */
  function withProfile(profile: string, timeoutMs = 10_000) {
    // Bash reads .bash_profile because the read starts it as a login shell with HOME set to this
    // folder.
    writeFileSync(path.join(home, '.bash_profile'), profile);
    const env = { HOME: home, PATH: '/usr/bin:/bin', SHELL: '/bin/bash' };
    return createLoginShellPath({ env, timeoutMs });
  }

  // Null comes from two routes: an empty PATH leaves nothing between the marks, and 'exit 3' ends
  // the shell before the first mark is printed. The false printenv loses because the script calls
  // the program by its full path.
  test.each([
    ['greetings around it', 'echo hello; trap "echo bye" EXIT; PATH=/opt/own', '/opt/own'],
    ['a line break of its own', "PATH=$'/opt/a\\nb'", '/opt/a\nb'],
    ['an alias in the way', 'printenv() { echo /wrong; }; PATH=/usr/bin', '/usr/bin'],
    ['an empty one', 'PATH=', null],
    ['a profile that ends the shell', 'exit 3', null],
  ])('%s', async (_, profile, found) => {
    const login = withProfile(profile);
    login.read();
    expect(await login.current()).toBe(found);
  });

  test('is null when the profile hangs, and kept when only the end hangs', async () => {
    // The profile sleeps before the script runs, so no mark is printed by the time the 300 ms are
    // over.
    const hanging = withProfile('sleep 60', 300);
    hanging.read();
    expect(await hanging.current()).toBeNull();
    // Here the EXIT trap sleeps after both marks were printed, so the output gathered until the
    // timeout already holds the answer.
    const endless = withProfile('trap "sleep 60" EXIT; PATH=/opt/own', 1000);
    endless.read();
    expect(await endless.current()).toBe('/opt/own');
  });

  test('a quit stops the shell with what it started; a cancelled one reads again', async () => {
    const pidFile = path.join(home, 'pid');
    // The first shell finds no pid file, starts a sleeper and waits for it. The second finds the
    // file, skips all that and sets PATH at once, which is why the later read succeeds.
    const login = withProfile(
      `[ -e ${pidFile} ] || { sleep 60 & echo $! > ${pidFile}; wait; }; PATH=/opt/own`,
    );
    login.read();
    // Reading throws until the file exists, and an empty file gives 0; waitFor tries again in both
    // cases.
    const sleeper = await vi.waitFor(() => {
      const pid = Number(readFileSync(pidFile, 'utf8'));
      expect(pid).toBeGreaterThan(0);
      return pid;
    });
    // Asked before the stop, and awaited before the resume. Were a new read started first,
    // current() would go on to that one's answer instead of null.
    const asked = login.current();
    await login.stopForQuit();
    await vi.waitFor(() => expect(processAlive(sleeper)).toBe(false));
    expect(await asked).toBeNull();
    login.resumeAfterQuit();
    expect(await login.current()).toBe('/opt/own');

    // An answer that is there outlives a quit, and is not asked for again.
    await login.stopForQuit();
    // Without the profile a fresh read could not find /opt/own, so the same answer proves that the
    // kept one was used.
    rmSync(path.join(home, '.bash_profile'));
    login.resumeAfterQuit();
    expect(await login.current()).toBe('/opt/own');
  });

  test("the person's shell is the first that is there", () => {
    const own = path.join(home, 'own-shell');
    writeFileSync(own, '');
    chmodSync(own, 0o755);
    // Returns only the chosen file. The order expected is SHELL, then the account's shell, then a
    // default; a bare name such as 'bash' is passed over.
    const shellOf = (SHELL: string, accountShell: () => string | null) =>
      personShell({ platform: 'linux', env: { SHELL }, accountShell }).file;
    const unknown = () => {
      throw new Error('no record of this account');
    };
    expect(shellOf(own, unknown)).toBe(own);
    expect(shellOf('bash', () => own)).toBe(own);
    expect(shellOf(path.join(home, 'gone'), unknown)).toBe('/bin/bash');
    // A link to itself cannot be resolved, and must lead to the next candidate instead of an
    // error.
    const unreadable = path.join(home, 'leads-to-itself');
    symlinkSync(unreadable, unreadable);
    expect(shellOf(unreadable, () => own)).toBe(own);
    // The account's shell is a folder here, so the macOS default is taken.
    expect(personShell({ platform: 'darwin', env: {}, accountShell: () => home })).toEqual({
      file: '/bin/zsh',
      name: 'zsh',
      args: ['-l'],
    });
  });
});

test('on Windows nothing runs', async () => {
  const run = vi.fn();
  const login = createLoginShellPath({ platform: 'win32', run });
  login.read();
  expect(await login.current()).toBeNull();
  expect(run).not.toHaveBeenCalled();
});

// 'a#b' has one mark and '##' has nothing between its two, so both give null. '#b\n\n#c' loses one
// line break and keeps the other, and 'x#b#c#d' ends at its second mark.
test('only text between two marks counts', () => {
  expect(['a#b', '#b\n\n#c', '##', 'x#b#c#d'].map(output => pathBetween(output, '#'))).toEqual([
    null,
    'b\n',
    null,
    'b',
  ]);
});
