/*
 * Runs the move to the Applications folder on real files below one temporary home, where an older
 * copy gives way to the downloaded one. The steps share that home and build on each other: first a
 * refused move, then an accepted one, then a second object made for the new place. Relaunching
 * only records the bundle path, so no app is started.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createApplicationsFolder } from './applications-folder.ts';

const home = mkdtempSync(join(tmpdir(), 'larkpin-applications-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test('the app moves itself to the Applications folder and replaces a copy there only when told', () => {
  const applications = join(home, 'All');
  const target = join(applications, 'Larkpin.app');
  const executable = 'Larkpin.app/Contents/MacOS/Larkpin';
  mkdirSync(join(home, '.Trash'));
  // This older copy has no MacOS folder, so finding none after the refusal shows that the new
  // bundle was not moved in.
  mkdirSync(join(applications, 'Larkpin.app/Contents'), { recursive: true });
  mkdirSync(join(home, 'Downloads/Larkpin.app/Contents/MacOS'), { recursive: true });
  writeFileSync(join(home, 'Downloads', executable), 'new');
  const relaunched: string[] = [];
  const make = (executablePath: string, platform: 'darwin' | 'linux' = 'darwin') =>
    createApplicationsFolder({
      platform,
      executablePath,
      home,
      applications,
      relaunch: bundle => relaunched.push(bundle),
    });
  const app = make(join(home, 'Downloads', executable));

  expect(app.inApplicationsFolder()).toBe(false);
  expect(app.moveToApplicationsFolder(() => false)).toBe(false);
  expect([existsSync(join(target, 'Contents/MacOS')), relaunched]).toEqual([false, []]);

  // Agrees to 'exists' alone: a copy reported as running would be refused and the test would fail.
  expect(app.moveToApplicationsFolder(kind => kind === 'exists')).toBe(true);
  expect(readFileSync(join(applications, executable), 'utf8')).toBe('new');
  expect(readdirSync(join(home, '.Trash'))).toHaveLength(1);
  expect(relaunched).toEqual([target]);
  expect(make(join(applications, executable)).inApplicationsFolder()).toBe(true);
  expect(make(join(applications, executable), 'linux').moveToApplicationsFolder(() => true)).toBe(false);
});
