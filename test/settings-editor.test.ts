/*
 * Lets a page edit a person's settings file through the built page bridge, in a real browser with
 * the app's settings code wired to it. The bridge script comes from `dist`, so the pages must be
 * built before this runs. The file is compared after each kind of write.
 */
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { wireSettingsApp } from '../src/main/settings-files/testing/settings-app.ts';
import { pressIn } from './platform/person.ts';
import { serve, startTestShell, type TestShell } from './platform/shell-under-test.ts';

const bridgeScript = fileURLToPath(new URL('../dist/pages/page-bridge.js', import.meta.url));
const SETTINGS = '.larkpin/settings.json';

let shell: TestShell;
let site: Awaited<ReturnType<typeof serve>>;
let app: ReturnType<typeof wireSettingsApp>;

beforeAll(async () => {
  shell = await startTestShell();
  site = await serve({ '/': '<title>workspace</title><input autofocus>' });
  app = wireSettingsApp(shell, site.origin);
});
afterAll(async () => {
  site.close();
  await shell.end();
  app.remove();
});

test('a page edits settings whose secrets it never gets, and runs something new only with the person', async () => {
  // The uneven spacing matters: writing back an unchanged section must leave the text exactly as
  // it was.
  const text =
    '{"env":   {"TOKEN": "s3cret"},\n\t"mcpServers": {"db": {"command": "db", "env": {"KEY": "s3cret"}}}}';
  app.put(SETTINGS, text);
  const window = shell.windows.create({ width: 800, height: 600, bridgeScript });
  const { contents } = window;
  await contents.load(`${site.origin}/`);
  window.show();
  // Reads afresh, applies `change` to the section's `value` and writes it back. An empty change
  // returns the section as read, with `{"set":true}` where a secret stands.
  const write = (section: string, change: string) =>
    contents.runScript(`(async () => {
      const { sections } = await corvantaDesktop.settingsFiles.read('person', null);
      const { ${section}: value } = sections;
      ${change};
      return corvantaDesktop.settingsFiles.write('person', null, '${section}', value);
    })()`);

  const shown = await contents.runScript(
    `corvantaDesktop.settingsFiles.read('person', null).then(state => JSON.stringify(state))`,
  );
  expect(shown).toContain('"TOKEN":{"set":true}');
  expect(shown).not.toContain('s3cret');
  expect(await write('env', '')).toEqual({ ok: true });
  expect(await write('mcpServers', '')).toEqual({ ok: true });
  expect(app.text(SETTINGS)).toBe(text);

  // A script's own events are no gesture.
  expect(await write('env', `value.PORT = '80'; document.body.click()`)).toMatchObject({ ok: false });
  await pressIn('workspace', 'Tab');
  // Not awaited here, since the answer comes only after the dialog below is dealt with.
  const saving = write('env', `value.PORT = '80'`);
  // From Cancel to Save.
  await pressIn('Larkpin', 'Tab', 'Return');
  expect(await saving).toEqual({ ok: true });
  // `TOKEN` keeps its secret although the page sent back just the mark for it.
  expect(JSON.parse(app.text(SETTINGS))).toEqual({
    env: { TOKEN: 's3cret', PORT: '80' },
    mcpServers: { db: { command: 'db', env: { KEY: 's3cret' } } },
  });
});
