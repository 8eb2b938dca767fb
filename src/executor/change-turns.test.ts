import { expect, test } from 'vitest';
import { type ManagedSettingsReport, managedSettingsDigest } from '../policy/managed-settings-report.ts';
import { createChangeTurns } from './change-turns.ts';

const report: ManagedSettingsReport = {
  outsideSandboxOff: false,
  bypassOff: true,
  forbiddenCommandPrefixes: [],
  promptedCommandPrefixes: [],
  unreadable: false,
};
const digest = managedSettingsDigest(report);

test.each([
  ['a call that names no settings', report, {}, false],
  ['the settings in force among others', report, { managed_reports: ['older', digest] }, false],
  ['other settings', report, { managed_reports: ['older'] }, true],
  ['no settings', report, { managed_reports: [] }, true],
  ['a text in place of a list', report, { managed_reports: digest }, true],
  ['any settings while none are known here', null, { managed_reports: [digest] }, true],
])('decided under %s', (_case, inForce, args, stale) => {
  let sentAgain = 0;
  const turns = createChangeTurns({ managedReport: () => inForce, onStaleReport: () => sentAgain++ });
  expect(turns.staleReport(args)).toBe(stale);
  expect(sentAgain).toBe(stale ? 1 : 0);
});

test('changes and commands keep out of overlapping folders, and let each go with its own claim', () => {
  const { claimFolder } = createChangeTurns({ managedReport: () => null, onStaleReport() {} });
  const releaseFirst = claimFolder('/work/src', 'write');
  const releaseSecond = claimFolder('/work', 'write');
  expect(claimFolder('/work-elsewhere', 'command')).not.toBeNull();
  releaseSecond?.();
  releaseSecond?.();
  expect(claimFolder('/work', 'command')).toBeNull();
  releaseFirst?.();
  expect(claimFolder('/work', 'command')).not.toBeNull();
  expect(claimFolder('/work/src/deep', 'write')).toBeNull();
});
