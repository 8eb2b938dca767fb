/*
 * Exercises the device host through an app made by `createDeviceApp`, in which the test plays the
 * executor. Tests put people in windows, change `facts` to set the surroundings, and speak for an
 * executor with `say` and `end`. They then look at what was posted, shown, stopped or killed. Time
 * is faked, so waits pass only when a test advances them, and the order of these steps decides
 * which state is being tested.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { DeviceKeyUnavailable } from '../identity/device-key.ts';
import {
  ADA,
  adaId,
  ask,
  BEN,
  benId,
  createDeviceApp,
  type DeviceApp,
  holdId,
} from './testing/device-app.ts';

let app: DeviceApp;
// The clock is faked before the app is built, so no timer of the app can start on the real one.
// Each test gets its own app, because tests change its `facts` and lists freely.
beforeEach(() => {
  vi.useFakeTimers();
  app = createDeviceApp();
});
afterEach(() => vi.useRealTimers());

/**
 * What a pending run gets when its executor ends: `loseRuns` answers with null, which is no
 * envelope, so `answerRun` puts the lost-connection answer in its place.
 */
const lost = { ok: false, code: 'device_off', error: expect.stringContaining('nothing more ran') };

describe('connecting', () => {
  test('windows of one person share one registration, one executor and what they are shown', async () => {
    app.people.set(1, ADA).set(2, ADA);
    // Both calls start before either has settled, so the second has to join a registration still
    // under way, not merely find a finished one.
    const states = await Promise.all([app.host.connect(1, adaId), app.host.connect(2, adaId)]);
    const connecting = { status: 'connecting', deviceId: 'a'.repeat(64), commands: 'on' };
    expect(states).toEqual([connecting, connecting]);
    expect([app.registered, app.executors.length]).toEqual([['7'], 1]);
    const [executor] = app.executors;
    expect(executor!.posted).toEqual([
      expect.objectContaining({ kind: 'start', ...adaId, loginPath: '/opt/tools/bin', userData: '/data' }),
    ]);

    // Emptied so that the states shown while connecting do not count below.
    app.shown.length = 0;
    executor!.say({ kind: 'capabilities', shell: false, python: null });
    executor!.say({ kind: 'status', status: 'open' });
    const open = { ...connecting, status: 'open', shell: 'missing' };
    expect(app.shown.slice(-2)).toEqual([
      [1, open],
      [2, open],
    ]);
    // Connecting again while open returns the present state and registers nothing new.
    expect(await app.host.connect(2, adaId)).toEqual(open);
    expect(app.registered).toHaveLength(1);
  });

  // Each row gives the identity that the page claims, a step that spoils one condition, and the
  // state expected from it. A row without a status expects `unavailable`.
  test.each<[string, unknown, (app: DeviceApp) => void, object]>([
    ['nobody is signed in', adaId, () => app.people.set(1, null), { reason: /^Sign in/ }],
    [
      'the page names another customer',
      { userId: 7, customerId: 15 },
      () => {},
      { reason: /does not match/ },
    ],
    [
      'the keychain cannot open the key',
      adaId,
      () => void (app.facts.keyError = new DeviceKeyUnavailable('Reset it.', true)),
      { reason: /Reset it/, recoverable: true },
    ],
    [
      'the service refuses the computer',
      adaId,
      () => void (app.facts.refusal = { status: 'refused', reason: 'Removed.' }),
      { status: 'refused', reason: /Removed/ },
    ],
    [
      'the registration fails',
      adaId,
      () => app.registerWith(() => Promise.reject(new Error('x'))),
      { reason: /could not register/ },
    ],
  ])('starts nothing when %s', async (_, identity, prepare, expected) => {
    // The person is signed in before `prepare` runs, so that the first row can undo it.
    app.people.set(1, ADA);
    prepare(app);
    const { reason, ...fields } = { status: 'unavailable', ...expected } as { reason?: RegExp };
    const state = await app.host.connect(1, identity);
    expect(state).toMatchObject(fields);
    expect(state.reason).toMatch(reason!);
    expect(app.executors).toHaveLength(0);
  });

  test('a person whose last window closed meanwhile gets no executor', async () => {
    app.people.set(1, ADA);
    // The window goes away while the registration is pending. Who is there has to be looked up
    // again after that wait, or an executor would start for nobody.
    app.registerWith(async () => {
      app.people.delete(1);
      return null;
    });
    expect(await app.host.connect(1, adaId)).toMatchObject({ status: 'off' });
    expect(app.executors).toHaveLength(0);
  });

  test('after a refusal the next executor waits until the refused one has left', async () => {
    const refused = await app.open(1, ADA);
    refused.say({ kind: 'status', status: 'signed-out', refusal: 403 });
    expect(app.host.getState(1)).toMatchObject({ status: 'refused', reason: /organization/ });
    const again = app.host.connect(1, adaId);
    // One second is well within the time an executor gets to leave by itself, so the refused one
    // is asked to exit but not killed, and the new one is still held back.
    await vi.advanceTimersByTimeAsync(1000);
    expect(refused.posted.at(-1)).toEqual({ kind: 'exit' });
    expect(app.executors).toHaveLength(1);
    // The exit settles the promise kept in `leaving`, and only then does the pending connect get
    // its executor.
    refused.end(86);
    expect(await again).toMatchObject({ status: 'connecting' });
    expect(app.executors).toHaveLength(2);
  });

  test('a key that cannot be opened is set aside on request, and the next connect works', async () => {
    app.people.set(1, ADA);
    app.facts.keyError = new DeviceKeyUnavailable('Reset it.', true);
    await app.host.connect(1, adaId);
    expect(app.host.resetKey(1)).toEqual({ status: 'off', commands: 'on' });
    expect(await app.host.connect(1, adaId)).toMatchObject({ status: 'connecting' });
    // With the executor already connecting, a further reset leaves that state as it is.
    expect(app.host.resetKey(1)).toMatchObject({ status: 'connecting' });
  });
});

