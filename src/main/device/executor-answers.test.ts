/*
 * Tests how the app answers executors about folder grants, settlements, command and write holds,
 * Bypass, local runs, and worktree and desktop requests. Each test starts with a fresh app in
 * which the executor of `ADA` is open in window 1. `ask` sends one request and returns its answer,
 * while `say` delivers a message whose effects are then read from `posted` or from the host.
 * Shares, people and `facts` are changed between requests, because an answer has to follow what
 * holds at that moment.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { CommandHold, GrantRecord, ToExecutor } from '../../executor/contract/messages.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { HELD_POLICY } from '../../policy/policy-views.ts';
import { ADA, ask, BEN, createDeviceApp, type DeviceApp, holdId } from './testing/device-app.ts';

type Executor = Awaited<ReturnType<DeviceApp['open']>>;
let app: DeviceApp;
let ada: Executor;
beforeEach(async () => {
  app = createDeviceApp();
  ada = await app.open(1, ADA);
});

type AnswerOf<Kind> = Extract<ToExecutor, { kind: Kind }>;
/**
 * Without a folder the field is left out altogether, and the answer is then about the
 * conversation's first folder.
 */
const grantOf = (executor: Executor, folder?: string) =>
  (ask(executor, { kind: 'grant', id: 1, sessionId: 'c1', ...(folder && { folder }) }) as AnswerOf<'grant'>)
    .grant;
/**
 * Takes unknown values so that a test can also hand in a malformed record.
 */
const settle = (executor: Executor, ...used: unknown[]) =>
  (
    ask(executor, {
      kind: 'settlement',
      id: 1,
      sessionId: 'c1',
      used: used as GrantRecord[],
    }) as AnswerOf<'settlement'>
  ).settlement;
const command = (executor: Executor, hold?: object) =>
  (
    ask(executor, {
      kind: 'commands',
      id: 1,
      ...(hold && { hold: hold as CommandHold }),
    }) as AnswerOf<'commands'>
  ).commands;
/**
 * A true answer also takes the hold, which lasts until `command-done` names its id, so it affects
 * the later steps of a test.
 */
const write = (executor: Executor, id: string, root: string) =>
  (ask(executor, { kind: 'write-hold', id: 1, hold: { id, root } }) as AnswerOf<'write-hold'>).held;

/**
 * The message is matched in part, but `toEqual` still fails on any further defined field.
 */
const revoked = { error: expect.stringContaining('stopped sharing'), code: 'no_grant' };

