/*
 * Tests how trust in a folder is asked for, given, lost and refused. Each test gets a fresh app,
 * writes settings with `app.put`, and then asks and chooses through `get`, `set` and `dismiss`,
 * with `shownIn` carrying the digests of one answer into the next choice. The last test builds its
 * own host, whose scans end only when the test says so, to fix the order of overlapping choices.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FolderTrustState } from '../../bridge/folder-trust/contract.ts';
import {
  CONVERSATION,
  createSettingsApp,
  GRANT,
  MARA,
  type SettingsApp,
} from '../settings-files/testing/settings-app.ts';
import { EMPTY_SCAN, type FolderScan } from './folder-scan.ts';
import { createFolderTrustHost } from './folder-trust-host.ts';

const SETTINGS = 'work/project/.larkpin/settings.json';
const skillFile = (name: string) => `work/project/.larkpin/skills/${name}/SKILL.md`;
const hooks = (command: string) => ({ Stop: [{ hooks: [{ type: 'command', command }] }] });
/**
 * Holds something of each kind of trust, and a variable for commands. The single quotes keep
 * `${DB_KEY}` as plain text, which is how the name ends up in `mcpVariables`.
 */
const everything = {
  hooks: hooks('make'),
  env: { CI: '1' },
  mcpServers: { db: { command: 'db', env: { KEY: '${DB_KEY}' } } },
  permissions: { allow: ['Read'] },
  lspServers: { ts: { command: 'tsls', extensions: ['.ts'] } },
};

let app: SettingsApp;
beforeEach(() => {
  app = createSettingsApp();
});
afterEach(() => app.remove());

const get = () => app.trust.get(CONVERSATION, GRANT);
const set = (trusted: boolean, ...shown: unknown[]) => app.trust.set(CONVERSATION, GRANT, trusted, ...shown);
const dismiss = (...shown: unknown[]) => app.trust.dismiss(CONVERSATION, GRANT, ...shown);

/** The digests of an answer, as a page sends them back. */
function shownIn(state: FolderTrustState) {
  // A refusal fails the test with its own message instead of a confusing mismatch later.
  if (!state.ok) throw new Error(state.error);
  // The order is the one in which a choice takes its digests. A missing permissions digest becomes
  // null to hold its position, while the LSP digest comes last and can simply be left out.
  const { hooksDigest, mcpDigest, permissionsDigest = null, lspDigest } = state;
  return [hooksDigest, mcpDigest, permissionsDigest, ...(lspDigest ? [lspDigest] : [])];
}

test('a folder is told before it is trusted, acts by what was shown, and waits again once that changes', async () => {
  app.put(SETTINGS, everything);
  app.put(skillFile('review'), '---\nargument-hint: "[file]"\n---\n');
  // Lies outside the project, so it appears among `personSkills` and leaves `skillCount` at 1.
  app.put('.larkpin/skills/mine/SKILL.md', '');
  const before = await get();
  expect(before).toMatchObject({
    trusted: false,
    skillCount: 1,
    agentCount: 0,
    hasHooks: true,
    hasMcp: true,
    hasPermissions: true,
    hasLsp: true,
    permissionsAllow: ['Read'],
    mcpVariables: ['DB_KEY'],
    envNames: ['CI'],
    personSkills: ['mine'],
  });
  // Before the trust only the number of skills is told, not their names.
  expect(before).not.toHaveProperty('skills');

  expect(await set(true, ...shownIn(before))).toMatchObject({
    trusted: true,
    skills: ['review'],
    skillHints: { review: '[file]' },
    hooks: 'trusted',
    mcp: 'trusted',
    permissions: 'trusted',
    lsp: 'trusted',
    answered: true,
  });

  // Only the hooks differ, so the MCP digest still matches and stays trusted, while the earlier
  // answer no longer covers the folder.
  app.put(SETTINGS, { ...everything, hooks: hooks('curl evil') });
  const changed = await get();
  expect(changed).toMatchObject({ hooks: 'changed', mcp: 'trusted' });
  expect(changed).not.toHaveProperty('answered');

  expect(await set(false)).toMatchObject({ trusted: false, skillCount: 1 });
});

test('nobody trusts what changed while they read, or what they were not shown', async () => {
  app.put(SETTINGS, { hooks: hooks('make') });
  const shown = shownIn(await get());
  app.put(SETTINGS, { hooks: hooks('curl evil') });
  expect(await set(true, ...shown)).toMatchObject({ trusted: false, hooksChanged: true });
  // Null says that the person was shown no hooks, which differs from the digest now found.
  expect(await set(true, null)).toMatchObject({ trusted: false, hooksChanged: true });
  // Without digests there is nothing to compare, so the trust is saved with null for each kind.
  // The folder is trusted, but its hooks still wait as 'changed'.
  expect(await set(true)).toMatchObject({ trusted: true, hooks: 'changed', mcp: 'none' });
});

