/*
 * Has two people on two computers share the same folder, then lets another person take over one of
 * the windows. The first test signs both in, writes through both assistants at once and tries to
 * cross from one conversation into the other. The second needs the first to have run, because it
 * goes on in the window kept in `maras` and reads back a file that was written there.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from '../../local-services/create-local-services.ts';
import { createAssistant } from '../testing/assistant.ts';
import { until } from '../testing/processes.ts';
import { createPersonsComputer, type PersonsComputer } from '../testing/running-app.ts';
import type { Screen } from '../testing/screen.ts';

const NO_GRANT = { outcome: 'answered', envelope: { ok: false, code: 'no_grant' } };

let services: LocalServices;
let computers: PersonsComputer[];
let maras: Screen;
/** Both people work in it. */
let garden: string;

beforeAll(async () => {
  services = await createLocalServices();
  computers = await Promise.all([createPersonsComputer(), createPersonsComputer()]);
  // The random part goes into the parent, so that the shared folder itself is called `garden`, the
  // name by which the page's `data-folder` is looked up. `afterAll` removes the parent.
  garden = join(realpathSync(mkdtempSync(join(tmpdir(), 'larkpin-shared-'))), 'garden');
  mkdirSync(garden);
});
afterAll(async () => {
  await Promise.all(computers.map(computer => computer.end()));
  rmSync(join(garden, '..'), { recursive: true, force: true });
  await services.close();
});

async function signIn(screen: Screen, name: string): Promise<void> {
  await screen.click('Sign in');
  await screen.click(name);
  await screen.see('header .status[data-status=open]');
}

async function shareGarden(computer: PersonsComputer, name: string) {
  // The choice must be in place before the click on `Share a folder` asks for it.
  computer.pickNext(garden);
  const screen = await computer.start(services.env).screen();
  await signIn(screen, name);
  await screen.click('Share a folder');
  await screen.see('.folder[data-folder=garden]');
  return { screen, dovra: await createAssistant(services, screen) };
}

test('two people work in one folder at once, and neither reaches the conversation of the other', async () => {
  const [mara, ines] = await Promise.all([
    shareGarden(computers[0]!, 'Mara'),
    shareGarden(computers[1]!, 'Inês'),
  ]);
  maras = mara.screen;

  const notes = Array.from({ length: 10 }, (_, number) => `note ${number}`);
  // Makes twenty calls without waiting between them. Both people write into the folder `3`, for
  // example, but each to a file named after their own device, so the writes meet in the folders
  // and not in the files.
  const written = notes.flatMap((note, number) =>
    [mara, ines].map(({ dovra }) =>
      dovra.call('fs_write', { rel_path: `${number}/${dovra.device}`, content: note }),
    ),
  );
  for (const { envelope } of (await Promise.all(written)) as { envelope: unknown }[])
    expect(envelope).toMatchObject({ ok: true });
  for (const { dovra } of [mara, ines]) {
    expect(notes.map((_, number) => readFileSync(join(garden, `${number}/${dovra.device}`), 'utf8'))).toEqual(
      notes,
    );
  }

  // Each assistant asks through its own device but names the other's conversation. The file `0/x`
  // was not written by the test: the refusal has to come from the missing grant, not from the
  // path.
  expect(await mara.dovra.read('0/x', { sessionId: ines.dovra.sessionId })).toMatchObject(NO_GRANT);
  expect(await ines.dovra.read('0/x', { sessionId: mara.dovra.sessionId })).toMatchObject(NO_GRANT);
});

test('whoever takes over a window finds nothing of the person before, who finds everything again', async () => {
  // Taken before the sign-out, because it reads the device and the conversation from the page.
  // These values stay fixed in `dovra` while others use the window.
  const dovra = await createAssistant(services, maras);
  await maras.click('Sign out');
  await signIn(maras, 'Tomás');

  expect(await maras.sees('body', 'garden')).toBe(false);
  // The connection may outlast the change on the screen, so its end is waited for separately.
  await until("the end of Mara's connection", () => !services.calls.isConnected(dovra.device));
  const tomass = await createAssistant(services, maras);
  expect(await tomass.read('0/x', { sessionId: dovra.sessionId })).toMatchObject(NO_GRANT);

  await maras.click('Sign out');
  await signIn(maras, 'Mara');
  await maras.see('.folder[data-folder=garden]');
  // `dovra` still carries the device and conversation from before the sign-out, so this answer
  // shows that both are valid again, along with the grant.
  expect(await dovra.read(`0/${dovra.device}`)).toMatchObject({ envelope: { text: 'note 0' } });
});
