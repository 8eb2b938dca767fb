/*
 * Feeds the group a known answer, an unknown one and none at all, and expects the last two to
 * become "unknown".
 */
import { expect, test } from 'vitest';
import { recordedTransport } from '../testing/recorded-transport.ts';
import { BROWSER_EXTENSION_CHANNELS } from './contract.ts';
import { createBrowserExtensionGroup } from './group.ts';

test('the page is told one of four answers, whatever came', async () => {
  const installed = (answers?: Record<string, unknown>) =>
    createBrowserExtensionGroup(recordedTransport(answers).transport).installed();
  expect(await installed({ [BROWSER_EXTENSION_CHANNELS.installed]: 'disabled' })).toBe('disabled');
  // toString is a name that plain objects inherit, so a lookup by property instead of by list
  // would let it through.
  expect(await installed({ [BROWSER_EXTENSION_CHANNELS.installed]: 'toString' })).toBe('unknown');
  expect(await installed()).toBe('unknown');
});