describe('the end of an executor', () => {
  test('unasked: runs are answered, commands stopped, and their folders free only then', async () => {
    const executor = await app.open(1, ADA);
    const now = Date.now();
    app.facts.starts = new Map([
      [11, now + 900],
      [12, now + 60_000],
    ]);
    // Stops are not confirmed from here on, so the commands count as running after their executor
    // has gone. That makes the moment visible at which each kind of hold is freed.
    app.facts.stopsAtOnce = false;
    for (const pid of [11, 12, 13]) executor.say({ kind: 'command', pid, running: true });
    ask(executor, { kind: 'commands', id: 1, hold: { id: holdId(1), root: '/a' } });
    ask(executor, { kind: 'write-hold', id: 2, hold: { id: holdId(2), root: '/b' } });
    const run = app.host.runLocal(1, 'c1', { cmd: ['ls'] }, new AbortController().signal);

    executor.end(1);
    expect(await run).toEqual(lost);
    // Advancing by zero lets the pending promise steps run without moving the clock.
    await vi.advanceTimersByTimeAsync(0);
    // The first one's start is told up to a second late. A later process has the id of the second; of the third only
    // what it started may be left.
    expect(app.stopped).toEqual([11, 13]);
    expect(app.host.getState(1)).toMatchObject({ status: 'off', reason: /Connect again/ });
    // /a/b lies inside /a, whose command has not been confirmed as stopped, so it is still taken.
    // The write in /b ended with the process and holds nothing any more.
    expect([app.host.commandRunningIn('/a/b'), app.host.commandRunningIn('/b')]).toEqual([true, false]);
    expect(app.commandsRunning).toEqual([true, false]);
  });

  test('after it saw its commands stopped: nothing is left to stop', async () => {
    const executor = await app.open(1, ADA);
    executor.say({ kind: 'command', pid: 11, running: true });
    ask(executor, { kind: 'commands', id: 1, hold: { id: holdId(1), root: '/a' } });
    // With this exit code the app stops nothing itself and frees the folder at once, unlike the
    // exit with 1 in the test before.
    executor.end(86);
    await vi.advanceTimersByTimeAsync(0);
    expect(app.stopped).toEqual([]);
    expect(app.host.commandRunningIn('/a')).toBe(false);
  });

  test('by a kill when it does not come: even a command reported afterwards is stopped', async () => {
    const executor = await app.open(1, ADA);
    executor.say({ kind: 'command', pid: 11, running: true });
    // A flag shows whether the stop is still pending. Awaiting it here would hang, as nothing
    // would advance the faked time.
    let isOver = false;
    const over = app.host.stopAll().then(() => {
      isOver = true;
    });
    // Nothing is forced after 9 seconds, but after 10.5 both the command is stopped and the
    // executor killed, so the grace period ends between the two.
    await vi.advanceTimersByTimeAsync(9_000);
    expect([app.stopped, executor.kills]).toEqual([[], []]);
    await vi.advanceTimersByTimeAsync(1_500);
    expect([app.stopped, executor.kills]).toEqual([[11], ['now']]);

    // Command 12 is reported after the kill and its stop is left unconfirmed. `stopAll` therefore
    // has to stay pending, even with the process gone, until `confirmGone`.
    app.facts.stopsAtOnce = false;
    executor.say({ kind: 'command', pid: 12, running: true });
    executor.end(null);
    await vi.advanceTimersByTimeAsync(0);
    expect([app.stopped, isOver]).toEqual([[11, 12], false]);
    app.confirmGone();
    await over;
  });

  test('a command whose process cannot be told apart is looked at again, later and later', async () => {
    const executor = await app.open(1, ADA);
    executor.say({ kind: 'command', pid: 11, running: true });
    // Null stands for start times that cannot be read, so pid 11 might by now be another process
    // and is left alone.
    app.facts.starts = null;
    executor.end(1);
    // Three looks fail within 6.9 seconds and the next succeeds by 7.1. Waits of 1, 2 and 4
    // seconds fit this, with looks at 0, 1, 3 and 7.
    await vi.advanceTimersByTimeAsync(6_900);
    expect(app.log.filter(line => line.includes('device command 11 not stopped yet'))).toHaveLength(3);
    app.facts.starts = new Map([[11, Date.now() - 60_000]]);
    await vi.advanceTimersByTimeAsync(200);
    expect(app.stopped).toEqual([11]);
  });

  test('a quit that is cancelled brings back whom it disconnected, unless the service had refused them', async () => {
    const [ada, ben] = [await app.open(1, ADA), await app.open(2, BEN)];
    ben.say({ kind: 'status', status: 'signed-out' });
    const over = app.host.stopAll();
    for (const executor of [ada, ben]) executor.end(86);
    await over;
    await app.host.resumeAfterQuit();
    // Ada registers a second time and Ben does not, since his refusal outlasts the quit.
    expect(app.registered).toEqual(['7', '8', '7']);
    expect(app.host.getState(2)).toMatchObject({ status: 'refused' });
  });

  test('nobody gets an executor during a quit, but does once the quit is called off', async () => {
    app.people.set(1, ADA);
    // Not awaited, so that the quit begins while the connect is under way. It still answers
    // `connecting`, although the executor starts only after the quit is called off.
    const connecting = app.host.connect(1, adaId);
    await app.host.stopAll();
    expect(await connecting).toMatchObject({ status: 'connecting' });
    expect(app.executors).toHaveLength(0);
    await app.host.resumeAfterQuit();
    expect(app.executors).toHaveLength(1);
  });

  test('with the app: executors and commands are killed before it returns', async () => {
    const [ada, ben] = [await app.open(1, ADA), await app.open(2, BEN)];
    ada.say({ kind: 'command', pid: 11, running: true });
    ben.say({ kind: 'command', pid: 12, running: true });
    void app.host.stopAll();
    // Ben's process is gone, but his command is not confirmed as stopped, so `killAll` still finds
    // his connection among those stopping.
    ben.end(1);
    app.facts.stopsAtOnce = false;
    await vi.advanceTimersByTimeAsync(0);
    // Cleared so that only the stops made by `dispose` count. Nothing is awaited after it, which
    // proves that they happen before it returns.
    app.stopped.length = 0;
    app.host.dispose();
    expect(app.stopped).toEqual([11, 12]);
    expect(ada.kills).toEqual(['now']);
    expect(app.pruned.at(-1)).toEqual([]);
  });
});

