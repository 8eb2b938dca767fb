/*
 * Runs the real terminal host, with its policy and typed-command code, against scripted shells,
 * device answers and settings. Every test starts with a fresh world and host, then changes fields
 * of the world, which the host's dependencies read at call time. A changed setting reaches
 * terminals that are already open only through a call such as enforcePolicy or reconcile. Outcomes
 * are read from the returned results and from what the world recorded: shells started, exits
 * pushed and sandbox modes requested.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import {
  MAX_RUNS_PER_WINDOW,
  TERMINAL_CHANNELS,
  type TerminalApproval,
  type TerminalOpenResult,
} from '../../bridge/terminal/contract.ts';
import * as refusals from '../../bridge/terminal/refusals.ts';
import type { DeviceEnvelope } from '../../executor/contract/envelope.ts';
import type { CommandsMode } from '../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { HELD_POLICY } from '../../policy/policy-views.ts';
import { PtyRefusal } from './shell-pty.ts';
import { createTerminalHost, type TerminalHost } from './terminal-host.ts';
import { POLICY_UNREAD, type TerminalGrant } from './terminal-policy.ts';

const OWNER = 7;
const PROJECT = '/home/ada/project';

let world: ReturnType<typeof createWorld>;
let host: TerminalHost;

beforeEach(() => {
  world = createWorld();
  host = createTerminalHost(world.deps);
});

/** Everything around the host, as a test sets it. */
function createWorld() {
  const state = {
    policy: {} as DevicePolicy,
    commands: 'on' as CommandsMode,
    bypass: false,
    held: false,
    grants: new Map<string, TerminalGrant>([
      ['g1', { root: PROJECT, name: 'project', filesOnly: false }],
      ['g2', { root: '/home/ada/other', name: 'other', filesOnly: false }],
      ['cloud', { root: '/home/ada/cloud', name: 'cloud', filesOnly: true }],
    ]),
    startFailure: null as Error | null,
    /** Answers commands, told whether each runs outside the sandbox. */
    answer: (_outside: boolean, _signal: AbortSignal): DeviceEnvelope | Promise<DeviceEnvelope> => ({
      ok: true,
      exit_code: 0,
    }),
  };
  // In order of opening, so that shells[0] belongs to the first terminal that started.
  const shells: ReturnType<typeof createScriptedShell>[] = [];
  const exits: { owner: number; id: string; exitCode: number | null }[] = [];
  const ran: unknown[] = [];
  const deps: Parameters<typeof createTerminalHost>[0] = {
    held: () => state.held,
    grantOf: ({ grantId }) => state.grants.get(grantId) ?? null,
    // A failure is thrown before a shell is recorded, so an empty list proves that nothing
    // started.
    spawnPty() {
      if (state.startFailure) throw state.startFailure;
      const shell = createScriptedShell();
      shells.push(shell);
      return shell.pty;
    },
    async runDevice(_owner, _sessionId, { sandbox }, signal) {
      // Recorded before the answer is awaited, so a test can see that a command has begun while it
      // still hangs.
      ran.push(sandbox);
      return state.answer(sandbox === 'outside', signal);
    },
    policy: () => state.policy,
    // Must not be null: without a principal the Bypass counts as off, whatever the state says.
    principalOf: () => '1:2:3',
    bypass: { on: () => state.bypass },
    commands: () => state.commands,
    shellName: () => 'zsh',
    send(owner, channel, push) {
      // Output pushes are ignored; the check for exitCode also narrows the type of the push.
      if (channel === TERMINAL_CHANNELS.exit && 'exitCode' in push) exits.push({ owner, ...push });
    },
    log() {},
  };
  // Object.assign returns the state object itself, so setting world.policy changes what the
  // closures above read. A spread copy would cut that link.
  return Object.assign(state, { deps, shells, exits, ran });
}

/**
 * A shell that acts only when the test tells it to. The host's listeners replace the empty ones
 * when it opens the terminal. kill stays pending until stopped is called, which lets a test look
 * at the time in between, and it fires no exit event.
 */
function createScriptedShell() {
  let print = (_text: string) => {};
  let exit = (_: { exitCode: number }) => {};
  let stopped = () => {};
  const shell = {
    paused: false,
    killed: false,
    pty: {
      onData: (listener: typeof print) => void (print = listener),
      onExit: (listener: typeof exit) => void (exit = listener),
      write() {},
      resize() {},
      pause: () => void (shell.paused = true),
      resume: () => void (shell.paused = false),
      kill() {
        shell.killed = true;
        return new Promise<void>(resolve => {
          stopped = resolve;
        });
      },
    },
    print: (chars: number) => print('x'.repeat(chars)),
    exit: (exitCode: number) => exit({ exitCode }),
    // Wrapped because kill replaces the function later; passing it directly would keep the empty
    // one.
    stopped: () => stopped(),
  };
  return shell;
}