describe('folders of a conversation', () => {
  test('are those of all windows of the person, the earliest first, under names that differ', () => {
    app.people.set(2, ADA);
    // Both windows share /x/notes, which counts as one folder and comes before /y/Notes, since 5
    // and 7 are earlier than 9. The share granted at 1 is the earliest of all but belongs to c2,
    // so it must not show up.
    app.share(1, 'c1', { root: '/x/notes', grantedAt: 5 });
    app.share(1, 'c1', { root: '/y/Notes', grantedAt: 9, filesOnly: true });
    app.share(2, 'c1', { root: '/x/notes', grantedAt: 7, linkedGit: { gitDir: '/g', commonDir: '/c' } });
    app.share(2, 'c2', { root: '/elsewhere', grantedAt: 1 });

    // Both grants of the first folder are listed, but not the linked git folders, which only the
    // grant of window 2 carries. `Notes` differs from `notes` only in case, so the later folder
    // gets a number.
    expect(grantOf(ada)).toEqual({
      root: '/x/notes',
      grants: ['1-/x/notes', '2-/x/notes'],
      copy: true,
      everGranted: ['/home/ada/notes'],
      folder: 'notes',
      folders: ['notes', 'Notes-2'],
    });
    expect(grantOf(ada, 'Notes-2')).toMatchObject({ root: '/y/Notes', filesOnly: true });
    // Names are matched with their case, and the message lists the added folders without the first
    // one.
    expect(grantOf(ada, 'notes-2')).toEqual({
      code: 'no_folder',
      error: 'No folder named @notes-2 is shared with this conversation. Its added folders: @Notes-2.',
    });
    expect(app.host.folderRoot(1, 'c1')).toBe('/x/notes');
    // The folder shared for files only yields no root here, though `folderNames` still lists it.
    expect(app.host.folderRoot(1, 'c1', 'Notes-2')).toBeNull();
    expect(app.host.folderNames(2, 'c1')).toEqual(['notes', 'Notes-2']);
  });

  test('carry the rules that hold at this moment', () => {
    app.share(1, 'c1', { root: '/a' });
    app.facts.trusted['/a'] = { trustedHooks: 'h1' };
    expect(grantOf(ada)).toMatchObject({ trusted: true, trustedHooks: 'h1' });
    // Nothing is shared anew between the two asks; the second answer differs only because trust
    // and policy did.
    app.facts.trusted = {};
    app.facts.policy = HELD_POLICY;
    const now = grantOf(ada);
    expect(now).toMatchObject({ repositoryHooksOff: true, mcp: { unread: true, off: true } });
    expect(now).not.toHaveProperty('trusted');
  });

  test("are nobody else's: an executor reads, settles and releases only for its own person", async () => {
    app.share(1, 'c1', { root: '/a' });
    const ben = await app.open(2, BEN);
    expect(grantOf(ben)).toMatchObject({ code: 'no_grant' });
    // The record is valid for the person it was given to, yet it settles nothing for another one.
    expect(settle(ben, grantOf(ada))).toEqual(revoked);
    expect(write(ada, holdId(1), '/a')).toBe(true);
    // The id is right but the executor is not the one that took the hold, so the folder stays in
    // use. A write hold counts for `commandRunningIn` too.
    ben.say({ kind: 'command-done', id: holdId(1) });
    expect(app.host.commandRunningIn('/a')).toBe(true);
    expect(ask(ben, { kind: 'sign', id: 1, nonce: 'n'.repeat(43) })).toMatchObject({
      signature: `${BEN} signed ${'n'.repeat(43)}`,
    });
    // At 24 characters this nonce has a permitted length, so it is the line break, spaces and
    // comma that leave it unsigned.
    expect(ask(ben, { kind: 'sign', id: 1, nonce: 'two\nlines, and a purpose' })).toMatchObject({
      signature: null,
    });
  });
});

describe('a result leaves the computer', () => {
  test('while one grant stands under which all of it was read', () => {
    app.people.set(2, ADA);
    for (const owner of [1, 2]) app.share(owner, 'c1', { root: '/a' });
    // This record names the grants of both windows, so it outlasts the loss of either one.
    const both = grantOf(ada);
    app.unshare(1);
    expect(settle(ada, both)).toEqual({ ok: true });
    // The second record rests on the withdrawn grant of window 1 alone, and one such record fails
    // the whole settlement.
    expect(settle(ada, both, { ...both, grants: ['1-/a'] })).toEqual(revoked);
    expect(settle(ada)).toEqual({ ok: true });
    app.unshare(2);
    // With no grant left, even a result that read nothing is held back, though the same empty
    // settlement passed two steps before.
    expect([settle(ada, both), settle(ada)]).toEqual([revoked, revoked]);
    expect(settle(ada, { root: 7 })).toEqual(revoked);
  });

  test('while the folder is trusted as it was where that mattered', () => {
    app.share(1, 'c1', { root: '/a' });
    app.facts.trusted['/a'] = { trustedHooks: 'h1', trustedMcp: 'm1' };
    const { root, grants, trustedHooks, trustedMcp } = grantOf(ada) as GrantRecord;
    // Names only the trust in hooks, so only a change from h1 to h2 can revoke it. The same change
    // leaves a record that names m1, or no trust at all, standing.
    const byHooks = { root, grants, trusted: true, trustedHooks };
    expect(settle(ada, byHooks)).toEqual({ ok: true });
    app.facts.trusted['/a'] = { trustedHooks: 'h2', trustedMcp: 'm1' };
    expect(settle(ada, byHooks)).toEqual(revoked);
    expect(settle(ada, { root, grants, trusted: true, trustedMcp })).toEqual({ ok: true });
    expect(settle(ada, { root, grants })).toEqual({ ok: true });
  });
});

