/*
 * Runs the device settings against real files in a fresh temporary folder for each test. Most
 * tests set something through one settings object and then look at its getters or at the JSON on
 * the disk; others put prepared or broken content in place first. The policy is a variable that a
 * test may replace at any moment, and log lines are gathered in a list.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { HELD_POLICY } from '../../policy/policy-views.ts';
import { createDeviceSettings } from './settings.ts';

const MARA = '2101:3101:31';
const TOMAS = '2102:3102:31';

let folder: string;
let file: string;
let revocations: string;
let logged: string[];
let policy: DevicePolicy;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'larkpin-device-settings-'));
  // The `data` folder is not created here, so the first save has to make it.
  file = join(folder, 'data', 'device-settings.json');
  // Must match the name that the settings derive from the folder of `file`.
  revocations = join(folder, 'data', 'device-revocations.json');
  logged = [];
  policy = {};
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The policy is passed as a getter over the variable, so a test that assigns a new one sees it
 * without opening again.
 */
const open = () => createDeviceSettings({ file, policy: () => policy, log: line => logged.push(line) });
const read = (path = file) => JSON.parse(readFileSync(path, 'utf8'));

function openOver(content: unknown) {
  // This save is only there to create the folder and the file; the next line replaces the content.
  open().setTrayIntroduced();
  // Text goes in as it is, which lets a test write broken JSON.
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  // Opened a second time because opening itself may change the file, as it does for
  // `outsideApprovals`.
  return open();
}

/** Root may read every file, so an unreadable one is a link that leads round in a circle. */
function makeUnreadable(path: string) {
  rmSync(path, { force: true });
  // Reading a link to itself fails with ELOOP. The path has to be cleared first, since a link
  // cannot be made over an existing file.
  symlinkSync(path, path);
}

test('without a file the computer may be used, and the first change makes a private one', () => {
  const settings = open();
  const on = [settings.startAtSignIn(), settings.keepAwake(), settings.notificationsFor('failed')];
  const off = [settings.floatingMark(), settings.desktopControl().enabled, settings.bypass(MARA)];
  expect([settings.commands(), on, off]).toEqual(['on', [true, true, true], [false, false, false]]);

  expect(settings.setNotificationEvent('failed', false)).toBe(true);
  // The mask leaves the permission bits and drops those for the file type.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  // A kind that was never switched stays on.
  expect([settings.notificationsFor('failed'), settings.notificationsFor('finished')]).toEqual([false, true]);
});

test('an unreadable file closes the computer to commands and is never written over', () => {
  const settings = openOver({ commands: false });
  makeUnreadable(file);
  expect([settings.commands(), settings.setCommands(true)]).toEqual(['off', false]);
  // The single line comes from the refused save; reading the broken file logs nothing.
  expect(logged).toEqual(['device settings were not saved: ELOOP']);
});

// The last content is a valid object, but its `commands` is text and not true, which counts as
// off.
test.each(['{"commands":fa', '[]', 'null', '{"commands":"on"}'])(
  'commands are off over %s, until the person turns them on',
  content => {
    const settings = openOver(content);
    expect(settings.commands()).toBe('off');
    // Saving another field makes the file readable again, so the off must be carried into the new
    // content or commands would come on by themselves.
    expect(settings.setKeepAwake(false)).toBe(true);
    expect([settings.commands(), settings.keepAwake()]).toEqual(['off', false]);
    settings.setCommands(true);
    expect(settings.commands()).toBe('on');
  },
);

test('a change leaves alone what it does not know', () => {
  openOver({ fromNextVersion: [1], outsideApprovals: ['rm'], keepAwake: true });
  // Opening alone removed `outsideApprovals`; no setter ran on this content.
  expect(read()).toEqual({ fromNextVersion: [1], keepAwake: true });
});