/**
 * The session is the same for all, so a remembered approval differs only by owner and grant.
 */
function open(approval: TerminalApproval | null, { grantId = 'g1', owner = OWNER } = {}): TerminalOpenResult {
  return host.open(owner, { sessionId: 's1', grantId, cols: 80, rows: 24, approval });
}

/**
 * Counts on across tests, so that a run without an explicit id never collides with one still
 * going.
 */
let lastRun = 0;
function run(approval: TerminalApproval | null, { grantId = 'g1', runId = `run ${++lastRun}` } = {}) {
  return host.run(OWNER, { sessionId: 's1', grantId, runId, command: 'make', approval });
}

const idOf = (opened: TerminalOpenResult) => (opened.ok ? opened.id : '');

describe('a terminal opens', () => {
  const question = refusals.openQuestion('project');

  // Each case spoils one thing in a world that would otherwise allow the terminal. The changes are
  // functions because the world doesn't exist yet when this table is built.
  test.each<[string, () => unknown, object]>([
    ['without its folder', () => world.grants.clear(), refusals.NO_GRANT],
    ['while a copy of the folder is made', () => (world.held = true), refusals.COPY_STEP],
    ['before the settings are read', () => (world.policy = HELD_POLICY), POLICY_UNREAD],
    ['with commands forbidden', () => (world.policy = { commands: 'off' }), refusals.COMMANDS_POLICY],
    [
      'with some commands forbidden',
      () => (world.policy = { forbiddenCommands: [['rm']] }),
      refusals.FORBIDDEN_POLICY,
    ],
    [
      'with a list of forbidden commands that cannot be read',
      () => (world.policy = { commandRules: 'unreadable' }),
      refusals.FORBIDDEN_POLICY,
    ],
    [
      'with everything kept inside the sandbox',
      () => (world.policy = { outsideSandbox: 'off' }),
      refusals.TERMINAL_POLICY,
    ],
    ['with commands switched off', () => (world.commands = 'off'), refusals.COMMANDS_OFF],
    [
      'with a library that is not the shipped one',
      () => (world.startFailure = new PtyRefusal('No.')),
      { ok: false, code: 'UNAVAILABLE', error: 'No.' },
    ],
    ['with a shell that fails', () => (world.startFailure = new Error('ENOMEM')), refusals.START_FAILED],
  ])('not %s', (_, change, refusal) => {
    change();
    // Approved up front, so a missing yes can't be the reason for the refusal.
    expect(open('approved')).toEqual(refusal);
    expect(world.shells).toEqual([]);
  });

  test('not in a folder that is shared for files only', () => {
    expect(open('approved', { grantId: 'cloud' })).toEqual(refusals.FILES_ONLY);
  });

  test('only after a yes, which holds for its folder until the page goes', () => {
    expect(open(null)).toEqual(question);
    // The page's claim of a Bypass counts only while the host finds it switched on, and here it is
    // off.
    expect(open('bypass')).toEqual(question);
    expect(open('approved')).toMatchObject({ ok: true, shell: 'zsh', folder: 'project' });
    // Needs no new yes: the approval is remembered under owner, session and grant, which is also
    // why the other folder below still asks.
    expect(open(null).ok).toBe(true);
    expect(open(null, { grantId: 'g2' })).toEqual(refusals.openQuestion('other'));
    host.dropOwner(OWNER);
    expect(open(null)).toEqual(question);
  });

  test('four times in one window; the question comes before the limit', () => {
    for (let count = 0; count < 4; count++) expect(open('approved').ok).toBe(true);
    expect(open('approved')).toEqual(refusals.OPEN_LIMIT);
    // This window is already full, yet the unapproved folder gets its question and not the limit.
    expect(open(null, { grantId: 'g2' })).toEqual(refusals.openQuestion('other'));
    expect(open('approved', { owner: 8 }).ok).toBe(true);
  });
});

