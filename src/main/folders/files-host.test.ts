/*
 * Runs the files host over real temporary folders, with a scripted files server in place of a
 * running one. Each test builds its own host through `createHost` and sets a person for a window
 * before that window shares folders. The `told` object works both ways: the host reads its policy,
 * stat and server answers from it, and writes the window states, primary folders and remembered
 * folders back into it. Tests replace its members halfway through, so that a change of person,
 * policy or folder lands exactly while the host is waiting.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { FilesState } from '../../bridge/files/contract.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { statIdentified } from '../../policy/path-verdict.ts';
import { HELD_POLICY } from '../../policy/policy-views.ts';
import { createFilesHost, noFolderBranches } from './files-host.ts';
import type { GrantWish } from './files-host-contract.ts';
import type { FilesChild } from './files-server/files-child.ts';

/**
 * Each of these stands for one person. Joined with a conversation id and a blank between, it forms
 * the key under which `told.remembered` is looked up.
 */
const ADA = '1:1:1';
const BEN = '2:1:1';
/**
 * `share`, `names` and `request` use the first conversation unless told otherwise. A sub-agent's
 * conversation is built from it by adding `~helper`.
 */
const [FIRST, SECOND] = ['a'.repeat(32), 'b'.repeat(32)];

let home = '';
beforeEach(() => {
  // The host stores real paths, and the temporary directory can itself lie behind a symbolic link.
  // Without resolving it here, comparisons with `folder(...)` would fail on such a machine.
  home = realpathSync(mkdtempSync(path.join(tmpdir(), 'larkpin-files-host-')));
});
afterEach(() => rmSync(home, { recursive: true }));

/**
 * Can be called again for a folder that exists, so tests use it both to create a folder and to
 * spell its path.
 */
function folder(name: string): string {
  mkdirSync(path.join(home, name), { recursive: true });
  return path.join(home, name);
}

/** A host over real folders, whose files server answers `answer` for any tool and always has the granted folders. */
function createHost({ everGrantedBefore = { roots: [] as string[], complete: true } } = {}) {
  // The host reaches these members through functions that read them at each call, so a test can
  // swap one after the host is built.
  const told = {
    policy: {} as DevicePolicy,
    primary: [] as string[],
    /** What each conversation would get back. */
    remembered: new Map<string, string[]>(),
    states: new Map<number, FilesState>(),
    saves: true,
    answer: async (_args: Record<string, unknown>) => 'nothing',
    stat: statIdentified,
    /** Runs while the files server takes up a change. */
    follow: async () => {},
  };
  let ids = 0;
  const host = createFilesHost({
    policy: () => told.policy,
    everGrantedBefore: () => everGrantedBefore,
    onEverGranted: () => told.saves,
    branches: noFolderBranches,
    spawn: async (roots): Promise<FilesChild> => ({
      pid: 1,
      async callTool(name, args) {
        // The first line is a heading, which the host drops before it compares. The rest is read
        // from `roots()` at the time of the call, so the server is in step at the first look after
        // each change. A URL's pathname stays percent-encoded, so test folders need plain names.
        const text =
          name === 'list_allowed_directories'
            ? ['Allowed:', ...roots().map(({ uri }) => new URL(uri).pathname)].join('\n')
            : await told.answer(args);
        return { content: [{ type: 'text', text }], isError: false };
      },
      rootsChanged: () => told.follow(),
      close: async () => {},
      onExit() {},
    }),
    realpath,
    // Wrapped, because the host takes `stat` out of its dependencies once; handing over
    // `told.stat` itself would pin the first function.
    stat: place => told.stat(place),
    // Ids count up in hexadecimal, padded to 32 characters: the first ends in 1, the sixteenth in
    // 10. No two grants of one host share an id.
    randomId: () => (++ids).toString(16).padStart(32, '0'),
    pathToFileUrl: place => pathToFileURL(place).href,
    commandRunningIn: () => false,
    // Appends, so the order and number of primary folders recorded can be checked, while the
    // remembered folders below are replaced as a whole.
    onPrimaryFolder: (_principal, _session, root) => void told.primary.push(path.basename(root)),
    onSessionFolders: (principal, session, folders) =>
      void told.remembered.set(
        `${principal} ${session}`,
        folders.map(({ root }) => path.basename(root)),
      ),
    onChange: (owner, state) => void told.states.set(owner, state),
    log() {},
  });
  // The wish is spread last, so a test can override the window, the conversation or the folder
  // itself.
  const share = (name: string, wish: Partial<GrantWish> = {}) =>
    host.addGrant({ owner: 1, sessionId: FIRST, folder: folder(name), ...wish });
  const names = (owner: number, session = FIRST) =>
    (host.sessionGrants(owner).get(session) ?? []).map(({ name }) => name);
  return { host, told, share, names };
}

