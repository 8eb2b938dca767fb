/*
 * Plays one conversation through the running app, from signing in and sharing a folder to quitting
 * and starting again. The tests depend on their order: they share the services, the computer, the
 * folder and the assistant, and later ones use files and sign-in from earlier ones. Steps on the
 * screen are checked by what it shows, file contents on disk, and the assistant's calls by the
 * envelope they return.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from '../../local-services/create-local-services.ts';
import { ROUTES } from '../../local-services/routes.ts';
import { type Assistant, createAssistant, SLOW_TEXT } from '../testing/assistant.ts';
import { until } from '../testing/processes.ts';
import { createPersonsComputer, type PersonsComputer, type RunningApp } from '../testing/running-app.ts';
import type { Screen } from '../testing/screen.ts';

// One person's day with one conversation: each test goes on where the one before ended.
let services: LocalServices;
let computer: PersonsComputer;
let app: RunningApp;
let screen: Screen;
let dovra: Assistant;
let garden: string;

beforeAll(async () => {
  [services, computer] = await Promise.all([createLocalServices(), createPersonsComputer()]);
  // `slow` is what keeps the slow searches busy. A later test swaps its text for a short one, and
  // the last test puts it back.
  garden = computer.folder('garden', {
    'plan.md': 'Water the beans.\nTODO: prune the roses\n',
    slow: SLOW_TEXT,
  });
  app = computer.start(services.env);
  screen = await app.screen();
});
afterAll(async () => {
  await computer.end();
  await services.close();
});

test('a person signs in and shares a folder, and Dovra reads, searches and writes in it', async () => {
  await screen.click('Sign in');
  await screen.click('Mara Lindqvist');
  // The choice of folder is set before the click that asks for it.
  computer.pickNext(garden);
  await screen.click('Share a folder');
  await screen.see('.folder[data-folder=garden]');
  await screen.see('header .status[data-status=open]');

  await screen.click('Read a file');
  await screen.click('plan.md', '.exchange');
  await screen.see('.exchange[data-operation=fs_read_text][data-state=done]', 'Water the beans.');
  await screen.click('Find TODO in this folder');
  await screen.see('.exchange[data-operation=fs_grep][data-state=done]', 'prune the roses');
  await screen.click('Write a note');
  await screen.fill('.fields textarea', 'The beans are watered.');
  await screen.click('Send');
  await screen.see('.exchange[data-operation=fs_write][data-state=done]');

  expect(readFileSync(join(garden, 'note.md'), 'utf8')).toBe('The beans are watered.');
});

test('a search that runs while the person stops sharing the folder returns nothing of it', async () => {
  dovra = await createAssistant(services, screen);
  // The pending answer comes wrapped in an object, so this await ends while the search still runs
  // and sharing can be stopped in the middle of it.
  const { answer } = await dovra.slowSearch(1);

  await screen.click('Stop sharing');

  expect(await answer).toMatchObject({ envelope: { ok: false, code: 'no_grant' } });
  expect(await dovra.read('plan.md')).toMatchObject({ envelope: { ok: false, code: 'no_grant' } });
  await screen.click('Share a folder');
  await screen.see('.folder[data-folder=garden]');
  // The same assistant can read again once the folder is shared anew, without being created a
  // second time.
  expect(await dovra.read('plan.md')).toMatchObject({ envelope: { ok: true } });
});

test('a call is carried out once and answered, though the line drops and its answer is refused', async () => {
  writeFileSync(join(garden, 'slow'), 'quick now');
  // Holding the acceptance keeps the call halfway, so that the line can be cut at that point.
  services.faults.next(ROUTES.accept, 'hold');
  const created = dovra.call('fs_create', { rel_path: 'seeds.md', content: 'Beans, roses' });
  await until(
    'the call to be taken',
    () => services.faults.arrived(ROUTES.accept).at(-1)?.status === undefined,
  );
  // The result is met with a 503 and then with a dropped connection, so the answer has to be sent
  // more than once before it arrives. Both faults are set before the held call is released.
  services.faults.next(ROUTES.result, { status: 503 });
  services.faults.next(ROUTES.result, 'drop');
  services.calls.disconnect(dovra.device);
  services.faults.release();

  // A second run would find the file there and refuse.
  expect(await created).toMatchObject({ outcome: 'answered', envelope: { ok: true } });
  expect(readFileSync(join(garden, 'seeds.md'), 'utf8')).toBe('Beans, roses');
});

test('a quit ends what runs and leaves nothing behind; the next start finds everything as it was', async () => {
  // Makes the search long again, so that it is still running when the app quits.
  writeFileSync(join(garden, 'slow'), SLOW_TEXT);
  const { answer } = await dovra.slowSearch(50);

  expect(await app.quit()).toBe(0);
  expect(computer.processes()).toEqual([]);
  expect(computer.temporaryFiles()).toEqual([]);

  // Same computer and same services, so the new app starts from what the old one left. `screen` is
  // replaced too, as the old one belonged to the app that ended.
  app = computer.start(services.env);
  screen = await app.screen();
  await screen.see('header .status[data-status=open]');
  // This is the search begun before the quit: its caller is told that it was lost and is not left
  // waiting.
  expect(await answer).toMatchObject({ outcome: 'lost' });
  // Nobody picks it this time: the conversation knows its folder.
  await screen.see('.folder[data-folder=garden]');
  // The same device and session show that the restart continued the old sign-in and conversation.
  expect(await createAssistant(services, screen)).toMatchObject({
    device: dovra.device,
    sessionId: dovra.sessionId,
  });
  // Reads the note written in the first test, without sharing the folder again.
  expect(await dovra.read('note.md')).toMatchObject({
    envelope: { ok: true, text: 'The beans are watered.' },
  });
});
