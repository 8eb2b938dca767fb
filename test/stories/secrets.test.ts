/*
 * Signs a person in through the running app, gathers the secrets of this run from the services'
 * state file and from the requests they received, and searches for them wherever the app could
 * leave them. The fixed beginnings of a private key join the list, since the key itself isn't
 * known here.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createLocalServices } from '../../local-services/create-local-services.ts';
import { ROUTES } from '../../local-services/routes.ts';
import { createPersonsComputer } from '../testing/running-app.ts';

/** How every private key of the kind that the app makes begins, as bytes and as text. */
const KEY_STARTS = [Buffer.from('302e020100300506032b6570', 'hex').toString('latin1'), 'MC4CAQAwBQYDK2Vw'];

test('no key, token or sign-in of the person can be read in the data folder, the log or the process list', async () => {
  const servicesFolder = mkdtempSync(join(tmpdir(), 'larkpin-services-'));
  const stateFile = join(servicesFolder, 'state.json');
  const [services, computer] = await Promise.all([
    createLocalServices({ stateFile }),
    createPersonsComputer(),
  ]);
  try {
    const app = computer.start(services.env);
    const screen = await app.screen();
    await screen.click('Sign in');
    await screen.click('Mara Lindqvist');
    await screen.see('header .status[data-status=open]');

    const { refreshTokens, sessions } = JSON.parse(readFileSync(stateFile, 'utf8'));
    const sent = Object.values(ROUTES).flatMap(route => services.faults.arrived(route));
    // A header like `Bearer abc` yields `abc`, and a request without the header yields nothing.
    const accessTokens = sent.flatMap(({ headers }) => headers.authorization?.split(' ')[1] ?? []);
    const known = [Object.keys(refreshTokens), Object.keys(sessions), accessTokens];
    // An empty list would let the last check pass without looking for anything, so each kind must
    // have turned up.
    for (const some of known) expect(some).not.toEqual([]);

    const places = computer
      .processes()
      .flatMap(({ pid }) => [`/proc/${pid}/cmdline`, `/proc/${pid}/environ`]);
    // This has to happen before `quit`, because the entries under `/proc` go away with their
    // processes.
    const texts = [app.log(), ...places.map(text)];
    await app.quit();
    texts.push(...filesIn(join(computer.home, '.config')).map(text));
    const secrets = [...known.flat(), ...KEY_STARTS];
    expect(secrets.filter(secret => texts.some(text => text.includes(secret)))).toEqual([]);
  } finally {
    await computer.end();
    await services.close();
    rmSync(servicesFolder, { recursive: true });
  }
});

/**
 * Latin-1 turns every byte into one character, so binary files can be searched too, and the raw
 * form of the key start matches byte for byte.
 */
const text = (path: string) => readFileSync(path, 'latin1');

function filesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name));
}