describe('granting', () => {
  test('two people with the same folder see only their own conversations', async () => {
    const { host, told, share } = createHost();
    await host.setPrincipal(1, ADA);
    await host.setPrincipal(2, BEN);
    await share('app');
    await share('app', { owner: 2, sessionId: SECOND });

    expect(told.states.get(1)?.grants.map(({ sessionId }) => sessionId)).toEqual([FIRST]);
    expect(told.states.get(2)?.grants.map(({ sessionId }) => sessionId)).toEqual([SECOND]);
    // Ada has the folder in her first conversation, so from her second one it is open elsewhere.
    // Ben's only grant is in the second conversation itself, and Ada's does not count for him.
    expect(host.folderOpenElsewhere(1, SECOND, folder('app'))).toBe(true);
    expect(host.folderOpenElsewhere(2, SECOND, folder('app'))).toBe(false);

    // Window 1 loses its grants with the change of person. Window 2 keeps its own, although both
    // windows now belong to Ben.
    await host.setPrincipal(1, BEN);
    expect(told.states.get(1)?.grants).toEqual([]);
    expect(host.sessionGrants(2).size).toBe(1);
  });

  test('a person or document that changed while the folder was looked at gets nothing', async () => {
    const { host, told, share } = createHost();
    await host.setPrincipal(1, ADA);
    // The first change ends with the same person it began with, so comparing names would miss it;
    // only the generation tells. Dropping the window comes last because a closed window stays
    // closed, which the end of the test checks by setting a person again.
    const changes = [
      async () => {
        await host.setPrincipal(1, BEN);
        await host.setPrincipal(1, ADA);
      },
      async () => host.documentChanged(1),
      async () => host.dropOwner(1),
    ];
    for (const change of changes) {
      // The stat runs after `addGrant` has noted the generations and before the grant is stored,
      // which is the gap under test.
      told.stat = async place => {
        await change();
        return statIdentified(place);
      };
      expect(await share('app')).toBeNull();
    }
    expect(host.sessionGrants(1).size).toBe(0);
    told.stat = statIdentified;
    await host.setPrincipal(1, ADA);
    expect([await share('app'), host.principalOf(1)]).toEqual([null, null]);
  });

  test('the same folder is granted once, by its real path, and a conversation takes so many folders', async () => {
    const { host, share } = createHost();
    await host.setPrincipal(1, ADA);
    await host.setPrincipal(2, ADA);
    const grant = await share('app');
    symlinkSync(folder('app'), path.join(home, 'link'));
    expect(await host.addGrant({ owner: 1, sessionId: FIRST, folder: path.join(home, 'link') })).toEqual(
      grant,
    );
    // A files-only wish does not match the ordinary grant of the same folder, and it needs a
    // conversation without folders, so it is refused.
    expect(await share('app', { filesOnly: true })).toBeNull();
    expect(await share('other', { owner: 2 })).toBeNull();
    // The first folder does not count as an added one: 16 more fit beside it, and with 17
    // different roots the next is refused.
    for (let n = 1; n <= 16; n++) expect(await share(`added-${n}`)).not.toBeNull();
    expect(await share('one-more')).toBeNull();

    expect(await share('cloud', { sessionId: SECOND, filesOnly: true })).toMatchObject({ filesOnly: true });
    expect(await share('app', { sessionId: SECOND })).toBeNull();
    // Asked in a conversation that has no folders yet, so the refusal comes from the folder and
    // not from the limit.
    expect(await share('.ssh', { sessionId: 'c' })).toBeNull();
    expect(await host.addGrant({ owner: 1, sessionId: 'c', folder: '/' })).toBeNull();
  });

  test('a mount name never stands for another folder', async () => {
    const { host, share, names } = createHost();
    await host.setPrincipal(1, ADA);
    await share('a/src');
    const second = await share('b/src');
    expect(names(1)).toEqual(['src', 'src-2']);
    // The number 2 stays with `b/src` after its revoke. Names are compared without regard to case,
    // so `c/SRC` has to take 3, and `b/src` gets its old name back.
    host.revokeGrant(1, second!.id);
    expect((await share('c/SRC'))?.name).toBe('SRC-3');
    expect((await share('b/src'))?.name).toBe('src-2');
    // A restored name is used only if it is free: `src` belongs to `a/src`, so the folder falls
    // back to its own name, while `plans` is taken as wished.
    expect((await share('d/docs', { restore: { name: 'src' } }))?.name).toBe('docs');
    expect((await share('d/notes', { restore: { name: 'plans' } }))?.name).toBe('plans');
  });

  test('what is remembered follows the folders, and the oldest labels the conversation', async () => {
    const { host, told, share } = createHost();
    await host.setPrincipal(1, ADA);
    const primary = await share('app');
    await share('docs');
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual(['app', 'docs']);
    // Window 2 does not own the grant, so the revoke does nothing.
    host.revokeGrant(2, primary!.id);
    expect(host.sessionGrants(1).get(FIRST)).toHaveLength(2);
    host.revokeGrant(1, primary!.id);
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual(['docs']);

    await share('app', { sessionId: `${FIRST}~helper` });
    await share('app', { sessionId: SECOND });
    expect(host.revokeSessionGrants(ADA, FIRST)).toEqual([FIRST, `${FIRST}~helper`]);
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual([]);
    expect([...host.sessionGrants(1).keys()]).toEqual([SECOND]);
    // Four entries: `app` at first, `docs` when it moved up after the revoke, then `app` for the
    // helper and for the second conversation. Adding `docs` beside `app` recorded nothing.
    expect(told.primary).toEqual(['app', 'docs', 'app', 'app']);
  });

  test('folders ever granted stay known, and are complete only when all are saved', async () => {
    const { host, told, share } = createHost({ everGrantedBefore: { roots: ['/earlier'], complete: true } });
    await host.setPrincipal(1, ADA);
    told.saves = false;
    const grant = await share('app');
    host.revokeGrant(1, grant!.id);
    // The temporary directory was never granted itself; it counts because it overlaps the granted
    // `app` inside it.
    expect([host.rootGranted(home), host.rootEverGranted(home)]).toEqual([false, true]);
    expect(host.everGrantedRoots()).toEqual({ roots: ['/earlier', folder('app')], complete: false });
    // No further grant is made: asking again once saving works is enough to make the list
    // complete.
    told.saves = true;
    expect(host.everGrantedRoots().complete).toBe(true);
    const earlier = { roots: ['/earlier'], complete: false };
    expect(createHost({ everGrantedBefore: earlier }).host.everGrantedRoots()).toEqual(earlier);
  });
});