test('the organization decides over the person, also before its settings are read', () => {
  const settings = open();
  settings.setKeepAwake(false);
  settings.setStartAtSignIn(false);
  policy = { commands: 'off', keepAwake: 'on', startAtSignIn: 'on' };
  // Both wishes of the person are false, yet the policy turns them on.
  expect([settings.commands(), settings.keepAwake(), settings.startAtSignIn()]).toEqual(['off', true, true]);
  policy = HELD_POLICY;
  // The held policy closes commands but says nothing on `keepAwake`, so the person's false shows
  // again.
  expect([settings.commands(), settings.policyUnread(), settings.keepAwake()]).toEqual(['off', true, false]);
});

describe('folders', () => {
  test('trust holds for one person, with the digests of the last answer', () => {
    const settings = open();
    settings.setFolderTrusted(MARA, '/a', true, 'sha256:1', null, null, 'sha256:2');
    settings.setFolderTrusted(MARA, '/b', true);
    settings.setFolderTrusted(TOMAS, '/a', true);
    // The second answer replaces the first: /a moves behind /b, and its digests for hooks and lsp
    // are gone.
    settings.setFolderTrusted(MARA, '/a', true, null, 'sha256:3');
    expect(read().trustedFolders).toEqual({
      [MARA]: ['/b', { root: '/a', mcp: 'sha256:3' }],
      [TOMAS]: ['/a'],
    });
    expect([settings.trustedHooks(MARA, '/a'), settings.trustedMcp(MARA, '/a')]).toEqual([null, 'sha256:3']);
    // The same root trusted by another person has no digest, so nothing leaks from one list to the
    // other.
    expect(settings.trustedMcp(TOMAS, '/a')).toBeNull();
  });

  test.each([
    ['a digest that is no text', { root: '/a', hooks: null }],
    ['no digest at all', { root: '/a' }],
    ['no root', { hooks: 'sha256:1' }],
  ])('an entry with %s trusts nothing', (_, entry) => {
    // The valid neighbour shows that a bad entry is dropped alone and does not void the list.
    const settings = openOver({ trustedFolders: { [MARA]: [entry, '/b'] } });
    expect(settings.trustedFolderRoots(MARA)).toEqual(['/b']);
  });

  test('leaving the Profile takes trust and answers along', () => {
    const settings = open();
    for (const root of ['/a', '/b']) settings.addProfileFolder(MARA, root);
    // /b is both in the Profile and trusted, /c is trusted only, so the removal below must take /b
    // from both lists and leave /c.
    for (const root of ['/b', '/c']) settings.setFolderTrusted(MARA, root, true);
    settings.setFolderAnswered(MARA, '/b', 'seen');
    expect(settings.ownFolderRoots(MARA)).toEqual(['/a', '/b', '/c']);
    settings.removeProfileFolder(MARA, '/b');
    expect([settings.ownFolderRoots(MARA), settings.folderAnswered(MARA, '/b')]).toEqual([
      ['/a', '/c'],
      null,
    ]);
  });

  test('lists stay short', () => {
    const settings = open();
    // One more than the list holds, so that exactly the oldest root, /0, falls off.
    const roots = Array.from({ length: 201 }, (_, n) => `/${n}`);
    for (const root of roots) settings.setFolderTrusted(MARA, root, true);
    expect(settings.trustedFolderRoots(MARA)).toEqual(roots.slice(1));
    // Eleven picks push out /0, then /5 moves from the middle to the front without a second entry.
    for (const root of [...roots.slice(0, 11), '/5']) settings.noteFolderPicked(MARA, root);
    expect(settings.recentFolderRoots(MARA)).toEqual([
      '/5',
      '/10',
      '/9',
      '/8',
      '/7',
      '/6',
      '/4',
      '/3',
      '/2',
      '/1',
    ]);
  });
});

