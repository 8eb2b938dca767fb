import { createHash } from 'node:crypto';
import type { DevicePolicy } from './device-policy.ts';

/**
 * The organization's rules for commands, as the service needs them to decide a turn. The order of the fields
 * is part of it: the service and the executor compare digests of its text.
 */
export interface ManagedSettingsReport {
  outsideSandboxOff: boolean;
  bypassOff: boolean;
  forbiddenCommandPrefixes: string[][];
  promptedCommandPrefixes: string[][];
  unreadable: boolean;
}

export const managedSettingsReport = (policy: DevicePolicy): ManagedSettingsReport => ({
  outsideSandboxOff: policy.outsideSandbox === 'off',
  bypassOff: policy.bypass === 'off',
  forbiddenCommandPrefixes: (policy.forbiddenCommands ?? []).map(words => [...words]),
  promptedCommandPrefixes: (policy.promptCommands ?? []).map(words => [...words]),
  unreadable: policy.commandRules === 'unreadable',
});

/** The text that the service receives and that the digest is taken of. */
export const managedSettingsBody = (report: ManagedSettingsReport) => JSON.stringify(report);

export const managedSettingsDigest = (report: ManagedSettingsReport) =>
  createHash('sha256').update(managedSettingsBody(report)).digest('hex');

/** Whether the organization rules nothing about commands on this computer. */
export const commandsUnruled = (report: ManagedSettingsReport) =>
  Object.values(report).every(value => (Array.isArray(value) ? value.length === 0 : value === false));