describe('moving to a separate copy', () => {
  test('the copy takes the place of the folder under a new grant, and a sub-agent gets its own', async () => {
    const { host, told, share, names } = createHost();
    await host.setPrincipal(1, ADA);
    const before = await share('app');
    await share('docs');
    const move = { from: folder('app'), to: folder('copies/app') };
    // The copy keeps the place in the order, seen below as `grantedAt` 1, so it still labels the
    // conversation ahead of `docs`. Only the id is new, and calls with the old one are answered as
    // revoked.
    const [moved] = await host.moveSessionFolder(ADA, FIRST, move);
    expect(moved?.id).not.toBe(before?.id);
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual(['app', 'docs']);
    expect(
      host
        .sessionGrants(1)
        .get(FIRST)
        ?.find(({ id }) => id === moved?.id),
    ).toMatchObject({
      root: folder('copies/app'),
      grantedAt: 1,
    });
    expect(await host.call(1, request(before!.id))).toMatchObject({ code: 'REVOKED' });

    const helper = `${FIRST}~helper`;
    // Starts from the copy, since that is the folder the first conversation holds after the move.
    const back = { from: move.to, to: folder('copies/helper') };
    // The second conversation is no sub-agent of the first, so it gets nothing. Repeating the
    // helper's request further down returns the grant it already has.
    expect(await host.shareSessionFolder(ADA, FIRST, SECOND, back)).toEqual([]);
    const shared = await host.shareSessionFolder(ADA, FIRST, helper, back);
    expect(shared).toMatchObject([{ sessionId: helper, name: 'helper' }]);
    expect(await host.shareSessionFolder(ADA, FIRST, helper, back)).toEqual(shared);
    expect(names(1)).toHaveLength(2);

    const aborted = { ...back, signal: AbortSignal.abort() };
    expect(await host.moveSessionFolder(ADA, FIRST, aborted)).toEqual([]);
    expect(await host.moveSessionFolder(BEN, FIRST, back)).toEqual([]);
  });
});

