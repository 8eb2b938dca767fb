/*
 * Drives one installation of the app through failures of the network, the services, the page, the
 * browser and the app itself. The tests share the four variables below and depend on their order:
 * each begins with what the one before left, signed in and with the workspace open, except after
 * the browser's death, when no app runs and the next test starts one. A test that replaces the
 * services or the app must therefore assign the shared variable again.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createLocalServices, type LocalServices } from '../../local-services/create-local-services.ts';
import { pressIn } from '../platform/person.ts';
import { createAssistant } from '../testing/assistant.ts';
import { until } from '../testing/processes.ts';
import { createPersonsComputer, type PersonsComputer, type RunningApp } from '../testing/running-app.ts';
import type { Screen } from '../testing/screen.ts';

// What can happen to a running app, one trouble after another.
let services: LocalServices;
let computer: PersonsComputer;
let app: RunningApp;
let screen: Screen;

beforeAll(async () => {
  [services, computer] = await Promise.all([createLocalServices(), createPersonsComputer()]);
  await start();
  await screen.click('Sign in');
  await screen.click('Mara Lindqvist');
  await workspaceIsBack();
});
afterAll(async () => {
  await computer.end();
  await services.close();
});

/**
 * Replaces `app` and `screen` together, because a screen belongs to the run that it was taken
 * from.
 */
async function start(): Promise<void> {
  app = computer.start(services.env);
  screen = await app.screen();
}

const workspaceIsBack = () => screen.see('header .status[data-status=open]');

test('a second start brings the window of the first forward, and ends', async () => {
  // Kept out of `app`, so that the shared variables still mean the first run, which is the one
  // that stays.
  const second = computer.start(services.env);

  expect(await second.ended).toBe(0);
  expect(await screen.windows()).toHaveLength(1);
});

test('without the network the window says why, and comes back by itself', async () => {
  await screen.goOffline(true);
  await screen.reload();
  await screen.see('.detail', 'No internet connection (ERR_INTERNET_DISCONNECTED)');

  await screen.goOffline(false);

  await workspaceIsBack();
});

test('while the services are down the window says so, and tries again when the person asks', async () => {
  // The running app keeps the addresses it was started with, so the new services must listen where
  // the old ones did: a URL ending in `:4123` gives the port 4123 under the same name.
  const ports = Object.fromEntries(
    Object.entries(services.urls).map(([name, url]) => [name, Number(new URL(url).port)]),
  );
  await services.close();
  await screen.reload();
  await screen.see('.detail', 'The server refused the connection (ERR_CONNECTION_REFUSED)');

  services = await createLocalServices({ ports });
  await screen.click('Try again');

  // These services have forgotten everybody.
  await screen.click('Sign in');
  await screen.click('Mara Lindqvist');
  await workspaceIsBack();
});

test('a page whose process dies is loaded again, and gives way to the error page the next time', async () => {
  await screen.afterReload(computer.killPages);
  await workspaceIsBack();

  computer.killPages();
  await screen.see('.detail', 'The window was reloaded once and stopped again.');

  await screen.click('Try again');
  await workspaceIsBack();
});

test('a page that holds on to unsaved work keeps the app running, with everything it had', async () => {
  const { device, read } = await createAssistant(services, screen);
  // Only a page that the person has used may hold on.
  await screen.click('New conversation');
  await screen.look(() => {
    window.onbeforeunload = event => event.preventDefault();
  });

  app.kill('SIGTERM');
  // The loss of the connection has to be seen first. Without this wait the next one would pass at
  // once, on the connection from before the signal.
  await until('the quit to begin', () => !services.calls.isConnected(device));
  await until('the app to go on', () => services.calls.isConnected(device));

  // No folder was shared in these tests, so it counts only that the call is answered, not what the
  // envelope says.
  expect(await read('plan.md')).toMatchObject({ outcome: 'answered' });
  // The page outlives this test, and the handler would go on holding up whatever closes it later.
  await screen.look(() => {
    window.onbeforeunload = null;
  });
});

test('when the browser dies, the app says so and ends in order', async () => {
  computer.killBrowser();

  await pressIn('Dovra has to close', 'Return');

  expect(await app.ended).toBe(0);
  await computer.allEnded();
});

test('an app that is killed takes everything of it along, and the next one starts as usual', async () => {
  await start();
  await workspaceIsBack();

  app.kill('SIGKILL');
  await computer.allEnded();

  await start();
  await workspaceIsBack();
});

test('whoever starts the app again while it quits gets a window', async () => {
  const leaving = app;
  leaving.kill('SIGTERM');
  const next = computer.start(services.env);

  // Either run may be the one that ends: the new one if it hands over to the old, or the old one
  // if it finishes quitting. The race yields the run instead of its exit code, so that the
  // survivor can be told by comparison.
  const ended = await Promise.race([leaving.ended.then(() => leaving), next.ended.then(() => next)]);

  expect(await ended.ended).toBe(0);
  app = ended === next ? leaving : next;
  screen = await app.screen();
  await workspaceIsBack();
});
