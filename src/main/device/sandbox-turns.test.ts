/*
 * Checks who may use the command sandbox and when, with plain strings as askers. Each grant,
 * refusal and notice of a free sandbox lands in one event list, so the tests compare order as well
 * as content. Without a machine the answers come at once; with one, a claim is awaited first, and
 * those tests let the event loop turn before they look.
 */
import { expect, test } from 'vitest';
import type { SandboxTurnGrant } from '../../executor/contract/messages.ts';
import type { MachineHolder } from './machine-claim.ts';
import { createSandboxTurns } from './sandbox-turns.ts';

function createTurns(machine?: { claim(): Promise<boolean>; holder(): Promise<MachineHolder> }) {
  const events: [string, Partial<SandboxTurnGrant> | 'free'][] = [];
  const turns = createSandboxTurns<string>({
    machine,
    // Leaves othersRanSince out when it is false, so the expected lists name it only where it
    // matters.
    answer: (asker, { othersRanSince, ...grant }) =>
      events.push([asker, othersRanSince ? { ...grant, othersRanSince } : grant]),
    onFree: asker => events.push([asker, 'free']),
    log() {},
  });
  // Empties the list, so each check sees just what happened since the last one.
  return { ...turns, heard: () => events.splice(0) };
}

test('turns go round in the order asked, and tell whether somebody else was in the sandbox', () => {
  const { request, release, drop, heard } = createTurns();
  request('ada', 1);
  // The same request again gets no second grant.
  request('ada', 1);
  request('ben', 1);
  request('ada', 2);
  request('ada', 3);
  expect(heard()).toEqual([['ada', { id: 1 }]]);
  release('ada', 1);
  expect(heard()).toEqual([['ben', { id: 1, othersRanSince: true }]]);
  // Still waiting, so this withdraws it: when ben is dropped, the turn passes over 2 and goes to
  // 3.
  release('ada', 2);
  drop('ben');
  expect(heard()).toEqual([['ada', { id: 3, othersRanSince: true }]]);
  release('ada', 3);
  request('ada', 4);
  // Nobody else had a turn after ada's 3, so the mark is missing.
  expect(heard()).toEqual([['ada', { id: 4 }]]);
});

test('nobody waits for a background command, and who was refused hears when it ends', () => {
  const { request, release, background, heard } = createTurns();
  request('ada', 1);
  request('ben', 1);
  // Turns ben's waiting request into a refusal at once.
  background('ada', 1, true);
  request('ben', 2);
  request('ada', 2);
  const refused = { refused: true, background: true };
  expect(heard()).toEqual([
    ['ada', { id: 1 }],
    ['ben', { id: 1, ...refused }],
    ['ben', { id: 2, ...refused }],
    ['ada', { id: 2, ...refused }],
  ]);
  release('ada', 1);
  // ben was refused twice but hears once.
  expect(heard()).toEqual([
    ['ben', 'free'],
    ['ada', 'free'],
  ]);
});

test("another app's sandbox is refused to all, and asked for again with the next turn", async () => {
  let claims = 0;
  const { request, holdAll, heard } = createTurns({
    // The first claim fails and the second succeeds.
    claim: async () => ++claims > 1,
    holder: async () => 'other-account',
  });
  request('ada', 1);
  request('ben', 1);
  expect(holdAll()).toBeNull();
  await new Promise(resolve => setImmediate(resolve));
  const refused = { refused: true, holder: 'other-account' };
  expect(heard()).toEqual([
    ['ada', { id: 1, ...refused }],
    ['ben', { id: 1, ...refused }],
  ]);
  request('ben', 2);
  await new Promise(resolve => setImmediate(resolve));
  expect(heard()).toEqual([['ben', { id: 2 }]]);
  expect(claims).toBe(2);
});

test('a set-up and commands keep each other out', () => {
  const { request, release, holdAll, heard } = createTurns();
  const done = holdAll()!;
  request('ada', 1);
  expect([holdAll(), heard()]).toEqual([null, []]);
  done();
  // A second call must not end the turn that the first one handed to ada; holdAll still answers
  // null below.
  done();
  expect(heard()).toEqual([['ada', { id: 1 }]]);
  expect(holdAll()).toBeNull();
  release('ada', 1);
  expect(holdAll()).not.toBeNull();
});