describe('the policy of the organization', () => {
  test('a refused added folder goes alone, a refused primary one takes all with it', async () => {
    const { host, told, share, names } = createHost();
    await host.setPrincipal(1, ADA);
    await share('work/app');
    await share('docs');
    told.policy = { allowedFolders: [[folder('work')]] };
    // Only folders set aside for later are returned. A refused one is gone for good, so the list
    // is empty although `docs` was removed.
    expect(await host.enforcePolicy()).toEqual([]);
    expect([names(1), told.remembered.get(`${ADA} ${FIRST}`)]).toEqual([['app'], ['app']]);
    told.policy = { allowedFolders: [[folder('docs')]] };
    await host.enforcePolicy();
    expect([names(1), told.remembered.get(`${ADA} ${FIRST}`)]).toEqual([[], []]);
  });

  test('while it is unread the folders are set aside and stay remembered, but for what it then refuses', async () => {
    const { host, told, share, names } = createHost();
    await host.setPrincipal(1, ADA);
    await share('work/app');
    await share('docs');
    await share('docs', { sessionId: SECOND });
    told.policy = HELD_POLICY;
    expect(await host.enforcePolicy()).toEqual([
      { owner: 1, sessionId: FIRST, roots: [folder('work/app'), folder('docs')] },
      { owner: 1, sessionId: SECOND, roots: [folder('docs')] },
    ]);
    expect([names(1), await share('docs')]).toEqual([[], null]);
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual(['app', 'docs']);

    // The marker shows whether the host writes this entry again. After `forgetHeld` the next
    // policy must leave it alone, while the first conversation loses `docs`, which that policy
    // refuses.
    told.remembered.set(`${ADA} ${SECOND}`, ['ended']);
    host.forgetHeld(ADA, SECOND);
    told.policy = { allowedFolders: [[folder('work')]] };
    await host.enforcePolicy();
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual(['app']);
    expect(told.remembered.get(`${ADA} ${SECOND}`)).toEqual(['ended']);
  });

  test('a folder picked just before the policy became unread comes back with the others', async () => {
    const { host, told, share } = createHost();
    await host.setPrincipal(1, ADA);
    await share('app');
    let setAside = 0;
    // Puts the plain function back first, so that the enforcement below cannot enter this one
    // again through its own sync. The policy thus turns unread while `docs` is stored but the
    // server has not yet followed.
    told.follow = async () => {
      told.follow = async () => {};
      told.policy = HELD_POLICY;
      setAside = (await host.enforcePolicy()).length;
    };
    expect([await share('docs'), setAside]).toEqual([null, 1]);
    expect(told.remembered.get(`${ADA} ${FIRST}`)).toEqual(['app', 'docs']);
  });
});

const request = (grantId: string, where?: string) => ({
  sessionId: FIRST,
  grantId,
  name: 'desktop_list_directory' as const,
  args: where === undefined ? {} : { path: where },
});

describe("the page's local-file tools", () => {
  test('answer without the path of this computer, and only for the window and conversation of the grant', async () => {
    const { host, told, share } = createHost();
    await host.setPrincipal(1, ADA);
    await host.setPrincipal(2, BEN);
    const grant = await share('app');
    folder('app/src');
    told.answer = async args => `In ${args.path}`;
    expect(await host.call(1, request(grant!.id, 'src'))).toEqual({
      ok: true,
      content: [{ type: 'text', text: 'In ./src' }],
    });
    // The first three paths do not exist on disk, yet each gets its own code: leaving the folder
    // and naming a secret are reported ahead of a missing file.
    const refusals = [
      [1, request(grant!.id, '../other'), 'OUTSIDE_GRANT'],
      [1, request(grant!.id, '.env'), 'SECRET_PATH'],
      [1, request(grant!.id, 'gone'), 'NOT_FOUND'],
      [2, request(grant!.id), 'NO_GRANT'],
      [1, { ...request(grant!.id), sessionId: SECOND }, 'NO_GRANT'],
    ] as const;
    for (const [owner, asked, code] of refusals)
      expect(await host.call(owner, asked)).toMatchObject({ code });
  });

  test('nothing is returned from a folder that was revoked or replaced while it was read', async () => {
    const { host, told, share } = createHost();
    await host.setPrincipal(1, ADA);
    await share('other');
    const grant = await share('app');
    folder('app/src');
    // The folder is swapped for a link after the path was accepted. The target is itself granted,
    // but under another grant, so the answer is still withheld.
    told.answer = async () => {
      rmSync(folder('app/src'), { recursive: true });
      symlinkSync(folder('other'), path.join(home, 'app/src'));
      return 'secret';
    };
    expect(await host.call(1, request(grant!.id, 'src'))).toMatchObject({ code: 'OUTSIDE_GRANT' });
    told.answer = async () => {
      host.revokeGrant(1, grant!.id);
      return 'secret';
    };
    expect(await host.call(1, request(grant!.id))).toMatchObject({
      code: 'REVOKED',
      error: 'That folder was revoked while it was being read, so nothing was returned.',
    });
  });
});
