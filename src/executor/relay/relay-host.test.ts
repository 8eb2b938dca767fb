/*
 * Checks the host side of the relay thread without starting a thread: messages go straight to
 * `host.handle`, and what it posts back is gathered in `answers`. `createHost` supplies plain
 * dependencies that a test can change, a clock that moves only through `pass`, and spies for
 * settling and logging. Because the host puts off work by turns of the event loop, tests call
 * `turns` before they look at the outcome. The last test covers the state that cuts stream
 * statuses down to changes.
 */
import { describe, expect, test, vi } from 'vitest';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import { createRelayHost, type RelayHostDeps } from './relay-host.ts';
import { createRelayState } from './relay-state.ts';
import type { FromRelay, ToRelay } from './thread-messages.ts';

const run = (id: number): FromRelay => ({ kind: 'run', id, name: 'fs_list_dir', sessionId: 'c1', args: {} });
/**
 * Names the result by its handle, which is the id of the run that made it.
 */
const settle = (handle: number): FromRelay => ({ kind: 'settled', result: { handle }, delivered: true });
/**
 * The host waits two turns before a run and two after it; ten leave room for both and for the
 * answer.
 */
const turns = async () => {
  for (let turn = 0; turn < 10; turn++) await new Promise(resolve => setImmediate(resolve));
};

function createHost(changes: Partial<RelayHostDeps> = {}) {
  // One object for all runs of this host, so that tests can check identity and not just equal
  // content.
  const envelope: DeviceEnvelope = { ok: true };
  const answers: ToRelay[] = [];
  const settled = vi.fn();
  const log = vi.fn();
  let now = 0;
  const host = createRelayHost({
    // Cloning copies the message as posting between threads does. It also throws on values that
    // cannot be sent, which the last host test relies on.
    post: message => void answers.push(structuredClone(message)),
    signConnect: async nonce => `signed ${nonce}`,
    run: async () => envelope,
    recheck: async () => null,
    settled,
    onStatus: () => {},
    log,
    now: () => now,
    ...changes,
  });
  return { host, envelope, answers, settled, log, pass: (seconds: number) => void (now += seconds * 1000) };
}