describe('commands and writes', () => {
  test('share a folder only with other commands, in whichever executor they are', async () => {
    const ben = await app.open(2, BEN);
    // The hold covers /a and the added /b. The next command works in /b/deep, inside that hold,
    // and is let in because both are commands.
    expect(command(ada, { id: holdId(1), root: '/a', added: ['/b'] })).toBe('on');
    expect(command(ben, { id: holdId(2), root: '/b/deep' })).toBe('on');
    expect(write(ben, holdId(3), '/b')).toBe(false);
    // /a-side begins with the same letters as /a but is not inside it, so paths have to be
    // compared by whole folder names.
    expect(write(ben, holdId(3), '/a-side')).toBe(true);
    expect(command(ada, { id: holdId(4), root: '/a-side/x' })).toBe('busy');
    // The write hold on /a-side also blocks a second write below it, until its owner releases it
    // in the next step.
    expect(write(ada, holdId(4), '/a-side/x')).toBe(false);
    ben.say({ kind: 'command-done', id: holdId(3) });
    expect(write(ada, holdId(4), '/a-side/x')).toBe(true);
    // No hold covers /files; writing that `writingIn` reports is enough to turn away both a
    // command and a write.
    app.facts.writingIn = root => root === '/files';
    expect([command(ada, { id: holdId(5), root: '/files' }), write(ada, holdId(5), '/files')]).toEqual([
      'busy',
      false,
    ]);
  });

  const outside = { id: holdId(9), root: '/a', outside: true };
  // Each row gives a policy, a hold and the expected answer. A command typed by the person needs
  // no `by`, while the policy in the last row overrules even the person's approval.
  test.each<[string, DevicePolicy, object | undefined, string]>([
    ['by nobody', {}, outside, 'outside-unapproved'],
    ['by the person', {}, { ...outside, by: 'person' }, 'on'],
    ['by Bypass', {}, { ...outside, by: 'bypass' }, 'on'],
    ['by a Bypass that is forbidden', { bypass: 'off' }, { ...outside, by: 'bypass' }, 'outside-bypass-off'],
    ['by typing it', {}, { ...outside, local: true }, 'on'],
    ['where none may', { outsideSandbox: 'off' }, { ...outside, by: 'person' }, 'outside-off'],
  ])('a command outside the sandbox, approved %s', (_, policy, hold, answer) => {
    app.facts.policy = policy;
    expect(command(ada, hold)).toBe(answer);
    // A refused command must not leave a hold behind that keeps the folder in use.
    expect(app.host.commandRunningIn('/a')).toBe(answer === 'on');
    // Commands being off outranks the other reasons, so rows refused for their approval now answer
    // 'off' as well.
    app.facts.commands = 'off';
    expect(command(ada, { ...hold, id: holdId(8) })).toBe('off');
  });
});

describe('Bypass', () => {
  const byBypass = { id: holdId(1), root: '/a', outside: true, by: 'bypass' };

  test('ends with the person who had it, and stops only what it let run', () => {
    // `bypassAsked` returns what `requestBypass` has to be given back, which ties the request to
    // the moment of the ask.
    expect(app.host.requestBypass(1, app.host.bypassAsked(1))).toBe(true);
    expect(command(ada, byBypass)).toBe('on');
    expect(command(ada, { id: holdId(2), root: '/a' })).toBe('on');
    app.host.turnOffBypass(1);
    // Command 2 runs without Bypass. A stop sent for it after this one would be the last message
    // and fail the test.
    expect(ada.posted.at(-1)).toEqual({ kind: 'stop-command', id: holdId(1) });
    // The table above lets the same claim through, so it is the turning off before it that makes
    // the difference here.
    expect(command(ada, { ...byBypass, id: holdId(3) })).toBe('outside-bypass-left');
  });

  test('is not turned on by an ask that the person took back meanwhile', () => {
    const asked = app.host.bypassAsked(1);
    // The change of principal makes the earlier ask stale for good; a fresh ask succeeds right
    // afterwards.
    app.host.principalChanged(ADA, null);
    expect(app.host.requestBypass(1, asked)).toBe(false);
    expect(app.host.requestBypass(1, app.host.bypassAsked(1))).toBe(true);
    app.facts.policy = { bypass: 'off' };
    expect(app.host.requestBypass(1, app.host.bypassAsked(1))).toBe(false);
  });
});

