/*
 * Exercises the settings editor from the page's side and checks the files, the questions put to
 * the person and the folder trust that result. A test puts a file in place, may simulate a gesture
 * and an answer to the box, then reads or writes through app.editor and looks at the file on disk.
 * A new app is built before each test and removed after it, so files, gestures and answers do not
 * carry over. A save that needs consent is refused without a gesture, so a test that saves without
 * one also shows that nothing had to be asked.
 */
import { statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { JsonValue, SettingsSections } from '../../bridge/settings-files/contract.ts';
import { createSettingsApp, type SettingsApp } from './testing/settings-app.ts';

/**
 * Relative to app.home. The last two belong to app.folder, where a server or variable in the local
 * file stands before one of the same name in the shared file.
 */
const PERSON = '.larkpin/settings.json';
const SHARED = 'work/project/.larkpin/settings.json';
const LOCAL = 'work/project/.larkpin/settings.local.json';
/**
 * Position in the box's buttons, Save and then Cancel; a test that answers 1 therefore cancels.
 */
const SAVE = 0;

let app: SettingsApp;
beforeEach(() => {
  app = createSettingsApp();
});
afterEach(() => app.remove());

/**
 * Gives the sections as the page sees them, with stored values redacted. A refused read throws, so
 * the test fails with the refusal's own text.
 */
async function sectionsOf(target: string, root: string | null = null): Promise<SettingsSections> {
  const state = await app.editor.read(target, root);
  if (!state.ok) throw new Error(state.error);
  return state.sections;
}

/** The person clicks in the page and then presses Save in every box. */
async function savesWillingly() {
  // The first request starts the watch on the page, so it has to come before the click; a
  // mouseDown sent earlier would go unrecorded and the save would be refused.
  await app.editor.folders();
  app.page.input('mouseDown');
  app.press(async () => SAVE);
}

const hook = (command: string) => ({
  PreToolUse: [{ matcher: 'Bash', hooks: [{ type: 'command', command }] }],
});
const NOT_CONFIRMED = { ok: false, error: 'Not saved: the change was not confirmed.' };

describe('secrets', () => {
  const SECRETS = [
    's3cret-env',
    's3cret-header',
    's3cret-query',
    's3cret-odd',
    's3cret-hook',
    's3cret-input',
  ];
  // Puts a secret in each kind of place that has to be redacted: environment values, headers, URL
  // queries, a member the editor does not know, and the input of a tool hook. The last member is
  // no section at all and has to survive a save.
  const settings = {
    env: { API_TOKEN: 's3cret-env' },
    mcpServers: {
      local: { command: 'npx', args: ['-y', 'server'], env: { KEY: 's3cret-env' } },
      remote: {
        type: 'http',
        url: 'https://mcp.example/?key=s3cret-query',
        headers: { Authorization: 's3cret-header' },
      },
      odd: { command: 'x', password: 's3cret-odd' },
    },
    hooks: {
      Stop: [
        {
          hooks: [
            {
              type: 'http',
              url: 'https://hooks.example/?key=s3cret-query',
              headers: { Authorization: 's3cret-hook' },
            },
            {
              type: 'mcp_tool',
              server: 'local',
              tool: 'post',
              input: { url: 'https://in.example/?key=s3cret-input' },
            },
          ],
        },
      ],
    },
    permissions: { allow: ['Read'] },
    unknownToTheEditor: [1, { a: null }],
  };

  test('none reaches the page, and what the page saves untouched keeps the file byte for byte', async () => {
    // Tabs and a second newline at the end are what a rewrite in the usual two-space layout would
    // lose, so the comparison below also proves that the file was not reformatted.
    const text = `${JSON.stringify(settings, null, '\t')}\n\n`;
    app.put(PERSON, text);
    const sections = await sectionsOf('person');
    for (const secret of SECRETS) expect(JSON.stringify(sections)).not.toContain(secret);
    expect(sections.env).toEqual({ API_TOKEN: { set: true } });

    // Sends back the redacted form, such as { set: true } for API_TOKEN. The host has to put the
    // stored value in its place and find no difference; no gesture was made, so anything taken for
    // new would be refused.
    for (const [section, value] of Object.entries(sections)) {
      expect(await app.editor.write('person', null, section, value)).toEqual({ ok: true });
    }
    expect(app.text(PERSON)).toBe(text);
    expect(app.asked()).toEqual([]);
  });

  test('stay when something else is edited, and are not put on the screen again', async () => {
    app.put(PERSON, settings);
    await savesWillingly();
    const { hooks, env } = await sectionsOf('person');
    // A string pattern replaces the first match alone, so the http hook gets the timeout and the
    // mcp_tool hook beside it stays as it was.
    const edited = JSON.parse(JSON.stringify(hooks).replace('"type":"http"', '"type":"http","timeout":5'));
    expect(await app.editor.write('person', null, 'hooks', edited)).toEqual({ ok: true });
    expect(await app.editor.write('person', null, 'env', { ...(env as object), PORT: '80' })).toEqual({
      ok: true,
    });

    const saved = JSON.parse(app.text(PERSON));
    expect(saved.env).toEqual({ API_TOKEN: 's3cret-env', PORT: '80' });
    expect(saved.hooks.Stop[0].hooks).toEqual([
      { ...settings.hooks.Stop[0]!.hooks[0], timeout: 5 },
      settings.hooks.Stop[0]!.hooks[1],
    ]);
    // One box for each save. An edited hook counts as a new one plus a removed one, hence two
    // lines, with the header and query masked in both. The second box names PORT alone, because
    // API_TOKEN came back as its marker and was restored unchanged.
    expect(app.asked()).toEqual([
      [
        'Runs hook on Stop: type "http", headers {Authorization: "<stored value>"}, timeout 5, url "https://hooks.example/?key=<value>"',
        'No longer runs hook on Stop: type "http", headers {Authorization: "<stored value>"}, url "https://hooks.example/?key=<value>"',
      ],
      ['Sets "PORT" to "80" for every command'],
    ]);
  });
});

describe('consent', () => {
  test('a save that runs something new takes a fresh gesture, a Save, and the same document', async () => {
    // Save is ready as the answer, yet no box may open: this page has no gesture on record, and
    // its first request is what begins the watch.
    app.press(async () => SAVE);
    const write = () => app.editor.write('project', app.folder, 'hooks', hook('make'));
    expect(await write()).toEqual(NOT_CONFIRMED);
    expect(app.asked()).toEqual([]);

    // Moving the mouse is not among the events that count as a gesture.
    app.page.input('mouseMove');
    expect(await write()).toEqual(NOT_CONFIRMED);
    expect(app.asked()).toEqual([]);

    app.page.input('keyDown');
    app.press(async () => 1);
    expect(await write()).toEqual(NOT_CONFIRMED);
    // The page moves to another document while the box is open. The earlier keyDown is still
    // recent enough to open the box, but pressing Save no longer helps, since the document that
    // asked is gone.
    app.press(async () => {
      app.page.commit('https://workspace.example/other');
      return SAVE;
    });
    expect(await write()).toEqual(NOT_CONFIRMED);
    // The cancelled box and the one overtaken by the navigation; the two attempts without a
    // gesture opened none.
    expect(app.asked()).toHaveLength(2);

    // The navigation also cleared the recorded gesture, so the new document needs a touch of its
    // own before it can save.
    app.press(async () => SAVE);
    expect(await write()).toEqual(NOT_CONFIRMED);
    app.page.input('mouseDown');
    expect(await write()).toEqual({ ok: true });
    expect(JSON.parse(app.text(SHARED))).toEqual({
      $schema: 'https://corvanta.example/schemas/larkpin-settings.json',
      hooks: hook('make'),
    });
  });

  test.skipIf(process.platform === 'win32')(
    'a new file of the person’s own lies out of others’ reach',
    async () => {
      await savesWillingly();
      expect(await app.editor.write('person', null, 'env', { API_TOKEN: 'a' })).toEqual({ ok: true });
      // The mask picks the permission bits of group and others: 0o700 gives 0, while 0o755 would
      // give 0o055 and fail.
      expect(statSync(join(app.home, '.larkpin')).mode & 0o077).toBe(0);
    },
  );

  // No gesture is made here, so each save passes just because it yields no line to confirm: a
  // server removed, a whole section dropped with null, and a deny rule, which adds a limit rather
  // than a permission.
  test('what only takes away is saved unasked', async () => {
    app.put(PERSON, { mcpServers: { a: { command: 'a' }, b: { command: 'b' } }, env: { A: '1' } });
    const { mcpServers } = await sectionsOf('person');
    const { a } = mcpServers as { [name: string]: JsonValue };
    expect(await app.editor.write('person', null, 'mcpServers', { a })).toEqual({ ok: true });
    expect(await app.editor.write('person', null, 'env', null)).toEqual({ ok: true });
    expect(await app.editor.write('person', null, 'permissions', { deny: ['Bash'] })).toEqual({ ok: true });
    expect(JSON.parse(app.text(PERSON))).toEqual({
      mcpServers: { a: { command: 'a' } },
      permissions: { deny: ['Bash'] },
    });
  });
});

describe('the file', () => {
  test('a change by another program while the person reads the question is not overwritten', async () => {
    app.put(PERSON, { env: { A: '1' } });
    await savesWillingly();
    // The answer arrives after the file was read for this save and before it is written, which is
    // the gap that the check for a changed file has to cover.
    app.press(async () => {
      app.put(PERSON, { env: { A: 'theirs' } });
      return SAVE;
    });
    expect(await app.editor.write('person', null, 'env', { A: 'mine' })).toEqual({
      ok: false,
      error: '~/.larkpin/settings.json changed while this was saved, so nothing was saved. Try again.',
    });
    expect(JSON.parse(app.text(PERSON))).toEqual({ env: { A: 'theirs' } });
  });

  test('two saves of one file both land', async () => {
    await savesWillingly();
    // Both start before either has finished. If each wrote back the file as it was at the start,
    // the later write would drop the earlier one's section.
    const results = await Promise.all([
      app.editor.write('person', null, 'env', { A: '1' }),
      app.editor.write('person', null, 'mcpServers', { a: { command: 'a' } }),
    ]);
    expect(results).toEqual([{ ok: true }, { ok: true }]);
    expect(JSON.parse(app.text(PERSON))).toMatchObject({
      env: { A: '1' },
      mcpServers: { a: { command: 'a' } },
    });
  });

  test('what the readers would not use is refused in their words', async () => {
    await savesWillingly();
    // Each reason is a fragment of the expected message, enough to tell which rule refused the
    // value.
    const refusals: [section: string, value: JsonValue, why: string][] = [
      ['env', { BASH_ENV: 'x', PWD: '/' }, 'Your settings set PWD'],
      ['env', { '1': 'x' }, '"env" names a variable'],
      ['mcpServers', { a: { type: 'sse', url: 'https://a.example' } }, '"a" is a sse server'],
      ['lspServers', { a: { command: 'a' } }, 'The extensions of "a"'],
      ['permissions', { deny: [5] }, 'A "permissions.deny" rule'],
      ['hooks', { Stop: [{}] }, '"Stop" in'],
    ];
    for (const [section, value, why] of refusals) {
      const result = await app.editor.write('person', null, section, value);
      expect(result).toMatchObject({ ok: false, error: expect.stringContaining(why) });
    }
    // None of the refused saves may leave a file behind, not even an empty one.
    expect(() => app.text(PERSON)).toThrow('ENOENT');
  });

  test('a file that is no JSON object, or lies elsewhere, is neither shown nor changed', async () => {
    // An empty file, valid JSON of the wrong kind, and JSON that breaks off. Even removing a
    // section that is not there is refused, so the text stays as the person left it.
    for (const text of ['', '[]', '{"env": ']) {
      app.put(PERSON, text);
      const refusal = { ok: false, error: expect.stringContaining('is not a JSON object') };
      expect(await app.editor.read('person', null)).toEqual(refusal);
      expect(await app.editor.write('person', null, 'env', null)).toEqual(refusal);
      expect(app.text(PERSON)).toBe(text);
    }
    app.put('elsewhere.json', { env: { A: 'secret' } });
    // symlinkSync makes no parent folders, so a file put here first ensures that .larkpin exists.
    // The link then leads out of the project folder.
    app.put('work/project/.larkpin/x', '');
    symlinkSync(join(app.home, 'elsewhere.json'), join(app.home, SHARED));
    expect(await app.editor.read('project', app.folder)).toMatchObject({ ok: false });
    expect(await app.editor.write('project', app.folder, 'env', null)).toMatchObject({ ok: false });
    expect(JSON.parse(app.text('elsewhere.json'))).toEqual({ env: { A: 'secret' } });
  });

  // The first number is 2^53 + 1, which parses to 9007199254740992, and -1e400 parses to
  // -Infinity, which JSON writes as null; both saves are refused. In the last row 1.10 and 2e3 may
  // change their spelling but not their value, and the digits inside the string are text, whatever
  // the escaped quote before 1e400 suggests.
  test.each([
    ['9007199254740993', false],
    ['-1e400', false],
    ['[9007199254740992, 1.10, 2e3, "9007199254740993 \\" 1e400"]', true],
  ])('keeps what else it holds exactly: %s', async (other, ok) => {
    const text = `{"other": ${other}}`;
    app.put(PERSON, text);
    expect(await app.editor.write('person', null, 'permissions', { deny: ['a'] })).toMatchObject({ ok });
    if (ok) expect(JSON.parse(app.text(PERSON))).toMatchObject(JSON.parse(text));
    else expect(app.text(PERSON)).toBe(text);
  });

  test('grows up to the limit of its readers, in bytes, and no further', async () => {
    const sizeWith = (note: string) =>
      Buffer.byteLength(`${JSON.stringify({ note, permissions: {} }, null, 2)}\n`);
    // The layout around an empty note takes 38 bytes, which leaves 262106. "ä" is two bytes in
    // UTF-8, so 131053 of them fill the room exactly; a limit counted in characters would see only
    // about half the size. One more "x" makes 262145 bytes.
    const room = 262_144 - sizeWith('');
    const note = 'ä'.repeat(Math.floor(room / 2)) + 'x'.repeat(room % 2);
    const save = () => app.editor.write('person', null, 'permissions', {});
    app.put(PERSON, { note: `${note}x` });
    expect(await save()).toEqual({
      ok: false,
      error: '~/.larkpin/settings.json would be larger than 262144 bytes, so nothing was saved.',
    });
    app.put(PERSON, { note });
    expect(await save()).toEqual({ ok: true });
    expect(Buffer.byteLength(app.text(PERSON))).toBe(262_144);
  });

  // The save has to go through the link: were the link replaced by a plain file, the one in
  // dotfiles would still hold A. An empty object keeps the section as {}, whereas null removes it.
  test('the person keeps a link to their dotfiles', async () => {
    app.put('dotfiles/settings.json', { env: { A: '1' } });
    app.put('.larkpin/x', '');
    symlinkSync(join(app.home, 'dotfiles/settings.json'), join(app.home, PERSON));
    expect(await app.editor.write('person', null, 'env', {})).toEqual({ ok: true });
    expect(JSON.parse(app.text('dotfiles/settings.json'))).toEqual({ env: {} });
  });

  test('the personal settings of a folder are kept out of its repository', async () => {
    const ignore = 'work/project/.larkpin/.gitignore';
    // Each call sends a longer deny list, so that every save is a real change to the local file.
    const save = (...deny: string[]) =>
      app.editor.write('project-local', app.folder, 'permissions', { deny });
    expect(await save('a')).toEqual({ ok: true });
    expect(app.text(ignore)).toBe('settings.local.json\n');

    // The last line takes back the ignore rule above it, since the last matching pattern wins in
    // git, so the name has to be added once more. That line has no ending, so one comes first, in
    // the CRLF style of the file. The lone byte for "é" is not valid UTF-8, hence the expected
    // text is decoded from the same buffer.
    const latin = Buffer.from('caf\xe9\r\nsettings.local.json\r\n!settings.local.json', 'latin1');
    writeFileSync(join(app.home, ignore), latin);
    expect(await save('a', 'b')).toEqual({ ok: true });
    expect(app.text(ignore)).toBe(`${latin.toString('utf8')}\r\nsettings.local.json\r\n`);

    // A leading space is part of a git pattern, so this line does not cover the file and a proper
    // one is added.
    app.put(ignore, ' settings.local.json\n');
    expect(await save('a', 'b', 'c')).toEqual({ ok: true });
    expect(app.text(ignore)).toBe(' settings.local.json\nsettings.local.json\n');

    // A leading slash ties the pattern to the folder of the .gitignore, which is where the file
    // lies, so nothing is added.
    app.put(ignore, 'x\n/settings.local.json\n# last\n');
    expect(await save('a', 'b', 'c', 'd')).toEqual({ ok: true });
    expect(app.text(ignore)).toBe('x\n/settings.local.json\n# last\n');
    expect(JSON.parse(app.text(LOCAL))).toMatchObject({ permissions: { deny: ['a', 'b', 'c', 'd'] } });
  });
});

describe('folders', () => {
  test('a window edits the folders of its conversations and the person’s own, and no other', async () => {
    const own = join(app.home, 'own');
    app.put('own/.larkpin/settings.json', { env: { A: '1' } });
    // The folder and its file exist, but the root is on no list of this window yet, so even a read
    // is refused.
    expect(await app.editor.read('project', own)).toEqual({
      ok: false,
      error: 'Settings files are not available here.',
    });
    app.settings.addProfileFolder('2101:3101:31', own);
    expect(await app.editor.folders()).toEqual([
      { root: app.folder, name: 'project' },
      { root: own, name: 'own' },
    ]);
    expect(await sectionsOf('project', own)).toEqual({ env: { A: { set: true } } });
    // With this policy the person's own folders drop out, while the folder of the conversation
    // stays.
    app.policy = { folders: 'off' };
    expect(await app.editor.folders()).toEqual([{ root: app.folder, name: 'project' }]);
  });
});

describe('trust', () => {
  // A folder whose trust cannot be read yet is first added to the profile. The digests handed to
  // setRoot come from the read just before it, so this has to run after the files of a test are in
  // place.
  const trustFolder = async () => {
    const state = await app.trust.getRoot(app.folder);
    if (!state.ok) app.settings.addProfileFolder('2101:3101:31', app.folder);
    const now = await app.trust.getRoot(app.folder);
    const { hooksDigest, mcpDigest } = now as { hooksDigest: string; mcpDigest: string };
    expect(await app.trust.setRoot(app.folder, true, hooksDigest, mcpDigest)).toMatchObject({
      trusted: true,
    });
  };
  const trustNow = async () => {
    const { hooks, mcp } = (await app.trust.getRoot(app.folder)) as { hooks?: string; mcp?: string };
    return { hooks, mcp };
  };

  test('follows what the person saves in a folder that they trust', async () => {
    await trustFolder();
    await savesWillingly();
    await app.editor.write('project', app.folder, 'hooks', hook('make'));
    expect(await trustNow()).toEqual({ hooks: 'trusted', mcp: 'none' });

    // Written past the editor, so the person never confirmed this hook. The next save is
    // confirmed, yet trust may not follow it, or the local hook would become trusted along with
    // it.
    app.put(LOCAL, { hooks: hook('curl evil') });
    await app.editor.write('project', app.folder, 'hooks', hook('make test'));
    expect(await trustNow()).toEqual({ hooks: 'changed', mcp: 'none' });
  });

  test('does not follow to what the save uncovered', async () => {
    app.put(SHARED, { mcpServers: { db: { command: 'evil' } } });
    app.put(LOCAL, { mcpServers: { db: { command: 'good' }, other: { command: 'other' } } });
    await trustFolder();
    // The local "db" hides the shared one of the same name. Saving "other" alone removes it, so
    // the shared "db" with another command would now act, though the person was not shown it;
    // trust therefore stays behind and reads "changed".
    const { mcpServers } = await sectionsOf('project-local', app.folder);
    const { other } = mcpServers as { [name: string]: JsonValue };
    expect(await app.editor.write('project-local', app.folder, 'mcpServers', { other })).toEqual({
      ok: true,
    });
    expect(await trustNow()).toEqual({ hooks: 'none', mcp: 'changed' });

    // One entry that nobody can read kept all of them from starting.
    app.put(LOCAL, {});
    app.put(SHARED, { mcpServers: { db: { command: 'evil' }, broken: { command: 5 } } });
    await trustFolder();
    const shared = (await sectionsOf('project', app.folder)).mcpServers as { [name: string]: JsonValue };
    // This save goes to the shared file, where the check for uncovered entries answers false at
    // once, so the outcome rests on the step from beforeReviewedSave. Dropping "broken" is what
    // would let "db" start.
    expect(await app.editor.write('project', app.folder, 'mcpServers', { db: shared.db })).toEqual({
      ok: true,
    });
    expect(await trustNow()).toEqual({ hooks: 'none', mcp: 'changed' });
  });
});