describe('the executor’s side of the relay thread', () => {
  test('brings back the very result that the dispatcher made, and settles it once', async () => {
    const recheck = vi.fn(async () => null);
    const { host, envelope, answers, settled, log } = createHost({ recheck });
    host.handle(run(7));
    await turns();
    expect(answers).toEqual([{ kind: 'answer', id: 7, ok: true, value: { ok: true }, handle: 7 }]);
    // The host reads the held envelope before `handle` returns, so the settling right behind it
    // cannot take the result away from the recheck.
    host.handle({ kind: 'recheck', id: 8, result: { handle: 7 } });
    host.handle(settle(7));
    host.handle(settle(7));
    expect(recheck.mock.calls[0]).toEqual([envelope]);
    // `toEqual` would accept a copy too; `toBe` demands the dispatcher's own object.
    expect((recheck.mock.calls as unknown[][])[0]![0]).toBe(envelope);
    expect(settled.mock.calls).toEqual([[envelope, true]]);
    expect(settled.mock.calls[0]![0]).toBe(envelope);
    // The second settling finds handle 7 already gone, so it is logged and not passed on.
    expect(log).toHaveBeenCalledExactlyOnceWith('device result settled after this computer let it go');
  });

  test('runs nothing for a call that was given up right behind its question', async () => {
    const never = vi.fn();
    const { host, answers } = createHost({ run: never });
    host.handle(run(1));
    // The message comes in during the first of the two turns that the host waits, early enough to
    // keep the run from starting.
    setImmediate(() => host.handle({ kind: 'abandon', id: 1 }));
    await turns();
    expect(answers).toEqual([{ kind: 'answer', id: 1, ok: false, error: 'Error' }]);
    expect(never).not.toHaveBeenCalled();
  });

  test('holds no result of a call that was given up while it ran', async () => {
    let end!: (envelope: DeviceEnvelope) => void;
    const { host, envelope, answers, settled } = createHost({
      run: () => new Promise(resolve => (end = resolve)),
    });
    host.handle(run(1));
    await turns();
    // The run ends before the call is given up, but the host waits two more turns before it holds
    // the result, and sees the abort then.
    end(envelope);
    host.handle({ kind: 'abandon', id: 1 });
    await turns();
    // The answer has no handle, since nothing is held that the thread could name later.
    expect(answers).toEqual([{ kind: 'answer', id: 1, ok: true, value: envelope }]);
    expect(settled.mock.calls).toEqual([[envelope, false]]);
  });

  test('lets go of a result only after a long silence about it', async () => {
    const { host, envelope, answers, settled, pass } = createHost();
    const recheck = async (id: number) => {
      host.handle({ kind: 'recheck', id, result: { handle: 1 } });
      await turns();
      return answers.at(-1);
    };
    host.handle(run(1));
    await turns();
    // Three rounds of 900 seconds make 2,700 in all, yet the result stays: each recheck starts its
    // silence anew.
    for (let id = 2; id < 5; id++) {
      pass(900);
      await host.expire();
      expect(await recheck(id)).toMatchObject({ value: null });
    }
    // Now 925 seconds pass since the last recheck, which reaches the limit, so the result is let
    // go as undelivered.
    pass(925);
    await host.expire();
    expect(settled.mock.calls).toEqual([[envelope, false]]);
    // A recheck of a result no longer held gets a refusal to send in its place, not null.
    expect(await recheck(5)).toMatchObject({ value: { ok: false, retryable: false } });
  });

  test('ends what a lost thread had begun, and answers nothing more', async () => {
    const signals: AbortSignal[] = [];
    const ends: (() => void)[] = [];
    const made: DeviceEnvelope = { ok: true };
    const { host, answers, settled } = createHost({
      run(_name, _session, _args, abandoned) {
        signals.push(abandoned);
        return new Promise(resolve => ends.push(() => resolve(made)));
      },
    });
    for (const id of [1, 2]) host.handle(run(id));
    await turns();
    // The first run has ended and is held, the second is still going when the thread is lost.
    ends[0]!();
    await turns();
    host.lost();
    // The held result is settled at once, while the open run is only told to stop; its result is
    // settled when it ends.
    expect([signals[1]!.aborted, settled.mock.calls.length]).toEqual([true, 1]);
    ends[1]!();
    await turns();
    expect(settled.mock.calls).toEqual(Array(2).fill([made, false]));
    expect(answers).toHaveLength(1);
  });

  test('passes on failures by their class, also of a result that cannot be sent', async () => {
    const { host, answers } = createHost({
      // The message holds a path, and only the class name of the failure may go back.
      signConnect: () => Promise.reject(new TypeError('/home/mara')),
      // A function cannot be cloned, so here it is the posting of a good answer that fails; a
      // second answer then names the failure.
      run: async () => ({ ok: true, broken: () => {} }),
    });
    host.handle({ kind: 'sign', id: 1, nonce: 'n' });
    host.handle(run(2));
    await turns();
    expect(answers).toEqual([
      { kind: 'answer', id: 1, ok: false, error: 'TypeError' },
      { kind: 'answer', id: 2, ok: false, error: 'DataCloneError' },
    ]);
  });
});

test('the main process hears of changes only, and of nothing before the relay was asked to connect', () => {
  const heard: unknown[] = [];
  const state = createRelayState((status, refusal) => heard.push(refusal ?? status));
  state.fromStream('open');
  state.move('connecting');
  // Reported as open, error, open, error: the repeated 'error' and the 'closed' after it add
  // nothing, and the last 'closed' is told as an error.
  for (const status of ['open', 'error', 'error', 'closed', 'open', 'closed'] as const)
    state.fromStream(status);
  state.fromStream('signed-out', 403);
  // After a refusal a late error changes nothing; only a new move to 'connecting' leads out.
  state.fromStream('error');
  expect([heard, state.listening()]).toEqual([['open', 'error', 'open', 'error', 403], false]);
  state.move('connecting');
  expect(state.listening()).toBe(true);
});
