/*
 * Covers how hooks, variables, HTTP limits and permission rules are read from settings files,
 * mostly through real files in a temporary folder that is made before each test and removed after
 * it. The same folder serves as the root of a project and as the home of the person. Expected
 * digests are spelled out as the exact JSON that is hashed, so a change in field order, defaults
 * or sorting fails here even when parsing still works.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { folderSettingsDigest, hookId } from './hook-digests.ts';
import {
  combinedHooks,
  folderSettingsShape,
  parseSettingsHooks,
  readFolderHooks,
  readPersonHooks,
} from './hook-settings.ts';
import { readFolderAllowWithHooks, readFolderPermissions } from './permission-rules.ts';

const SHARED = '.larkpin/settings.json';
const LOCAL = '.larkpin/settings.local.json';
const sha = (json: string) => `sha256:${createHash('sha256').update(json).digest('hex')}`;
const hooksWith = (...entries: object[]) => ({ Stop: [{ hooks: entries }] });
const run = { type: 'command', command: 'true' };

let root: string;
beforeEach(() => {
  root = mkdtempSync(path.join(tmpdir(), 'larkpin-settings-'));
  mkdirSync(path.join(root, '.larkpin'));
});
afterEach(() => {
  rmSync(root, { recursive: true, force: true });
});
/**
 * Strings and buffers are written as they are, which lets a test supply broken JSON or bytes that
 * are not UTF-8; any other value is serialised first.
 */
const write = (file: string, content: unknown) =>
  writeFileSync(
    path.join(root, file),
    typeof content === 'string' || Buffer.isBuffer(content) ? content : JSON.stringify(content),
  );

describe('reading the settings of a folder and of the person', () => {
  test('absent files hold no settings', async () => {
    // A version stands for each of the two files even when neither exists, and absence gives no
    // error.
    expect(await readFolderHooks(root)).toEqual({
      hooks: [],
      skipped: [],
      versions: ['unread:ENOENT', 'unread:ENOENT'],
      digest: null,
    });
  });

  test('both files count, and the local one’s variables win', async () => {
    write(SHARED, { hooks: hooksWith(run), env: { A: '1', B: '1' } });
    write(LOCAL, { env: { B: '2', HOME: '/x' }, allowedHttpHookUrls: ['https://a.example'] });
    const read = await readFolderHooks(root);
    expect(read).toMatchObject({
      env: { A: '1', B: '2', HOME: '/x' },
      http: { urls: ['https://a.example'] },
    });
    // HOME stays in the merged variables but is missing from both the shape and the digest,
    // because a folder's file may not set it. Only A and B are what the person is shown and what
    // trust covers.
    expect(folderSettingsShape(read)).toEqual({ hooks: 1, envNames: ['A', 'B'] });
    const hook = '["Stop","","true",60]';
    // The digest is nested: hooks and variables are hashed first, then that result is hashed again
    // together with the HTTP limits.
    const covered = sha(`[${hook},["env",["A","1"],["B","2"]]]`);
    expect(read.digest).toBe(sha(`["${covered}","http-limits",{"urls":["https://a.example"]}]`));
  });

  // The last text is 262,143 letters plus two quotes, 262,145 bytes in all and so one over the
  // limit. The third shows that a byte-order mark before otherwise valid JSON is refused.
  test.each([
    ['[]', 'is not a JSON object'],
    ['null', 'is not a JSON object'],
    ['\ufeff{}', 'is not valid JSON'],
    [`"${'a'.repeat(262_143)}"`, 'is larger than 262144 bytes'],
  ])('a file that cannot be used says so: %#', async (text, why) => {
    write(SHARED, text);
    const read = await readPersonHooks(root);
    expect(read.error).toBe(`~/${SHARED} ${why}, so its settings were not used.`);
  });

  test('a blank file, a byte-order mark included, holds no settings', async () => {
    write(SHARED, '\ufeff\r\n\u00a0');
    expect((await readPersonHooks(root)).error).toBeUndefined();
  });

  test('a way out of the folder is said once for both files', async () => {
    const outside = mkdtempSync(path.join(tmpdir(), 'larkpin-outside-'));
    writeFileSync(path.join(outside, 'settings.json'), JSON.stringify({ hooks: hooksWith(run) }));
    // The folder made before the test has to go first, since a link cannot take a name that is in
    // use.
    rmSync(path.join(root, '.larkpin'), { recursive: true });
    symlinkSync(outside, path.join(root, '.larkpin'));
    const read = await readFolderHooks(root);
    // Both files fail with the same sentence, and combinedHooks gathers errors in a set, so it
    // appears once. The versions are not merged that way and still count two.
    expect(read.error).toBe('.larkpin links outside this folder, so its settings were not used.');
    expect(read.versions).toEqual(['unread:unread', 'unread:unread']);
    // The person's reader joins the path without the folder check, so it follows the same link and
    // finds the hook.
    expect((await readPersonHooks(root)).hooks).toHaveLength(1);
    // This folder lies beside the root, not in it, so the shared clean-up would not remove it.
    rmSync(outside, { recursive: true });
  });

  test('more hooks than a person can follow run none, across files too', () => {
    // Twenty hooks pass the limit of 32 for one file, but two such reads make 40. Identical hooks
    // are not merged before counting.
    const twenty = parseSettingsHooks(JSON.stringify({ hooks: hooksWith(...Array(20).fill(run)) }), SHARED);
    expect(combinedHooks([twenty, twenty], [SHARED, LOCAL])).toMatchObject({
      hooks: [],
      error: `${SHARED} and ${LOCAL} declare more than 32 hooks together, so none of their hooks ran.`,
    });
  });

  test('unreadable limits stop the file’s hooks and every HTTP hook, not its variables', () => {
    // A string where a list belongs makes the limits unreadable. The empty lists stay in the
    // result with the flag, and the variables are kept beside the error.
    const text = JSON.stringify({ hooks: hooksWith(run), env: { A: '1' }, allowedHttpHookUrls: 'x' });
    expect(parseSettingsHooks(text, SHARED)).toMatchObject({
      hooks: [],
      env: { A: '1' },
      http: { urls: [], envVars: [], unreadable: true },
      error: `The HTTP hook limits in ${SHARED} are not lists Dovra can read, so none of its hooks ran.`,
    });
  });
});

