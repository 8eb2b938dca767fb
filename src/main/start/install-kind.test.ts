/*
 * Table-driven checks of how a copy's platform, path and flags decide whether it counts as
 * installed, who updates it and whether it offers to move. No row touches the disk: paths are
 * plain strings, and the lookups are passed in as functions.
 */
import { expect, test } from 'vitest';
import {
  type InstalledCopy,
  installTypeOf,
  isInstalledRelease,
  isStorePackage,
  noUpdatesMessage,
  offersMoveToApplications,
  updatesItself,
} from './install-kind.ts';

const PROGRAMS = 'C:\\Program Files\\Larkpin\\Larkpin.exe';
const PACKAGE = 'C:\\Program Files\\WindowsApps\\Corvanta.Larkpin_1.0.0.0_x64__abc\\app\\Larkpin.exe';
const APP = '/Users/ada/Downloads/Larkpin.app/Contents/MacOS/Larkpin';

// The last three columns are packaged, ownProfile and the expected answer. The fourth row repeats
// the first but for its own data folder, which alone turns true into false.
test.each([
  ['an installed copy on Windows', 'win32', PROGRAMS, true, false, true],
  ['a copy somebody unpacked', 'win32', 'D:\\Larkpin\\Larkpin.exe', true, false, false],
  ['a package from the store', 'win32', PACKAGE, true, false, true],
  ['an installed copy with a data folder of its own', 'win32', PROGRAMS, true, true, false],
  ['a development build', 'win32', PROGRAMS, false, false, false],
  ['an app outside Applications', 'darwin', APP, true, false, false],
  ['Linux', 'linux', '/opt/larkpin/larkpin', true, false, false],
] as const)('%s', (_which, platform, execPath, packaged, ownProfile, installed) => {
  const facts = {
    platform,
    execPath,
    packaged,
    ownProfile,
    windowsStore: isStorePackage(platform, execPath),
  };
  // Only the uninstaller beside PROGRAMS exists. The D: copy looks for its own in D:\Larkpin and
  // fails, while the store package passes without this lookup.
  const exists = (path: string) => path === 'C:\\Program Files\\Larkpin\\Uninstall Larkpin.exe';
  expect(isInstalledRelease({ ...facts, exists, inApplicationsFolder: () => false })).toBe(installed);
});

const copy: InstalledCopy = {
  platform: 'win32',
  installed: true,
  windowsStore: false,
  packageFamily: null,
  rootInstalled: false,
  collectorMoves: false,
};

// A store copy needs a package family to update itself, so the third and fourth rows differ only
// in packageFamily. The message is computed for copies that do update themselves too.
test.each([
  [{}, true, 'nsis', "Automatic updates aren't available on this platform."],
  [{ collectorMoves: true }, false, 'nsis', 'Your organization updates this copy of Larkpin.'],
  [{ windowsStore: true }, false, 'msix', 'Your organization updates this copy of Larkpin.'],
  [
    { windowsStore: true, packageFamily: 'f' },
    true,
    'msix',
    'Your organization updates this copy of Larkpin.',
  ],
  [{ platform: 'darwin' }, true, 'mac-dmg', "Automatic updates aren't available on this platform."],
  [{ installed: false }, false, 'dev', 'Only an installed copy of Larkpin receives updates.'],
] as const)('a copy with %j updates itself: %s', (change, updates, type, why) => {
  // These values carry noUpdatesMessage past its first two answers, and rootBundle false makes the
  // Mac row 'mac-dmg' instead of 'mac-managed'.
  const changed = { ...copy, ...change, packaged: true, moveOffered: false, rootBundle: false };
  expect([updatesItself(changed), installTypeOf(changed), noUpdatesMessage(changed)]).toEqual([
    updates,
    type,
    why,
  ]);
});

test.each([
  [APP, true],
  ['/src/release/mac-arm64/Larkpin.app/Contents/MacOS/Larkpin', false],
])('%s offers to move itself: %s', (execPath, offers) => {
  // With these flags fixed, the path alone decides: /release/mac-arm64/Larkpin.app/ is recognised
  // as a build's output.
  const facts = {
    platform: 'darwin',
    packaged: true,
    ownProfile: false,
    installed: false,
    execPath,
  } as const;
  expect(offersMoveToApplications(facts)).toBe(offers);
});
