/*
 * Asks questions through a list that stands in for the channel to the main process, then hands
 * answers to `take` by hand. The ids in those answers rely on questions being numbered from 1 in
 * the order they are asked.
 */
import { expect, test } from 'vitest';
import type { FromExecutor } from './contract/messages.ts';
import { createMainQuestions } from './main-questions.ts';

function questionsToMain() {
  const posted: FromExecutor[] = [];
  return { posted, ...createMainQuestions(message => posted.push(message)) };
}

test('an answer reaches the question of its id and kind, once, in whatever order answers come', async () => {
  const { take, ...main } = questionsToMain();
  const commands = main.commands();
  const held = main.holdWrite({ id: 'f'.repeat(32), root: '/work' });
  expect(main.posted.map(message => 'id' in message && message.id)).toEqual([1, 2]);

  // Id 1 belongs to the question about commands, so a hold answer with that id must not settle it.
  // Nobody asked number 9, and the second answer to 2 comes too late to turn true into false.
  take({ kind: 'write-hold', id: 1, held: false });
  take({ kind: 'commands', id: 9, commands: 'off' });
  take({ kind: 'write-hold', id: 2, held: true });
  take({ kind: 'write-hold', id: 2, held: false });
  take({ kind: 'commands', id: 1, commands: 'busy' });
  expect(await Promise.all([commands, held])).toEqual(['busy', true]);
  // False tells the caller that the message was no answer.
  expect(take({ kind: 'exit' })).toBe(false);
});

test('a nonce that the device key does not sign fails', async () => {
  const { take, signConnect } = questionsToMain();
  const signature = signConnect('nonce');
  take({ kind: 'signature', id: 1, signature: null });
  await expect(signature).rejects.toThrow('the device key could not sign');
});

test('a stopped use of the desktop is cancelled once, and never asked for when it was stopped before', async () => {
  const { take, posted, desktop } = questionsToMain();
  const stopped = { ok: false, code: 'cancelled' } as const;
  expect(await desktop({ op: 'list_windows' }, AbortSignal.abort())).toMatchObject(stopped);
  expect(posted).toEqual([]);

  const stop = new AbortController();
  const answer = desktop({ op: 'list_windows' }, stop.signal);
  stop.abort();
  // The question that was stopped beforehand used up no id, so this one is still number 1.
  take({ kind: 'desktop', id: 1, answer: { ...stopped, refusal: 'Stopped.' } });
  expect(await answer).toMatchObject(stopped);

  const later = new AbortController();
  const answered = desktop({ op: 'list_windows' }, later.signal);
  take({ kind: 'desktop', id: 2, answer: { ok: true, windows: [] } });
  await answered;
  // Aborting after the answer must post nothing more, hence a single cancel in the list.
  later.abort();
  expect(posted.map(message => message.kind)).toEqual(['desktop', 'desktop-cancel', 'desktop']);
});
