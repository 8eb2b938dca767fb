/*
 * Checks two results worked out from a device policy: what happens to a conversation's folders,
 * and the report of managed settings with its digest. Each folder case makes one decision and
 * compares its action, both folder lists and whether there is a message. The held policy runs
 * through both parts: it must make the folders wait rather than be dropped, and mark the report as
 * unreadable.
 */
import { expect, test } from 'vitest';
import { FOLDERS_POLICY_UNREAD, folderPolicyDecision } from './folder-decisions.ts';
import {
  commandsUnruled,
  managedSettingsBody,
  managedSettingsDigest,
  managedSettingsReport,
} from './managed-settings-report.ts';
import { HELD_POLICY } from './policy-views.ts';

const folders = (...roots: string[]) => roots.map(root => ({ root }));

// The first folder decides how much is lost: with only /w allowed, a refused /x in a later place
// drops alone, but in first place it takes /w with it.
test.each([
  ['nothing is managed', {}, folders('/a', '/b'), 'keep', ['/a', '/b']],
  ['there are no folders', { folders: 'off' as const }, [], 'keep', []],
  ['the policy is held', HELD_POLICY, folders('/a', '/b'), 'wait', ['/a', '/b']],
  ['sharing is off', { folders: 'off' as const, allowedFolders: [['/']] }, folders('/a'), 'drop-all', []],
  [
    'an added folder is refused',
    { allowedFolders: [['/w']] },
    folders('/w', '/x', '/w/y'),
    'drop-added',
    ['/w', '/w/y'],
  ],
  ['the first folder is refused', { allowedFolders: [['/w']] }, folders('/x', '/w'), 'drop-all', []],
  [
    'one source allows and one does not',
    { allowedFolders: [['/w'], ['/v']] },
    folders('/w/a'),
    'drop-all',
    [],
  ],
  ['a source allows no folder', { allowedFolders: [[]] }, folders('/w'), 'drop-all', []],
])('when %s', (_, policy, given, action, kept) => {
  const decision = folderPolicyDecision(policy, given);
  expect(decision.action).toBe(action);
  expect(decision.keep).toEqual(folders(...kept));
  // Kept and dropped folders must together make up the given list, so that none disappears
  // unreported.
  expect(decision.drop).toEqual(given.filter(folder => !kept.includes(folder.root)));
  expect(decision.message === null).toBe(action === 'keep');
});

test('a held policy is never blamed on the organization', () => {
  expect(folderPolicyDecision(HELD_POLICY, folders('/a')).message).toBe(FOLDERS_POLICY_UNREAD);
  expect(folderPolicyDecision({ folders: 'off' }, folders('/a')).message).toMatch(/^Your organization/);
});

test('the report’s text and digest are those that the service compares', () => {
  const empty = managedSettingsReport({ networkAllowedDomains: ['a.example'] });
  expect(managedSettingsBody(empty)).toBe(
    '{"outsideSandboxOff":false,"bypassOff":false,"forbiddenCommandPrefixes":[],"promptedCommandPrefixes":[],"unreadable":false}',
  );
  expect(managedSettingsDigest(empty)).toBe(
    '0538522281840f609a1b0e8a8a8113a7ed93abcda94bc66c587dc08654f8f9b6',
  );
  // A network limit alone does not count as a command rule, while a single prompted prefix does.
  expect(commandsUnruled(empty)).toBe(true);
  expect(commandsUnruled(managedSettingsReport({ promptCommands: [['git']] }))).toBe(false);
  expect(managedSettingsReport(HELD_POLICY)).toEqual({
    outsideSandboxOff: true,
    bypassOff: true,
    forbiddenCommandPrefixes: [],
    promptedCommandPrefixes: [],
    unreadable: true,
  });
});