describe('digests of hooks', () => {
  // Goes through the parser so that the digest sees a hook with its defaults filled in, not the
  // raw entry.
  const hookOf = (entry: object) =>
    parseSettingsHooks(JSON.stringify({ hooks: hooksWith(entry) }), SHARED).hooks[0]!;
  // Headers and variable names are out of order on purpose: the expected digest text lists A
  // before b and Y before Z.
  const http = {
    type: 'http',
    url: 'https://a.example/',
    headers: { b: '2', A: '1' },
    allowedEnvVars: ['Z', 'Y'],
  };
  // Keys are unsorted at both depths, and the digest text sorts them at both, holding the input as
  // a JSON string inside the outer JSON.
  const tool = { type: 'mcp_tool', server: 's', tool: 't', input: { b: 1, a: { d: 1, c: 2 } } };

  // The first two cases share one digest, because stating "continue" equals leaving onFailure out,
  // while "block" adds to the hashed text. None of the entries gives the number that is hashed: 60
  // is filled in for command and agent, 30 for prompt, and 600 for http and mcp_tool.
  test.each([
    [run, '["person","Stop","","true",60]'],
    [{ ...run, onFailure: 'continue' }, '["person","Stop","","true",60]'],
    [
      { ...run, onFailure: 'block', inputShape: 'verudo-code' },
      '["person","Stop","","true",60,"verudo","onFailure","block"]',
    ],
    [{ type: 'prompt', prompt: 'q' }, '["person","Stop","","",30,"prompt","q",null,false]'],
    [{ type: 'agent', prompt: 'q', model: 'm' }, '["person","Stop","","",60,"agent","q","m"]'],
    [http, '["person","Stop","","",600,"http","https://a.example/",[["A","1"],["b","2"]],["Y","Z"]]'],
    [tool, '["person","Stop","","",600,"mcp_tool","s","t","{\\"a\\":{\\"c\\":2,\\"d\\":1},\\"b\\":1}"]'],
  ])('%j', (entry, json) => {
    expect(hookId('person', hookOf(entry))).toBe(sha(json));
  });

  test('a folder has something to trust only where its settings could act', () => {
    const hook = hookOf(run);
    // Neither variable is one a folder may set, so nothing is left to trust and the digest is
    // null.
    expect(folderSettingsDigest([], { HOME: '/x', LARKPIN_X: '1' })).toBeNull();
    expect(folderSettingsDigest([hook], { HOME: '/x' })).toBe(sha('[["Stop","","true",60]]'));
    // An empty URL list still counts as a limit, so it yields a digest even without hooks or
    // variables.
    expect(folderSettingsDigest([], {}, { urls: [] })).toBe(sha('["no-hooks","http-limits",{"urls":[]}]'));
    const other = { ...hook, command: 'false' };
    // The order of hooks is part of what is trusted; swapping two gives another digest.
    expect(folderSettingsDigest([hook, other])).not.toBe(folderSettingsDigest([other, hook]));
  });
});

describe('permission rules beside the hooks', () => {
  test('allow rules are trusted with the hooks of the same bytes', async () => {
    write(SHARED, {
      permissions: { allow: ['Read', 'a\u200bb'], deny: ['Bash(rm *)'] },
      hooks: hooksWith(run),
    });
    write(LOCAL, { permissions: { allow: ['Edit'] } });
    // The rule with the zero-width space is dropped before hashing, and the deny rule is not
    // covered. Allow rules follow the order of the files, the shared one first.
    expect(await readFolderAllowWithHooks(root)).toEqual({
      digest: sha('["permissions.allow","Read","Edit"]'),
      allow: ['Read', 'Edit'],
      hooks: (await readFolderHooks(root)).digest,
    });
    // An ask rule alone leaves no allow rules, so the result is null although the folder does have
    // permissions.
    write(SHARED, { permissions: { ask: ['Read'] } });
    write(LOCAL, '');
    expect(await readFolderAllowWithHooks(root)).toBeNull();
  });

  test('a file that is not UTF-8 spoils its rules but not its hooks', async () => {
    const text = JSON.stringify({
      hooks: hooksWith({ ...run, command: 'echo X' }),
      permissions: { deny: ['a'] },
    });
    const bytes = Buffer.from(text);
    // The text is all ASCII, so the index in the string is also the index in the buffer. The byte
    // 0xff never occurs in valid UTF-8.
    bytes[text.indexOf('X')] = 0xff;
    write(SHARED, bytes);
    const [hooks, rules] = [await readFolderHooks(root), await readFolderPermissions(root)];
    expect(hooks.hooks[0]?.command).toBe('echo \ufffd');
    expect(rules).toMatchObject({
      deny: [],
      unreadable: true,
      error: `${SHARED} is not UTF-8 text, so none of its permission rules apply.`,
      versions: hooks.versions,
    });
  });
});