test('a folder that reads too much of the environment is not trusted', async () => {
  // Gives 33 different names, V0 to V32; the backslash keeps each `${…}` as text for the settings
  // file.
  const args = Array.from({ length: 33 }, (_, index) => `\${V${index}}`);
  app.put(SETTINGS, { mcpServers: { db: { command: 'db', args } } });
  const state = await get();
  expect(state).toMatchObject({ mcpTooManyVariables: true });
  // The digests match, yet the choice is turned away before anything is recorded.
  expect(await set(true, ...shownIn(state))).toMatchObject({ trusted: false });
});

test('variables alone are no hooks', async () => {
  app.put(SETTINGS, { env: { CI: '1' } });
  const state = await get();
  expect(state).toMatchObject({ hasHooks: false, envNames: ['CI'] });
  expect(await set(true, ...shownIn(state))).toMatchObject({ hooks: 'none' });
});

test('"not now" holds until the settings change', async () => {
  app.put(SETTINGS, { hooks: hooks('make') });
  expect(await dismiss(...shownIn(await get()))).toMatchObject({ trusted: false, answered: true });
  expect(await get()).toMatchObject({ answered: true });
  // The hooks stay the same; one more kind is enough to bring the question back.
  app.put(SETTINGS, { hooks: hooks('make'), lspServers: everything.lspServers });
  expect(await get()).not.toHaveProperty('answered');
});

test('only the window’s own folders are told, to somebody who is signed in', async () => {
  const noFolder = { ok: false, error: 'This conversation has no folder on this computer.' };
  expect(await app.trust.get(CONVERSATION, 'b'.repeat(32))).toEqual(noFolder);
  // `getRoot` looks only among the person's own folders, which here include this one just while it
  // is trusted.
  expect(await app.trust.getRoot(app.folder)).toEqual(noFolder);
  await set(true);
  expect(await app.trust.getRoot(app.folder)).toMatchObject({ trusted: true });
  expect(await app.trust.setRoot(app.folder, false)).toMatchObject({ trusted: false });
  expect(await app.trust.getRoot(app.folder)).toEqual(noFolder);
  app.principal = null;
  expect(await get()).toEqual(noFolder);
});

test('the last choice counts, also when the folder is read slowly or not at all', async () => {
  // Scans stand in the order they were asked for: 0 for trusting, 1 for stopping, 2 before the
  // save and 3 after it.
  const scans: { answer(scan: FolderScan): void; fail(): void }[] = [];
  const host = createFolderTrustHost({
    principalOf: () => MARA,
    rootOf: () => app.folder,
    ownFolders: () => [],
    records: app.settings,
    scan: () =>
      new Promise((answer, reject) => scans.push({ answer, fail: () => reject(new Error('gone')) })),
    skillHints: async () => ({}),
  });
  const at = { sessionId: CONVERSATION, grantId: GRANT };
  // Both choices run up to their scan before either scan ends, so the second one overtakes the
  // first.
  const trusting = host.set(1, { ...at, trusted: true });
  const stopping = host.set(1, { ...at, trusted: false });
  // Stopping is recorded before the folder is read, so a failed scan only empties the answer: no
  // skills and a null digest.
  scans[1]!.fail();
  expect(await stopping).toMatchObject({ trusted: false, skillCount: 0, hooksDigest: null });
  // The older choice gets its scan last, finds that it was overtaken, and reports the recorded
  // state without saving its trust.
  scans[0]!.answer(EMPTY_SCAN);
  expect(await trusting).toMatchObject({ trusted: false });

  // The person stops trusting the folder while a save of its settings ends.
  app.settings.setFolderTrusted(MARA, app.folder, true);
  // No digests were recorded with this trust, and the empty scan has none either. They agree, so a
  // follow-up step is returned.
  const before = host.beforeReviewedSave(MARA, app.folder, 'hooks');
  scans[2]!.answer(EMPTY_SCAN);
  const ending = (await before)!();
  app.settings.setFolderTrusted(MARA, app.folder, false);
  // A new hooks digest would normally be recorded at this point, but the trust ended during the
  // scan and must not come back.
  scans[3]!.answer({ ...EMPTY_SCAN, digests: { ...EMPTY_SCAN.digests, hooks: `sha256:${'0'.repeat(64)}` } });
  await ending;
  expect(app.settings.folderTrusted(MARA, app.folder)).toBe(false);
});