test('a person without a window loses the executor, and ended conversations their folders', async () => {
  const [ada, ben] = [await app.open(1, ADA), await app.open(2, BEN)];
  app.share(2, 'c2', { root: '/home/ben/work' });
  app.people.set(1, null);
  app.host.refresh();
  // Ben's executor has received one message, its start, so the refresh did not disturb him.
  expect([ada.posted.at(-1), ben.posted.length]).toEqual([{ kind: 'exit' }, 1]);
  expect(app.pruned.at(-1)).toHaveLength(1);
  expect(await app.host.connect(2, benId)).toMatchObject({ status: 'open' });
});

// Each row changes one setting and lists the messages that must follow, in order. Calling
// `settingsChanged` with nothing changed must post nothing. Switching Bypass off stops the one
// command that depended on it, while forbidding runs outside the sandbox stops commands as a
// whole.
test.each<[string, (app: DeviceApp) => void, unknown[]]>([
  ['nothing', () => {}, []],
  ['the commands switch', ({ facts }) => void (facts.commands = 'off'), [{ kind: 'stop-commands' }]],
  [
    'no runs outside the sandbox',
    ({ facts }) => void (facts.policy = { outsideSandbox: 'off' }),
    [expect.objectContaining({ kind: 'managed-settings' }), { kind: 'stop-commands' }],
  ],
  [
    'no Bypass',
    ({ facts }) => void (facts.policy = { bypass: 'off' }),
    [expect.objectContaining({ kind: 'managed-settings' }), { kind: 'stop-command', id: holdId(1) }],
  ],
  [
    'a new network, for commands outside',
    ({ facts }) => void (facts.policy = { networkDeniedDomains: ['x'] }),
    [],
  ],
])('a change of %s reaches the executor with a command outside the sandbox', async (_, change, messages) => {
  const executor = await app.open(1, ADA);
  // `outside` together with `by: 'bypass'`, and no `local`, is what makes `commandHoldFrom` mark
  // the hold as `byBypass`. Without either of the two, the Bypass row would have no command to
  // stop.
  const hold = { id: holdId(1), root: '/a', outside: true, by: 'bypass' } as const;
  expect(ask(executor, { kind: 'commands', id: 1, hold })).toMatchObject({ commands: 'on' });
  // The start message and the answer to the hold are already posted, so only what comes after this
  // count is compared.
  const before = executor.posted.length;
  change(app);
  app.host.settingsChanged();
  expect(executor.posted.slice(before)).toEqual(messages);
});
