/*
 * Runs the admission of write paths against real folders and links in a temporary home, where
 * "work" is the granted folder. Tests go through one helper that reads the current root at each
 * call, then compare the answer with an accepted place or with a refusal's code and text. Disk,
 * root and HOME are set up again before each test, so a test may change them freely. The read-only
 * case alone runs in a child process, because it depends on the account.
 */
import { spawnSync } from 'node:child_process';
import { chmod, chown, link, mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { build } from 'esbuild';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { statIdentified } from './path-verdict.ts';
import { realDisk, type TestDisk } from './testing/test-disk.ts';
import { admitWritePath, sameState, type WantedState } from './write-admission.ts';

let disk: TestDisk;
let root = '';
beforeEach(async () => {
  // Folders come before their contents, since each entry is made by itself. Link targets are
  // relative to the folder the link is in, so "self" leads back to "work". Every file holds one
  // byte, which is the size of 1 expected below.
  disk = await realDisk({
    work: 'folder',
    'work/notes': 'folder',
    'work/notes/a.md': 'file',
    'work/docs': { link: 'notes' },
    'work/self': { link: '.' },
    'work/short.md': { link: 'notes/a.md' },
  });
  root = path.join(disk.home, 'work');
  // The account's own home must not decide what these tests see.
  vi.stubEnv('HOME', path.join(disk.home, 'ann'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // Takes the whole home away, including what tests put beside "work", such as "elsewhere.md" and
  // the bundled script.
  await disk.remove();
});

/**
 * By default there is no app data folder and no own area, so only the tests about those pass them.
 */
const admit = (
  written: string,
  wanted: WantedState = 'absent-or-file',
  appData: string | null = null,
  ownArea: string | null = null,
) => admitWritePath(root, written, wanted, statIdentified, appData, ownArea);
const invalid = (error: string) => ({ ok: false, code: 'INVALID_ARGUMENTS', error });
const secret = (error: RegExp) => ({ ok: false, code: 'SECRET_PATH', error: expect.stringMatching(error) });
const inGit = secret(/^That is in a git directory, holds one, or would make one/);

const namesRoot = invalid(
  'That names the granted folder itself. Name a file or folder inside it; nothing was changed.',
);
const isLink = (to: string) =>
  invalid(
    `That name is a shortcut (a link) to ${to}, and a link itself is not changed. Name ${to} instead; nothing was changed.`,
  );

// Only the fields named in a row are compared: "there: {}" asks just that something exists. A link
// to the root is refused as the root itself, and "self/short.md" is answered with the target's
// path from the root, "notes/a.md".
test.each<[string, WantedState, object]>([
  ['new/b.md', 'absent-or-file', { ok: true, there: null }],
  ['notes/a.md', 'absent-or-file', { ok: true, there: { size: 1, links: 1 } }],
  ['notes', 'absent-or-dir', { ok: true, there: {} }],
  ['notes', 'absent-or-file', invalid('That path is a folder, not a file, so nothing was written.')],
  ['notes', 'absent-or-kept-file', invalid('That path is a folder, not a file, so nothing was written.')],
  ['notes/a.md', 'absent-or-dir', invalid('A file already has that name, so the folder was not created.')],
  ['.', 'absent-or-dir', namesRoot],
  ['self', 'absent-or-file', namesRoot],
  ['docs', 'absent-or-dir', isLink('notes')],
  ['self/short.md', 'absent-or-file', isLink('notes/a.md')],
  ['.bashrc', 'absent-or-file', secret(/^\.bashrc can change/)],
  ['../x', 'absent-or-file', { code: 'OUTSIDE_GRANT' }],
])('%s, wanted %s', async (written, wanted, answer) => {
  expect(await admit(written, wanted)).toMatchObject(answer);
});

test('follows links in the folders on the way', async () => {
  // The path can be built from root because the test disk resolves its temporary folder first; a
  // link above it would otherwise make the two differ.
  expect(await admit('docs/b.md')).toMatchObject({ ok: true, absolute: path.join(root, 'notes/b.md') });
});

test('a file with a second name is kept, never replaced', async () => {
  // The second name lies outside the granted folder, so it can be noticed only by the link count,
  // which is now 2.
  await link(path.join(root, 'notes/a.md'), path.join(disk.home, 'elsewhere.md'));
  expect(await admit('notes/a.md')).toMatchObject({ code: 'INVALID_ARGUMENTS', error: /hard link/ });
  expect(await admit('notes/a.md', 'absent-or-kept-file')).toMatchObject({ ok: true, there: { links: 2 } });
});

test('the app’s data folder is written only as the own area', async () => {
  const appData = path.join(root, 'app/data');
  await mkdir(path.join(appData, 'skills'), { recursive: true });
  await disk.put('work/way', { link: 'app' });
  const refusal = secret(/^That is inside this desktop app's own data folder/);
  // Covers the folder itself, a path in it, a way in through a link with parts that do not exist
  // yet, and the parent that holds it. "app/data/.bashrc" must get this refusal and not the one
  // for ".bashrc".
  for (const written of ['app/data', 'app/data/key', 'way/data/new/key', 'app/data/.bashrc', 'app']) {
    expect(await admit(written, 'absent-or-dir', appData)).toEqual(refusal);
  }
  expect(await admit('app/other', 'absent-or-file', appData)).toMatchObject({ ok: true });

  // Now the grant itself lies inside the data folder. That alone opens nothing; the same folder
  // must also be passed as the own area.
  root = path.join(appData, 'skills');
  expect(await admit('SKILL.md', 'absent-or-file', appData)).toEqual(refusal);
  expect(await admit('SKILL.md', 'absent-or-file', appData, root)).toMatchObject({ ok: true });
});

describe('in a granted home folder', () => {
  test.each(['.ssh/config', '.config/x', 'Library/Preferences/x', 'AppData/Roaming/x', 'self/.local/x'])(
    '%s belongs to the home’s own settings',
    async written => {
      // HOME is read from the environment, so pointing it at root makes the granted folder the
      // home. "self/.local/x" arrives there through a link.
      vi.stubEnv('HOME', root);
      expect(await admit(written)).toEqual(secret(/^That is in your home folder's own settings/));
    },
  );

  test('its projects do not, nor do hidden files of a project', async () => {
    vi.stubEnv('HOME', root);
    expect(await admit('src/.config/x')).toMatchObject({ ok: true });
    // With the home one level up, "work" is an ordinary project and its ".config" no longer
    // belongs to the home.
    vi.stubEnv('HOME', disk.home);
    expect(await admit('.config/x')).toMatchObject({ ok: true });
  });
});

describe('git directories under another name', () => {
  // The puts are chained, not started together, because the folder must exist before its entries.
  // Even HEAD is made as a folder here: its name is what counts.
  const folderWith = (names: string[], folder = 'work/bare') =>
    [folder, ...names.map(name => `${folder}/${name}`)].reduce(
      (before, inside) => before.then(() => disk.put(inside, 'folder')),
      Promise.resolve(),
    );

  // A write is refused when it would complete the shape as well as when the shape is already
  // there. With HEAD and objects present, "bare/refs/heads/main" would create the missing refs on
  // its way.
  test.each([
    [['objects', 'refs'], 'bare/HEAD'],
    [['objects', 'refs'], 'bare/head'],
    [['HEAD', 'objects'], 'bare/refs/heads/main'],
    [['HEAD'], 'bare/commondir'],
    [['HEAD', 'commondir'], 'bare/src/main.c'],
    [['HEAD', 'objects', 'refs'], 'bare'],
  ])('with %s there, %s is git’s', async (names, written) => {
    await folderWith(names);
    expect(await admit(written, 'absent-or-dir')).toEqual(inGit);
  });

  test('are found above the granted folder too', async () => {
    await disk.put('HEAD', 'file');
    await disk.put('commondir', 'file');
    expect(await admit('notes/new.md')).toEqual(inGit);
  });

  test('an ordinary folder is none', async () => {
    await folderWith(['HEAD', 'objects']);
    expect(await admit('bare/readme')).toMatchObject({ ok: true });
  });
});

test('the same state is the same file with the same content', async () => {
  const file = path.join(root, 'notes/a.md');
  const before = await statIdentified(file);
  expect(sameState(before, await statIdentified(file))).toBe(true);
  await writeFile(file, 'longer');
  expect(sameState(before, await statIdentified(file))).toBe(false);
  // The new file has one byte again, like the first, but it is another file, so equal size must
  // not be enough.
  await disk.put('work/notes/a.md', 'file');
  expect(sameState(before, await statIdentified(file))).toBe(false);

  const folder = await statIdentified(root);
  // A new entry changes the folder's own times, and the folder must still count as the same.
  await writeFile(path.join(root, 'more'), '');
  expect(sameState(folder, await statIdentified(root))).toBe(true);
});

test('a read-only file is not replaced', async () => {
  // Run by an ordinary account: the administrator may write any file.
  const script = path.join(disk.home, 'admit.cjs');
  // Bundled into one plain script, so the child needs neither the TypeScript sources nor the
  // installed packages, which another account might not be able to read.
  await build({
    stdin: {
      contents: `
        import { statIdentified } from './path-verdict.ts';
        import { admitWritePath } from './write-admission.ts';
        const [root, file] = process.argv.slice(2);
        admitWritePath(root, file, 'absent-or-file', statIdentified).then(answer => console.log(answer.error));`,
      resolveDir: import.meta.dirname,
    },
    bundle: true,
    platform: 'node',
    format: 'cjs',
    outfile: script,
  });
  await chmod(path.join(root, 'notes/a.md'), 0o444);
  // Where there is no getuid, as on Windows, or the account is an ordinary one, the child keeps
  // the current account.
  const account = process.getuid?.() === 0 ? { uid: 1000, gid: 1000 } : {};
  if ('uid' in account) {
    // The temporary home is open to its creator alone, so the other account must own it to reach
    // the script and the file.
    for (const place of [disk.home, path.join(root, 'notes/a.md')]) await chown(place, 1000, 1000);
  }
  const { stdout, stderr } = spawnSync(process.execPath, [script, root, 'notes/a.md'], {
    ...account,
    encoding: 'utf8',
  });
  // Both streams are joined so that a crash of the child shows up in the failed comparison. An
  // accepted path would print "undefined".
  expect(stdout + stderr).toBe('That file is read-only on this computer, so nothing was written.\n');
});
