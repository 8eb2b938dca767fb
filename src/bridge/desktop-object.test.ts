/*
 * Checks the object that pages receive against a recorded transport: which members it has, and how
 * it reads the version.
 */
import { expect, test } from 'vitest';
import { createDesktopObject } from './desktop-object.ts';
import { recordedTransport } from './testing/recorded-transport.ts';

test('a page finds every group, in order', () => {
  // Keys come in insertion order and the array comparison is strict about it, so a moved group
  // fails too.
  expect(Object.keys(createDesktopObject(recordedTransport().transport))).toEqual([
    'getVersion',
    'updates',
    'files',
    'device',
    'deviceSwitches',
    'terminal',
    'folderTrust',
    'customize',
    'notifications',
    'browserExtension',
    'settingsFiles',
    'agentImport',
  ]);
});

test('a version that is no text reads as none, and a failed request fails', async () => {
  const channel = 'corvanta:app:get-version';
  const versionOf = (answers: object) =>
    createDesktopObject(recordedTransport({ ...answers }).transport).getVersion();
  expect(await versionOf({ [channel]: '1.2.3' })).toBe('1.2.3');
  expect(await versionOf({ [channel]: { version: '1.2.3' } })).toBe('');
  // No answer is recorded here, and `getVersion` lets the rejection through.
  await expect(versionOf({})).rejects.toThrow();
});