test('output waits above the high mark and flows again below the low one', () => {
  const id = idOf(open('approved'));
  const shell = world.shells[0]!;
  // Exactly at the high mark, which is not yet above it.
  shell.print(100_000);
  expect(shell.paused).toBe(false);
  shell.print(1);
  expect(shell.paused).toBe(true);
  // From another window, so it is ignored; otherwise it would empty the count and resume the
  // shell.
  host.ack(OWNER + 1, id, 100_001);
  // Leaves 100,001 − 95,001 = 5,000, which is at the low mark and not below it. The next ack makes
  // it 4,999, and output flows.
  host.ack(OWNER, id, 95_001);
  expect(shell.paused).toBe(true);
  host.ack(OWNER, id, 1);
  expect(shell.paused).toBe(false);
  // More than was sent: the count starts at nothing again, and not below it.
  host.ack(OWNER, id, 1_000_000);
  // Pauses only because the count stopped at 0. Had it fallen to 4,999 − 1,000,000 = −995,001,
  // this output would leave it far below the mark.
  shell.print(100_001);
  expect(shell.paused).toBe(true);
});

describe('a terminal ends', () => {
  test('once, with the code of its shell or with none', () => {
    const [first, second] = [idOf(open('approved')), idOf(open('approved'))];
    // The shell ends by itself, so its code is reported and the terminal forgotten; the close
    // after it finds nothing to kill or report.
    world.shells[0]!.exit(3);
    host.close(OWNER, first);
    // Without its grant the second terminal is ended by reconcile, which reports no code. The
    // shell's own exit afterwards is ignored.
    world.grants.delete('g1');
    host.reconcile(OWNER);
    world.shells[1]!.exit(0);
    expect(world.exits).toEqual([
      { owner: OWNER, id: first, exitCode: 3 },
      { owner: OWNER, id: second, exitCode: null },
    ]);
    expect(world.shells.map(({ killed }) => killed)).toEqual([false, true]);
  });

  test('and keeps its folder busy until it has stopped', async () => {
    const id = idOf(open('approved'));
    host.close(OWNER, id);
    // Folders overlap in both directions: one inside the project and one above it are busy, a
    // sibling is not.
    expect([PROJECT, `${PROJECT}/src`, '/home/ada', '/home/ada/other'].map(host.busyIn)).toEqual([
      true,
      true,
      true,
      false,
    ]);
    world.shells[0]!.stopped();
    // The host drops the entry in a later promise callback, so the result has to be waited for.
    await vi.waitFor(() => expect(host.busyIn(PROJECT)).toBe(false));
  });

  test('with the Bypass it lives on, but not when somebody approved it', () => {
    world.bypass = true;
    open('bypass');
    open('approved', { grantId: 'g2' });
    // Opened with a Bypass claim, but the yes given for this folder just before counts first, so
    // it survives the loss of the Bypass.
    open('bypass', { grantId: 'g2' });
    world.bypass = false;
    host.enforcePolicy();
    expect(world.shells.map(({ killed }) => killed)).toEqual([true, false, false]);
  });

  test('with every approval when the organization keeps commands inside the sandbox', () => {
    open('approved');
    world.policy = { outsideSandbox: 'off' };
    host.enforcePolicy();
    expect(world.exits).toHaveLength(1);
    world.policy = {};
    // Lifting the rule doesn't bring the old yes back: enforcing it cleared the approvals.
    expect(open(null)).toEqual(refusals.openQuestion('project'));
  });
});