test('desktop control and the wish to watch it are saved apart, and one bad app turns it off', () => {
  const settings = open();
  const apps = [{ executable: 'C:\\a.exe', titles: ['Inbox'] }];
  settings.setDesktopWatch(true);
  // Comes after the wish to watch on purpose: this setter rewrites the same field and must keep
  // that wish.
  settings.setDesktopControl({ enabled: true, policy: { apps } });
  expect([settings.desktopControl(), settings.desktopWatch()]).toEqual([
    { enabled: true, policy: { apps } },
    true,
  ]);
  settings.setDesktopWatch(false);
  expect(settings.desktopControl().policy.apps).toEqual(apps);

  // `titles` is text instead of a list. That one app turns desktop control off with an empty list,
  // while `watch` is still read.
  const bad = { enabled: true, apps: [...apps, { executable: 'C:\\b.exe', titles: 'Inbox' }], watch: true };
  const over = openOver({ desktopControl: bad });
  expect([over.desktopControl(), over.desktopWatch()]).toEqual([
    { enabled: false, policy: { apps: [] } },
    true,
  ]);
});

test('the mark keeps a whole point, a known size and a usable shortcut', () => {
  const settings = open();
  settings.setFloatingMarkPosition({ x: 10.6, y: -3.5 });
  settings.setFloatingMarkScale(1.27);
  // Math.round takes halves upward, so -3.5 becomes -3 and not -4. The scale 1.27 is saved as
  // 1.25.
  expect([settings.floatingMarkPosition(), settings.floatingMarkScale()]).toEqual([{ x: 11, y: -3 }, 1.25]);
  const saved = (shortcut: string) => {
    settings.setFloatingMarkShortcut(shortcut);
    return settings.floatingMarkShortcut();
  };
  const good = ['Control+Shift+Space', 'Control+Alt+Shift+Command+Super+F24'];
  expect(good.map(saved)).toEqual(good);
  // Among these are modifiers in another order than in the accepted ones, a modifier given twice,
  // and one in lower case.
  const bad = [
    'Shift+A',
    'A',
    'Alt+Control+A',
    'Control+Enter',
    'Control++A',
    'Control+Control+A',
    'control+A',
  ];
  // A refused shortcut is saved as null, so it also clears the good one saved before.
  expect(bad.map(saved)).toEqual(bad.map(() => null));
});

describe('Bypass', () => {
  test('a turn-off that the settings did not take outranks them, until it is turned on again', () => {
    const settings = open();
    settings.setBypass(MARA, true);
    settings.setBypass(TOMAS, true);
    // Kept to bring back later the settings in which Bypass is still on for both.
    const saved = readFileSync(file);
    makeUnreadable(file);
    // The answer is false although the revocations file took the turn-off.
    expect(settings.setBypass(MARA, false)).toBe(false);
    rmSync(file);
    writeFileSync(file, saved);
    // The restored settings still list both persons; only the revocation makes the difference for
    // the first.
    expect([settings.bypass(MARA), settings.bypassLeft(MARA), settings.bypass(TOMAS)]).toEqual([
      false,
      true,
      true,
    ]);

    expect(settings.setBypass(MARA, true)).toBe(true);
    expect([settings.bypass(MARA), settings.bypassLeft(MARA)]).toEqual([true, false]);
    // Turning on clears the person from both lists, or the old entry would go on winning.
    expect(read(revocations)).toEqual({ bypassOff: [], bypassLeft: [] });
  });

  test('only who had it on has left it', () => {
    const settings = open();
    settings.setBypass(MARA, true);
    for (const principal of [MARA, TOMAS]) expect(settings.setBypass(principal, false)).toBe(true);
    // The second person's turn-off is saved as well, but it leaves no mark of having left.
    expect([settings.bypassLeft(MARA), settings.bypassLeft(TOMAS)]).toEqual([true, false]);
  });

  test.each(['{', '{"bypassLeft":[]}', '{"bypassOff":[1]}', '[]'])(
    '%s as revocations turns it off for all',
    content => {
      const settings = open();
      settings.setBypass(MARA, true);
      writeFileSync(revocations, content);
      const answers = [settings.bypass(MARA), settings.bypassLeft(TOMAS), settings.setBypass(MARA, true)];
      expect(answers).toEqual([false, true, false]);
      // The refused turn-on must not replace content that could not be understood.
      expect(readFileSync(revocations, 'utf8')).toBe(content);
    },
  );
});
