/*
 * Tests how a call finds the folder it works in, and how that choice is tested again before
 * something changes. A fresh set of services with the folders work, lib and docs is built for each
 * test, and changing a record in services.main.shared changes what the next question about that
 * folder is answered. Resolving a folder leaves a record in ctx.used, which the later checks read,
 * so most tests call base first. The links, renames and modes are made on the real disk.
 */
import { chmodSync, mkdirSync, readdirSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { Refusal } from './contract/envelope.ts';
import { FILES_ONLY, FOLDER_MUST_NAME, MOVED, PERSON_AREA_REFUSAL } from './contract/refusal-texts.ts';
import type { OpContext } from './operation.ts';
import { createTestServices, type TestServices } from './testing/test-services.ts';

const SESSION = 'conversation-1';
let services: TestServices;
let ctx: OpContext;
beforeEach(() => {
  services = createTestServices(['work', 'lib', 'docs']);
  // A call context gathers the folders used in it, so one kept from an earlier test would bring
  // foreign records into stillGranted.
  ctx = services.call();
});
afterEach(() => services.remove());

/**
 * Hands out the stored record itself, so assigning to its fields plays a change made while a call
 * is running.
 */
const shared = (name: string) => services.main.shared.get(name)!;
const base = (area: unknown, folder?: unknown) => services.folders.base(ctx, SESSION, area, folder);

/** The refusal's sentence and code. */
async function refusal(work: Promise<unknown>): Promise<(string | undefined)[]> {
  // Success becomes a plain string, which is no Refusal and is thrown below. So a call that
  // wrongly succeeds fails the test, as does an unexpected kind of error.
  const failure = await work.then(
    () => 'not refused',
    (error: unknown) => error,
  );
  if (!(failure instanceof Refusal)) throw failure;
  // The code is undefined for refusals raised without one, such as an unknown area.
  return [failure.envelope.error, failure.envelope.code];
}

describe('the folder a call works in', () => {
  test.each([
    ['a checkpoint in a named folder', 'checkpoints', 'lib'],
    ['an empty name', 'root', ''],
    ['a name that is no text', 'root', 7],
  ])('refuses %s before asking for any folder', async (_case, area, folder) => {
    expect(await refusal(base(area, folder))).toEqual([FOLDER_MUST_NAME, 'no_folder']);
    // The arguments are judged before grantOf, so a malformed call costs no question.
    expect(services.main.asked).toEqual([]);
  });

  test('names areas it does not know, whatever they are', async () => {
    expect(await refusal(base(undefined))).toEqual(['unknown area: undefined', undefined]);
    // String() would throw a TypeError on this object, since its toString cannot be called; the
    // message is built with JSON instead. The next case is a name that every plain object
    // inherits, which a careless lookup would take for a known area.
    expect(await refusal(base({ toString: 1 }))).toEqual(['unknown area: {"toString":1}', undefined]);
    expect(await refusal(base('constructor'))).toEqual(['unknown area: constructor', undefined]);
  });

  test('takes the first folder by its name only from code that recorded it', async () => {
    // work is the first of the shared folders, so its name is refused unless grantName is set,
    // while lib may be named freely.
    expect((await refusal(base('root', 'work')))[1]).toBe('no_folder');
    const again = services.folders.base(ctx, SESSION, 'root', 'work', { grantName: true });
    expect(await again).toBe(shared('work').root);
    expect(await base('root', 'lib')).toBe(shared('lib').root);
  });

  test('is refused once it has moved on disk, and so are its checkpoints', async () => {
    renameSync(shared('work').root, `${shared('work').root}-elsewhere`);
    expect(await refusal(base('root'))).toEqual([MOVED, 'no_grant']);
    // An own area is reached through the grant of the shared folder, so it is refused with that
    // folder although its own place did not move.
    expect(await refusal(base('checkpoints'))).toEqual([MOVED, 'no_grant']);
  });

  test('keeps of the trust in it only what the operation relies on', async () => {
    Object.assign(shared('work'), { trusted: true, trustedMcp: 'm', trustedPermissions: 'p' });
    await base('root');
    await services.folders.base(ctx, SESSION, 'root', undefined, {
      trustDependent: true,
      reliesOn: ['trustedPermissions'],
    });
    // The two base calls left one record each, in order. The first drops trusted altogether; the
    // second keeps it along with the digest named in reliesOn, and drops the other digest.
    const [plain, trusting] = ctx.used;
    expect(plain).not.toHaveProperty('trusted');
    expect(trusting).toMatchObject({ trusted: true, trustedPermissions: 'p' });
    expect(trusting).not.toHaveProperty('trustedMcp');
  });
});

describe("the app's own folders for a conversation", () => {
  test('are made private, tightened when open, and refused when a link has their place', async () => {
    const skills = await base('skills');
    expect(skills.startsWith(services.sessionsDir)).toBe(true);
    // The mask takes off the file type bits that stat also reports, leaving the permissions.
    expect(statSync(skills).mode & 0o777).toBe(0o700);

    chmodSync(skills, 0o755);
    expect(await base('skills')).toBe(skills);
    expect(statSync(skills).mode & 0o777).toBe(0o700);

    // The link leads to the very folder that was there before, with the same content, and is
    // refused all the same: the place counts, not what is found through it.
    const conversation = dirname(skills);
    renameSync(conversation, `${conversation}-aside`);
    symlinkSync(`${conversation}-aside`, conversation);
    expect(await refusal(base('skills'))).toEqual([
      "The conversation's skills folder is not where this app keeps it, so nothing was changed.",
      'outside_grant',
    ]);
  });

  test('are one for each shared folder', async () => {
    const first = await base('checkpoints');
    // The conversation stays the same and only the root differs, which is enough to give another
    // checkpoints folder.
    shared('work').root = shared('lib').root;
    expect(await base('checkpoints')).not.toBe(first);
  });
});

describe("a person's own definitions", () => {
  // Sets the path on the shared context, where it stays. The first expectation below must
  // therefore run before any readSkill call, while no path is set.
  const readSkill = () => {
    ctx.personPath = 'skills/review/SKILL.md';
    return base('person_agents');
  };

  test('need a path that passed, a shared folder and an existing place without links', async () => {
    expect(await refusal(base('person_agents'))).toEqual([PERSON_AREA_REFUSAL, undefined]);
    expect(await refusal(readSkill())).toEqual([PERSON_AREA_REFUSAL, 'outside_grant']);

    const skills = join(services.home, '.agents', 'skills');
    mkdirSync(join(skills, 'real'), { recursive: true });
    // The review folder does not exist yet, and a missing entry on the path is no reason to
    // refuse; a link there is, even one that stays inside the skills folder.
    expect(await readSkill()).toBe(join(services.home, '.agents'));
    symlinkSync('real', join(skills, 'review'));
    expect(await refusal(readSkill())).toEqual([PERSON_AREA_REFUSAL, 'outside_grant']);

    services.main.shared.clear();
    // The link is still in place, yet the code is no_grant: the shared folder is asked for before
    // the person's folder is looked at.
    expect((await refusal(readSkill()))[1]).toBe('no_grant');
  });
});

describe("a path that begins with a folder's name", () => {
  // inFirstFolder reads the latest record in ctx.used, so base has to run just before it.
  const place = async (path: unknown, options?: { asWritten?: boolean }) => {
    const root = await base('root');
    return services.folders.inFirstFolder(ctx, { area: 'root' }, root, path, options);
  };

  test('means that folder, unless the first folder has an entry of that name', async () => {
    expect(await place('work/src/a.ts')).toBe('src/a.ts');
    // Names match without regard to case: Lib is taken for the added folder lib, and the sentence
    // gives the path to use instead. With asWritten the path comes back untouched.
    expect(await refusal(place('Lib/a.ts'))).toEqual([
      expect.stringContaining('so this path is @lib/a.ts. Nothing was read or changed.'),
      'no_folder',
    ]);
    expect(await place('Lib/a.ts', { asWritten: true })).toBe('Lib/a.ts');
    // Once work has an entry called lib, the same beginning means that entry.
    mkdirSync(join(shared('work').root, 'lib'));
    expect(await place('lib/a.ts')).toBe('lib/a.ts');
  });
});

describe('just before a call acts', () => {
  test('each folder is asked for once, and any change of it refuses', async () => {
    await base('root');
    await base('skills');
    await base('root', 'lib');
    // Three records exist by now, but root and skills share the root of work, so two questions are
    // expected. Clearing the list leaves out those that base asked.
    services.main.asked = [];
    await services.folders.stillGranted(ctx, SESSION);
    expect(services.main.asked).toEqual(['grant work', 'grant lib']);

    // The root is unchanged here; having no grant id in common with the record is enough to
    // refuse.
    shared('lib').grants = ['another grant'];
    expect(await refusal(services.folders.stillGranted(ctx, SESSION))).toEqual([MOVED, 'no_grant']);
    services.main.shared.delete('lib');
    expect((await refusal(services.folders.stillGranted(ctx, SESSION)))[1]).toBe('no_folder');
  });

  test('a call cancelled while the folder was asked for changes nothing', async () => {
    const abandoned = new AbortController();
    ctx = services.call(abandoned.signal);
    await base('root');
    const check = services.folders.stillGranted(ctx, SESSION);
    // The check has already passed its first look at the signal and is waiting for an answer, so
    // only the second look, after the loop, can notice this.
    abandoned.abort();
    expect(await refusal(check)).toEqual(['the call was cancelled, so nothing was changed', undefined]);
  });

  test('commands also need a folder that takes them, and the trust they were started under', async () => {
    await base('root');
    const checks = (): Promise<void> => services.folders.stillGranted(ctx, SESSION, { command: true });
    await checks();

    ctx.folderOwned = { root: shared('work').root, digest: 'hooks-1', of: 'hooks' };
    shared('work').trustedHooks = 'hooks-1';
    await checks();
    shared('work').trustedHooks = 'hooks-2';
    expect((await refusal(checks()))[1]).toBe('folder_hooks_untrusted');
    // The digest still differs as well, so this also shows that switched-off hooks are reported
    // before untrusted ones.
    shared('work').repositoryHooksOff = true;
    expect((await refusal(checks()))[1]).toBe('repository_hooks_off');
    // The switch for hooks stays on but has no say over an MCP server, which is judged by
    // trustedMcp alone.
    ctx.folderOwned = { root: shared('work').root, digest: 'mcp-1', of: 'mcp' };
    expect((await refusal(checks()))[1]).toBe('folder_mcp_untrusted');

    // A refusal over folderOwned would come first and hide the one over the server.
    delete ctx.folderOwned;
    const server = { name: 'notes', scope: 'project', command: 'notes', args: [], env: {} } as const;
    ctx.mcpServer = { root: shared('work').root, server };
    await checks();
    ctx.companyMcp = 'off';
    expect((await refusal(checks()))[1]).toBe('mcp_forbidden');
    // The server is still forbidden, but a folder for files only is refused before anything else
    // is considered.
    shared('work').filesOnly = true;
    expect(await refusal(checks())).toEqual([FILES_ONLY, 'files_only']);
  });

  test('added folders leave out what is for files only or gone', async () => {
    await base('root');
    shared('lib').filesOnly = true;
    expect(await services.folders.addedRootsFor(ctx, SESSION)).toEqual([shared('docs').root]);
    // The added folder is recorded behind the first one, so a later stillGranted tests it too.
    expect(ctx.used.map(grant => grant.folder)).toEqual(['work', 'docs']);
    expect(ctx.added).toEqual([shared('docs').root]);
  });
});

describe('making folders', () => {
  test('checks before every single one, and stops where the check refuses', async () => {
    const root = shared('work').root;
    let checks = 0;
    await services.folders.mkdirChecked(join(root, 'a/b/c'), async () => void checks++);
    // One check each for a, a/b and a/b/c.
    expect(checks).toBe(3);

    const revoked = services.folders.mkdirChecked(join(root, 'd/e'), async () => {
      // The first check passes and d is made; the second sees d and throws. Folders made before a
      // refusal stay, so d is left behind, empty.
      if (readdirSync(root).includes('d')) throw new Error('revoked');
    });
    await expect(revoked).rejects.toThrow('revoked');
    expect(readdirSync(join(root, 'd'))).toEqual([]);
  });

  // In the first case nothing is missing, so no folder is made and the closing directory test
  // fails; in the second the file stands where a parent should be.
  test.each(['file', 'file/below'])('fails at a file in the way: %s', async path => {
    const root = shared('work').root;
    writeFileSync(join(root, 'file'), '');
    const made = services.folders.mkdirChecked(join(root, path), async () => {});
    await expect(made).rejects.toMatchObject({ code: 'ENOTDIR' });
  });
});
