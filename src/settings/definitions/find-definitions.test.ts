/*
 * Runs the scans of shared and personal folders over real files and checks which definitions come
 * back and in what order. Each test fills its own temporary folder, which is removed afterwards.
 * The files are empty, because a scan goes by names and file kinds and never reads their content.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { findRepositoryDefinitions, personSkillNames } from './find-definitions.ts';

let folder: string;
beforeEach(() => {
  // The resolver needs a real path, and the system's temporary directory may itself lie behind a
  // link.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-definitions-')));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function put(...paths: string[]) {
  for (const path of paths) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), '');
  }
}
const skill = (name: string, root = '.larkpin') => `${root}/skills/${name}/SKILL.md`;

describe('of two definitions with one name', () => {
  // A command gives way to a skill of the same name unless its source rank is lower: .larkpin is 0
  // and .agents is 1, so 0 against 0 drops the command and 0 against 1 keeps both.
  test.each([
    ['the first skill counts', [skill('Review'), skill('review', '.agents')], [skill('Review')]],
    ['a skill hides a command', [skill('deploy'), '.larkpin/commands/deploy.md'], [skill('deploy')]],
    [
      "another agents' skill does not",
      [skill('deploy', '.agents'), '.larkpin/commands/deploy.md'],
      [skill('deploy', '.agents'), '.larkpin/commands/deploy.md'],
    ],
  ])('%s', async (_, files, skills) => {
    put(...files);
    expect(await findRepositoryDefinitions(folder)).toEqual({ skills, agents: [] });
  });

  test('the first agent file counts', async () => {
    // Capitals sort before small letters, so Notes.md is met first and takes the shared lower-case
    // key.
    put('.larkpin/agents/notes.md', '.larkpin/agents/Notes.md', '.larkpin/agents/read.txt');
    expect((await findRepositoryDefinitions(folder)).agents).toEqual(['.larkpin/agents/Notes.md']);
  });
});

test('commands are found level by level, down to a depth and by plain names', async () => {
  // The file e.md lies four folders below the root, the deepest level visited; f.md, one folder
  // further down, is left out.
  const found = ['z.MD', 'a/a.md', 'b/b.md', 'a/b/c/d/e.md'].map(path => `.larkpin/commands/${path}`);
  put(...found);
  put(
    ...['-x.md', 'two words.md', 'a/b/c/d/e/f.md', '.hidden/x.md'].map(path => `.larkpin/commands/${path}`),
  );
  expect((await findRepositoryDefinitions(folder)).skills).toEqual(found);
});

test('links, reserved names and folders without a skill file are passed over', async () => {
  put(skill('good'), skill('con'), skill('abc~1'), '.larkpin/skills/empty/README.md', 'elsewhere/SKILL.md');
  mkdirSync(join(folder, '.larkpin/skills/linked'));
  symlinkSync(join(folder, 'elsewhere/SKILL.md'), join(folder, skill('linked')));
  symlinkSync(join(folder, 'elsewhere'), join(folder, '.larkpin/skills/whole'));
  symlinkSync(join(folder, '.larkpin'), join(folder, '.agents'));
  expect((await findRepositoryDefinitions(folder)).skills).toEqual([skill('good')]);
});

test('the first fifty skills leave no room for commands', async () => {
  // Counting from 10 gives every name two digits, so the text order of the scan matches the number
  // order and the cut falls after s59.
  const names = Array.from({ length: 60 }, (_, index) => skill(`s${index + 10}`));
  put(...names, '.larkpin/commands/deploy.md');
  expect((await findRepositoryDefinitions(folder)).skills).toEqual(names.slice(0, 50));
});

test('a caller who gives up leaves the others their answer', async () => {
  put(skill('good'));
  const leaving = new AbortController();
  // Both calls start before the abort and have the same key, so they wait on one scan.
  const left = findRepositoryDefinitions(folder, leaving.signal);
  const stayed = findRepositoryDefinitions(folder);
  leaving.abort(new Error('gone'));
  await expect(left).rejects.toThrow('gone');
  expect((await stayed).skills).toEqual([skill('good')]);
});

test("a person's own names come from both their folders, which may be links", async () => {
  put('dotfiles/skills/tidy/SKILL.md', 'dotfiles/commands/Tidy.md', 'dotfiles/commands/git/push.md');
  put(skill('TIDY', '.agents'), skill('plan', '.agents'), '.agents/commands/never.md');
  symlinkSync(join(folder, 'dotfiles'), join(folder, '.larkpin'));
  // Tidy.md and TIDY give way to the earlier tidy, whose spelling is kept.
  expect(await personSkillNames(folder)).toEqual(['tidy', 'git:push', 'plan']);
});