test("the person's own command runs in their executor while that is connected, and can be stopped", async () => {
  const stop = new AbortController();
  // Not awaited yet, because the run ends only with the result that the executor sends further
  // down.
  const run = app.host.runLocal(1, 'c1', { cmd: ['ls'] }, stop.signal);
  expect(ada.posted.at(-1)).toEqual({ kind: 'local-run', id: 1, sessionId: 'c1', args: { cmd: ['ls'] } });
  stop.abort();
  expect(ada.posted.at(-1)).toEqual({ kind: 'local-stop', id: 1 });
  ada.say({ kind: 'local-result', id: 1, envelope: { ok: false, cancelled: true } });
  expect(await run).toEqual({ ok: false, cancelled: true });

  // The signal is already aborted, so the run ends as cancelled without reaching the executor.
  expect(await app.host.runLocal(1, 'c1', {}, stop.signal)).toMatchObject({ cancelled: true });
  // The executor is still there but no longer connected, which is enough to refuse a run.
  ada.say({ kind: 'status', status: 'error' });
  expect(await app.host.runLocal(1, 'c1', {}, new AbortController().signal)).toMatchObject({
    code: 'device_off',
  });
  // The fixed count shows that the two runs turned away above posted nothing.
  expect(ada.posted).toHaveLength(3);
});

describe('worktree and desktop requests', () => {
  const answers = async (executor: Executor, kind: string) => {
    // These answers are posted after awaited work, so one turn of the event loop has to pass
    // before `posted` is read.
    await new Promise(resolve => setImmediate(resolve));
    return executor.posted.filter(message => (message as ToExecutor).kind === kind);
  };
  const enter = { kind: 'worktree', sessionId: 'c1', request: { action: 'enter' } } as const;

  test('say what this computer does not offer', async () => {
    ada.say({ ...enter, id: 1 });
    ada.say({ kind: 'desktop', id: 2, request: { op: 'list_windows' } });
    expect(await answers(ada, 'worktree')).toEqual([
      expect.objectContaining({ answer: expect.objectContaining({ unsupported: true }) }),
    ]);
    expect(await answers(ada, 'desktop')).toEqual([
      expect.objectContaining({ answer: expect.objectContaining({ code: 'off' }) }),
    ]);
    expect(ask(ada, { kind: 'desktop-state', id: 3 })).toMatchObject({ state: { state: 'off' } });
  });

  test('move a conversation once at a time, and end with their call or their executor', async () => {
    const signals: AbortSignal[] = [];
    const moved = createDeviceApp({
      // Stands in for the real mover: 'origin' fails at once, and any other action stays open
      // until its signal aborts. Requests turned away earlier never get here, so `signals` holds
      // those of ids 1, 3 and 5, in that order.
      worktrees: (_principal, _sessionId, _primary, { action }, signal) => {
        signals.push(signal);
        if (action === 'origin') return Promise.reject(new Error('x'));
        return new Promise(resolve => signal.addEventListener('abort', () => resolve({ ok: true })));
      },
    });
    const executor = await moved.open(1, ADA);
    executor.say({ ...enter, id: 1 });
    executor.say({ ...enter, id: 2, request: { action: 'exit', leave: 'keep' } });
    executor.say({ ...enter, id: 3, request: { action: 'origin' } });
    executor.say({ ...enter, id: 4, request: { action: 'release', child: 'other~1' } });
    executor.say({ ...enter, id: 5, request: { action: 'release', child: 'c1~1' } });
    // Id 2 is busy because id 1 is still moving c1, and id 4 names a child of another
    // conversation. Both are refused before id 3 has failed, hence the order. Ids 1 and 5 are
    // still open.
    expect(await answers(executor, 'worktree')).toMatchObject([
      { id: 2, answer: { code: 'busy' } },
      { id: 4, answer: { error: 'invalid worktree arguments' } },
      { id: 3, answer: { error: /could not move/ } },
    ]);
    executor.say({ kind: 'worktree-cancel', id: 1 });
    expect(await answers(executor, 'worktree')).toHaveLength(4);
    // Only id 1 was called off. The signal of id 3 stays unaborted because that request had
    // already ended.
    expect(signals.map(({ aborted }) => aborted)).toEqual([true, false, false]);
    executor.end(1);
    expect(signals.at(-1)!.aborted).toBe(true);
    // The end of the executor aborts id 5, but its answer is not posted any more, so the count
    // stays at four.
    expect(await answers(executor, 'worktree')).toHaveLength(4);
  });
});