describe('a typed command', () => {
  const refusedHost: DeviceEnvelope = {
    ok: false,
    exit_code: 1,
    stdout: 'partly',
    network_refused: [{ host: 'example.org' }],
  };
  const noSandbox: DeviceEnvelope = { ok: false, code: 'sandbox_unavailable' };
  const stoppedBy = 'The sandbox stopped part of this command: it tried to reach example.org.';

  // The columns are the name, the approval, the change to the world, the device's answer inside
  // the sandbox, the sandbox modes requested in order, and part of the result. An empty list of
  // modes means the command was refused before it reached the device.
  test.each<[string, TerminalApproval | null, () => unknown, DeviceEnvelope, string[], object]>([
    ['runs inside the sandbox', null, () => {}, { ok: true, exit_code: 0 }, ['required'], { outside: false }],
    ['runs outside after a yes', 'approved', () => {}, noSandbox, ['outside'], { outside: true }],
    ['asks when there is no sandbox', null, () => {}, noSandbox, ['required'], { code: 'APPROVAL' }],
    [
      'says what the sandbox stopped',
      'bypass',
      () => {},
      refusedHost,
      ['required'],
      { output: 'partly', sandboxStopped: `${stoppedBy} Run it again outside the sandbox, as you?` },
    ],
    [
      'runs again outside on Bypass',
      'bypass',
      () => (world.bypass = true),
      refusedHost,
      ['required', 'outside'],
      { outside: true, exitCode: 0 },
    ],
    [
      'stays inside where the organization wants it',
      'bypass',
      () => Object.assign(world, { bypass: true, policy: { outsideSandbox: 'off' } }),
      refusedHost,
      ['required'],
      { outside: false, sandboxBlocked: true },
    ],
    [
      'does not leave the sandbox against the organization',
      'approved',
      () => (world.policy = { outsideSandbox: 'off' }),
      refusedHost,
      [],
      refusals.OUTSIDE_POLICY,
    ],
    [
      'waits for the settings',
      'approved',
      () => (world.policy = HELD_POLICY),
      refusedHost,
      [],
      POLICY_UNREAD,
    ],
    [
      'does not run past an unreadable list of forbidden ones',
      null,
      () => (world.policy = { commandRules: 'unreadable' }),
      refusedHost,
      [],
      refusals.FORBIDDEN_POLICY,
    ],
  ])('%s', async (_, approval, change, inside, ran, result) => {
    change();
    // Outside the sandbox a command succeeds here, so a failure can only come from the inside
    // answer.
    world.answer = outside => (outside ? { ok: true, exit_code: 0 } : inside);
    expect(await run(approval)).toMatchObject(result);
    expect(world.ran).toEqual(ran);
  });

  test('has its own id, and company of three', async () => {
    // The device answers only once it is aborted, which keeps the runs going and their places
    // taken.
    world.answer = (_, signal) =>
      new Promise(resolve => signal.addEventListener('abort', () => resolve({ ok: false, error: 'gone' })));
    const running = Array.from({ length: MAX_RUNS_PER_WINDOW }, (_, at) => run(null, { runId: `r${at}` }));
    // The window is full as well, but an id in use is reported before the limit.
    expect(await run(null, { runId: 'r0' })).toEqual(refusals.RUN_BUSY);
    expect(await run(null)).toEqual(refusals.RUN_LIMIT);
    host.stopRun(OWNER + 1, 'r0');
    host.stopRun(OWNER, 'r1');
    // A stopped run counts as ok with no exit code, although the device's own answer was a
    // failure.
    expect(await Promise.race(running)).toMatchObject({ ok: true, stopped: true, exitCode: null });
    world.grants.delete('g1');
    // Stops the remaining runs, whose folder is gone; without this the wait below would never
    // settle.
    host.reconcile(OWNER);
    expect(await Promise.all(running)).toHaveLength(4);
  });

  test('that runs outside on Bypass stops with it, and a stopped one never leaves the sandbox', async () => {
    world.bypass = true;
    world.answer = (outside, signal) =>
      outside
        ? new Promise(resolve => signal.addEventListener('abort', () => resolve({ ok: false })))
        : noSandbox;
    const outside = run('bypass');
    // The Bypass may go only after the second, outside attempt has begun, since that is the
    // attempt to be stopped.
    await vi.waitFor(() => expect(world.ran).toEqual(['required', 'outside']));
    world.bypass = false;
    host.enforcePolicy();
    expect(await outside).toMatchObject({ stopped: true, outside: true });

    world.bypass = true;
    world.answer = () => {
      // Stops the run while its inside attempt is still under way. The missing sandbox would then
      // lead to an outside attempt on Bypass, but the stop prevails.
      host.stopRun(OWNER, 'late');
      return noSandbox;
    };
    expect(await run('bypass', { runId: 'late' })).toMatchObject({ stopped: true, outside: false });
  });
});

test('a quit waits for commands and shells; nothing starts until it is cancelled', async () => {
  open('approved');
  let answer = (_: DeviceEnvelope) => {};
  world.answer = () => new Promise(resolve => (answer = resolve));
  const running = run(null);
  let stopped = false;
  // Not awaited: the quit flag is set and the shell's kill begun before stopAll first waits, so
  // the next line is refused already.
  const stopping = host.stopAll().then(() => (stopped = true));
  expect([open('approved'), await run(null)]).toEqual([refusals.QUITTING, refusals.QUITTING]);
  world.shells[0]!.stopped();
  // Lets pending promise callbacks run first, so that the check shows the quit really waiting for
  // the command and not merely being slow.
  await new Promise(setImmediate);
  expect(stopped).toBe(false);
  // This device ignores the abort, so only its answer lets the quit finish. The command keeps its
  // exit code 0 although it was told to stop.
  answer({ ok: true, exit_code: 0 });
  await stopping;
  expect(await running).toMatchObject({ ok: true, exitCode: 0 });
  host.resumeAfterQuit();
  // Approved anew, because the quit also dropped the earlier approvals.
  expect(open('approved').ok).toBe(true);
});
