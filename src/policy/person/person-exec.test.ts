/*
 * Checks which programs may run with the person's rights: the gate itself, and the helpers for the
 * Git installation, the environment, the granted folders and the sandbox account around it. The
 * first group builds real folders and links in a temporary directory, because the verdicts depend
 * on where links lead. The Windows group passes in its own disk, link resolution and account
 * answers, so it runs on every system. The tests at the end cover plain functions and need
 * neither.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { gitInstallTools } from './git-install.ts';
import { environmentReader, personEnvironment } from './person-environment.ts';
import { createPersonExecGate, personRoots } from './person-exec.ts';
import { type ChangeableFolders, sandboxAccount, sandboxMayChangeVia } from './sandbox-account.ts';

describe.skipIf(process.platform === 'win32')('on a real disk', () => {
  // Set only in `beforeAll`, so `at` may be called in hooks and tests but not in the `test.each`
  // rows, which are evaluated earlier and therefore hold relative names.
  let top: string;
  const at = (...names: string[]) => join(top, ...names);
  const gateOver = (...execRoots: string[]) => createPersonExecGate({ platform: 'linux', execRoots });

  beforeAll(() => {
    // The temporary folder can itself lie behind a link, as on macOS; resolving it first leaves
    // the links made below as the only ones that matter.
    top = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-person-exec-')));
    for (const folder of ['tools', 'project/bin', 'elsewhere']) mkdirSync(at(folder), { recursive: true });
    for (const program of ['tools/git', 'project/bin/git']) {
      writeFileSync(at(program), '#!/bin/sh\necho ran\n');
      chmodSync(at(program), 0o755);
    }
    symlinkSync(at('project/bin'), at('elsewhere/bin'));
    symlinkSync(at('project'), at('linked-project'));
    // Leads out of the project. The program behind it lies outside, but the link is in a folder
    // that sandboxed commands may write in, so they could point it elsewhere.
    symlinkSync(at('tools'), at('project/tools'));
  });
  afterAll(() => rmSync(top, { recursive: true, force: true }));

  test.each([
    ['outside the folder', 'tools/git', 'project', true],
    ['inside it', 'project/bin/git', 'project', false],
    ['behind a link into it', 'elsewhere/bin/git', 'project', false],
    ['where a folder that is a link leads', 'project/bin/git', 'linked-project', false],
    ['behind a link that the folder holds', 'project/tools/git', 'linked-project', false],
    ['anywhere below the home folder', 'tools/git', '.', false],
  ])('a program %s', async (_, program, root, allowed) => {
    expect(await gateOver(at(root)).program(at(program))).toBe(allowed ? at(program) : false);
  });

  test('a missing program is told from a refused one', async () => {
    expect(await gateOver().program(undefined)).toBeNull();
  });

  test('a search path keeps the absolute folders outside, in their order', async () => {
    const value = [at('tools'), 'bin', '', at('elsewhere/bin'), at('project'), '/usr/bin'].join(':');
    const gate = gateOver(at('project'));
    expect(await gate.path(value)).toBe(`${at('tools')}:/usr/bin`);
    // The narrower gate shares the cache, which already holds a good verdict for `tools`. The
    // folder still drops out, because the roots are checked before the cache is read.
    expect(await gate.within([at('tools')]).path(value)).toBe('/usr/bin');
    expect(await gate.env({ Path: value, PATH: at('project/bin'), A: '1' })).toEqual({
      Path: `${at('tools')}:/usr/bin`,
      PATH: '/dev/null',
      A: '1',
    });
  });

  test('without any folder left, programs of the current folder do not run', async () => {
    const env = await gateOver(at('project')).env({ PATH: at('project/bin') });
    const script = 'git || echo not found';
    const run = (PATH: string | undefined) =>
      execFileSync('/bin/sh', ['-c', script], {
        cwd: at('tools'),
        env: { PATH },
        stdio: ['ignore', 'pipe', 'ignore'],
      });
    expect(String(run(''))).toBe('ran\n');
    expect(String(run(env.PATH))).toBe('not found\n');
  });
});

describe('on Windows', () => {
  const INSTALL = 'C:\\Tools\\Git';
  const GIT = `${INSTALL}\\mingw64\\bin\\git.exe`;
  // `bash.exe` marks the installation: the climb from `mingw64\bin` stops at `C:\Tools\Git`, where
  // `usr\bin\bash.exe` exists. Git's own file isn't listed, since no code here looks for it.
  const onDisk = new Set(['bash', 'cp', 'mkdir', 'find'].map(name => `${INSTALL}\\usr\\bin\\${name}.exe`));
  const exists = (path: string) => onDisk.has(path);
  const account = () => sandboxAccount(async () => ({ provisioned: true, sid: 'S-1-5-21-1' }));

  // Paths resolve to themselves and the default root is on another drive, so the answer of
  // `changeableFolders` alone decides unless a test passes other roots.
  function gateWith(changeableFolders: ChangeableFolders, execRoots = ['D:\\project']) {
    const mayChange = sandboxMayChangeVia('win32', account(), changeableFolders);
    return createPersonExecGate({ platform: 'win32', execRoots, mayChange, exists, real: path => path });
  }

  // A changeable folder inside the walked installation refuses git, and so does one above it,
  // whatever its letter case; an unrelated one does not.
  test.each([
    [[], GIT],
    [['D:\\other'], GIT],
    [[`${INSTALL}\\share\\x`], false],
    [['c:\\tools'], false],
  ])('git is cleared with its whole installation: %j changeable', async (bad, answer) => {
    const changeable = vi.fn<ChangeableFolders>(async () => ({ bad }));
    expect(await gateWith(changeable).program(GIT)).toBe(answer);
    expect(changeable.mock.calls[0]?.[0]).toEqual([{ path: INSTALL, walk: true }]);
  });

  test('an installation that holds a granted folder is refused unasked', async () => {
    const changeable = vi.fn<ChangeableFolders>();
    // The granted folder doesn't hold `git.exe`, but it overlaps the installation to be walked,
    // which refuses git before the account's access is looked up.
    expect(await gateWith(changeable, [`${INSTALL}\\work`]).program(GIT)).toBe(false);
    expect(changeable).not.toHaveBeenCalled();
  });

  test('search folders are asked about once and together; a failed check refuses them', async () => {
    const changeable = vi.fn<ChangeableFolders>(async () => ({ bad: ['C:\\Open'] }));
    const gate = gateWith(changeable);
    // The project folder falls to the roots, and `C:\Open\bin` to the changeable `C:\Open`. Both
    // spellings of the Windows folder share one cache key, yet each stays in the result as
    // written.
    const value = 'C:\\Open\\bin;C:\\Windows;d:\\PROJECT\\bin;c:\\windows';
    expect(await Promise.all([gate.path(value), gate.within(['E:\\']).path(value)])).toEqual([
      'C:\\Windows;c:\\windows',
      'C:\\Windows;c:\\windows',
    ]);
    // The first call stores its pending verdicts before it waits, so the second gate, which shares
    // the cache, joins them instead of asking again.
    expect(changeable).toHaveBeenCalledTimes(1);
    const failing = gateWith(async () => Promise.reject(new Error('no answer')));
    expect([await failing.path(value), await failing.program(GIT)]).toEqual(['', false]);
  });

  test('the account is asked for again after a failed check, and without one nothing is changeable', async () => {
    const readStatus = vi.fn(async () => ({ provisioned: true, sid: 'S-1-5-21-1' }));
    // The first check reads the status and fails, which forgets the identifier; the second reads
    // it again, and the third uses the one kept. Three checks thus make two reads.
    const answers = [new Error('bad SID'), { bad: [] }, { bad: [] }];
    const mayChange = sandboxMayChangeVia('win32', sandboxAccount(readStatus), async () => {
      const answer = answers.shift()!;
      if (answer instanceof Error) throw answer;
      return answer;
    });
    const targets = [{ path: 'C:\\x', walk: false }];
    await expect(mayChange(targets)).rejects.toThrow('bad SID');
    await mayChange(targets);
    await mayChange(targets);
    expect(readStatus).toHaveBeenCalledTimes(2);
    // An identifier alone is not enough: an account that isn't provisioned counts as none. The
    // bare mock would make the check throw if it were called.
    const noAccount = sandboxAccount(async () => ({ provisioned: false, sid: 'S-1-5-21-1' }));
    expect(await sandboxMayChangeVia('win32', noAccount, vi.fn())(targets)).toEqual(new Set());
  });

  // Only a git in `cmd` or in an environment's `bin` counts as the installation's own, so the one
  // in `usr\bin` brings no tools. `C:\Other` has no installation above it.
  test.each([
    [GIT, [], true],
    [`${INSTALL}\\CMD\\git.exe`, ['D:\\project'], true],
    [`${INSTALL}\\usr\\bin\\git.exe`, [], false],
    [GIT, [`${INSTALL}\\work`], false],
    ['C:\\Other\\git.exe', [], false],
  ])('%s with the granted folders %j brings its file tools: %s', (git, grants, brings) => {
    const tools = gitInstallTools('win32', git, grants, exists);
    expect(tools?.cp).toBe(brings ? `${INSTALL}\\usr\\bin\\cp.exe` : undefined);
    expect(gitInstallTools('linux', git, grants, exists)).toBeNull();
  });
});

test('with an incomplete list of granted folders the whole home folder counts', () => {
  expect(personRoots(['/p'], ['/q'], '/home/me').execRoots).toEqual(['/p', '/q']);
  // The last argument marks a given list as incomplete, which a null list is by default. The home
  // folder then joins `execRoots` only, never `configRoots`.
  expect(personRoots(['/p'], ['/q'], '/home/me', false).execRoots).toEqual(['/p', '/q', '/home/me']);
  expect(personRoots(['/p'], null, '/home/me')).toEqual({
    configRoots: ['/p'],
    execRoots: ['/p', '/home/me'],
  });
});

test("the person's environment holds nothing of the app's own", () => {
  const own = {
    LARKPIN_UPDATE_LOG: '1',
    larkpin_update_log: '1',
    ORIGINAL_XDG_CURRENT_DESKTOP: 'x',
    GONE: undefined,
  };
  // `LARKPINE` stays because the pattern wants an underscore right after the prefix. `GONE` is
  // dropped for its missing value, not its name.
  expect(personEnvironment({ ...own, HOME: '/h', PATH: '/b', LARKPINE: '1' })).toEqual({
    HOME: '/h',
    PATH: '/b',
    LARKPINE: '1',
  });
});

test('variables are read without regard to letter case only where the system does', () => {
  const env = { path: 'a', Path: 'b', HOME: '' };
  const read = environmentReader(env, { caseInsensitive: true });
  // An exact spelling wins, so `path` gives `a`. `PATH` has none and falls back to the last
  // spelling that matches, `Path`, which gives `b`.
  expect(['PATH', 'path', 'home', 'HOME', 'none'].map(read)).toEqual(['b', 'a', '', '', undefined]);
  expect(environmentReader(env)('PATH')).toBeUndefined();
  // Every object inherits `toString`; only the environment's own names may count as variables.
  expect(environmentReader(env)('toString')).toBeUndefined();
});
