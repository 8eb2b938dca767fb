/*
 * Writes login items and reads them back, on Linux and macOS through real files under a temporary
 * home, on Windows through an in-memory registry passed in place of reg.exe. The expected states
 * are shared by the tests, which vary them where a platform reports more.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createLoginItems } from './login-items.ts';

const home = mkdtempSync(join(tmpdir(), 'larkpin-login-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

const on = { openAtLogin: true, executableWillLaunchAtLogin: true, launchItems: [] };
const off = { openAtLogin: false, executableWillLaunchAtLogin: false, launchItems: [] };

// On Linux the quote and the dollar sign first get a backslash, then each backslash is doubled,
// and % becomes %%. The plist text escapes only & and <, so the same command stays as it is.
test.each([
  ['linux', '.config/autostart/corvanta-desktop.desktop', 'Exec="/opt/50%%/a \\\\"b\\\\" \\\\$c" "--x"\n'],
  [
    'darwin',
    'Library/LaunchAgents/corvanta-desktop.plist',
    '<string>/opt/50%/a "b" $c</string><string>--x</string>',
  ],
] as const)('%s: one file starts the app at sign-in', (platform, file, line) => {
  const command = ['/opt/50%/a "b" $c'];
  // The name becomes a file name: "@" and "/" each turn into "-", then the leading one is dropped,
  // giving corvanta-desktop.
  const items = createLoginItems({ platform, env: {}, home, command, appName: () => '@corvanta/desktop' });
  expect(items.read()).toEqual(off);
  items.write({ openAtLogin: true, args: ['--x'] });
  expect(readFileSync(join(home, file), 'utf8')).toContain(line);
  expect(items.read()).toEqual(on);
  items.write({ openAtLogin: false });
  // Turning off an item that is already gone must not throw.
  items.write({ openAtLogin: false });
  expect(items.read()).toEqual(off);
});

test('an entry that the person turned off in the desktop’s settings is off', () => {
  const items = createLoginItems({ platform: 'linux', env: {}, home, command: ['/a'], appName: () => 'a' });
  items.write({ openAtLogin: true });
  const file = join(home, '.config/autostart/a.desktop');
  writeFileSync(file, `${readFileSync(file, 'utf8')}X-GNOME-Autostart-enabled=false\n`);
  expect(items.read()).toEqual(off);
});

test('Windows: the registry’s lists, what the person turned off there, and names in other letters', () => {
  const registry = recordedRegistry();
  const program = 'C:\\Users\\Jörg\\Larkpin\\Larkpin.exe';
  const items = createLoginItems({
    platform: 'win32',
    env: {},
    home,
    command: [program],
    appName: () => 'larkpin',
    registry: registry.run,
  });
  registry.keys.set(
    'HKLM\\Software\\Microsoft\\Windows\\CurrentVersion\\Run',
    new Map([['Other', '"C:\\b.exe"']]),
  );
  expect(items.read({ args: ['--hidden'] })).toEqual(off);
  items.write({ openAtLogin: true, args: ['--hidden'] });
  const own = { name: 'larkpin', scope: 'user', enabled: true };
  expect(items.read({ args: ['--hidden'] })).toEqual({ ...on, launchItems: [own] });
  // Without --hidden the stored command is not an exact match, so openAtLogin is false. It still
  // begins with the program, so the item is listed and counts as launching.
  expect(items.read()).toEqual({ ...on, openAtLogin: false, launchItems: [own] });
  const approved = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\StartupApproved\\Run';
  // The first byte, 03, is odd and marks the item as turned off. The Run value is still there, so
  // openAtLogin stays true.
  registry.keys.get(approved)!.set('larkpin', '030000001122334455667788');
  expect(items.read({ args: ['--hidden'] })).toEqual({
    openAtLogin: true,
    executableWillLaunchAtLogin: false,
    launchItems: [{ ...own, enabled: false }],
  });
  items.write({ openAtLogin: false });
  expect(items.read()).toEqual(off);
  // Status 1 from a query means a key that is not there; 5 is neither that nor success, so reading
  // and writing both throw.
  registry.fail = true;
  expect(() => items.read()).toThrow();
  expect(() => items.write({ openAtLogin: true })).toThrow();
});

/** reg.exe as far as it is used, with its way of printing "ö". */
function recordedRegistry() {
  const keys = new Map<string, Map<string, string>>();
  const recorded = {
    keys,
    fail: false,
    // Its query output keeps the four blanks between columns that valuesOf matches on. The
    // unreadable "ö" is harmless because comparable turns it into "?" on both sides.
    run([verb, key = '', ...rest]: readonly string[]) {
      const at = (flag: string) => rest[rest.indexOf(flag) + 1]!;
      const values = keys.get(key);
      if (recorded.fail) return { status: 5, stdout: '' };
      // Copies the old values, or starts empty when the key is new, so adding also creates the
      // key.
      if (verb === 'add') keys.set(key, new Map(values).set(at('/v'), at('/d')));
      if (verb === 'delete') return { status: values?.delete(at('/v')) ? 0 : 1, stdout: '' };
      if (verb === 'query' && !values) return { status: 1, stdout: '' };
      const lines = Array.from(values ?? [], ([name, data]) => {
        // Twenty-four hex digits are the 12 bytes of an approval value; other data is printed as
        // text.
        const type = /^[0-9a-f]{24}$/i.test(data) ? 'REG_BINARY' : 'REG_SZ';
        return `    ${name}    ${type}    ${data.replaceAll('ö', '\ufffd')}\r\n`;
      });
      return { status: 0, stdout: `\r\n${key}\r\n${lines.join('')}\r\n` };
    },
  };
  return recorded;
}
