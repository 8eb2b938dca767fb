/*
 * Checks the turns that holds take, the busy answer and the looks at resting folders. Steps end by
 * hand, and one turn of the event loop lets whatever can start do so, so no test depends on
 * timing.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createFolderHolds } from './folder-holds.ts';

/** A step that runs until it is told to end, and says when it began. */
function step(name: string, order: string[]) {
  // The promise runs its callback at once, so `end` is already the resolver when the object below
  // takes it.
  let end = () => {};
  const ended = new Promise<void>(resolve => (end = resolve));
  return {
    end,
    run: async () => {
      order.push(name);
      await ended;
      return name;
    },
  };
}

test('overlapping holds take turns, unrelated ones run together', async () => {
  const { holdFolders, writingIn } = createFolderHolds(() => false);
  const order: string[] = [];
  const [repository, inside, elsewhere] = [
    step('repository', order),
    step('inside', order),
    step('elsewhere', order),
  ];
  // "/work/app/docs" lies inside "/work/app" and has to wait; "/work/apple" shares only letters
  // with it, not a path, and starts at once.
  const held = [
    holdFolders(['/work/app', '/copies/app'], repository.run),
    holdFolders(['/work/app/docs'], inside.run),
    holdFolders(['/work/apple'], elsewhere.run),
  ];
  await turn();
  expect(order).toEqual(['repository', 'elsewhere']);
  // Overlap counts both ways: a folder inside a held one and a folder above it are both being
  // written in.
  expect([writingIn('/copies/app/src'), writingIn('/work'), writingIn('/copies/b')]).toEqual([
    true,
    true,
    false,
  ]);

  repository.end();
  await held[0];
  await turn();
  expect(order).toEqual(['repository', 'elsewhere', 'inside']);
  expect(writingIn('/copies/app')).toBe(false);
  inside.end();
  elsewhere.end();
  expect(await Promise.all(held)).toEqual(['repository', 'inside', 'elsewhere']);
});

test('holds that wait for the same one do not start together', async () => {
  const { holdFolders } = createFolderHolds(() => false);
  let running = 0;
  let most = 0;
  const exclusive = async () => {
    most = Math.max(most, ++running);
    await turn();
    running--;
  };
  // Four holds wake when the first ends. Each has to look for a hold again before it starts; with
  // a single wait, `most` would reach 4.
  await Promise.all(Array.from({ length: 5 }, () => holdFolders(['/work'], exclusive)));
  expect(most).toBe(1);
});

test('a folder with a running command is busy; a failed step lets go', async () => {
  const busy = new Set(['/work/app']);
  const { holdFolders, writingIn } = createFolderHolds(root => busy.has(root));
  const ran: string[] = [];
  // One busy root of the two is enough, and the step is never called.
  expect(await holdFolders(['/other', '/work/app'], () => ran.push('ran'))).toBe('busy');
  expect(ran).toEqual([]);
  busy.clear();
  await expect(holdFolders(['/work/app'], () => Promise.reject(new Error('no space')))).rejects.toThrow(
    'no space',
  );
  expect(writingIn('/work/app')).toBe(false);
});

test('a folder is acted on only when it is still there after every hold over it', async () => {
  const { holdFolders, whenAtRest } = createFolderHolds(() => false);
  const merge = step('merge', []);
  const held = holdFolders(['/copies/app'], merge.run);
  let there = true;
  let acted = 0;
  const looks: Promise<number | null>[] = [
    whenAtRest(
      '/copies/app',
      async () => there,
      () => ++acted,
    ),
    whenAtRest(
      '/copies/app/src',
      async () => true,
      () => ++acted,
    ),
  ];
  await turn();
  expect(acted).toBe(0);
  // The first look already read true but could not act during the hold. It looks again afterwards,
  // reads false and gives null, so the other look makes the only act and gets 1.
  there = false;
  merge.end();
  await held;
  expect(await Promise.all(looks)).toEqual([null, 1]);
});
