import type { DevicePolicy } from './device-policy.ts';

/**
 * In force until the organization's policy has been read, and again after a read fails: whatever it could
 * forbid is forbidden. A policy is held by being this very record, never by having the same fields.
 */
export const HELD_POLICY: DevicePolicy = Object.freeze({
  commands: 'off',
  outsideSandbox: 'off',
  folders: 'off',
  bypass: 'off',
  repositoryHooks: 'off',
  commandRules: 'unreadable',
  localMcp: 'off',
  networkDeniedDomains: Object.freeze(['*']),
});

export const policyHeld = (policy: DevicePolicy) => policy === HELD_POLICY;

/** The policy that a getter gives. Without one nothing is managed; one that fails leaves everything held. */
export function policyOrHeld(read: (() => DevicePolicy | null | undefined) | null | undefined): DevicePolicy {
  try {
    return read?.() ?? {};
  } catch {
    return HELD_POLICY;
  }
}

export const outsideSandboxAllowed = (policy: DevicePolicy) => policy.outsideSandbox !== 'off';
export const bypassAllowedBy = (policy: DevicePolicy) => policy.bypass !== 'off';

/** Whether the person's Bypass is on and the organization lets it be. */
export function bypassRecorded(
  policy: DevicePolicy,
  record: { on(principal: string): boolean } | null | undefined,
  principal: string,
): boolean {
  if (!bypassAllowedBy(policy)) return false;
  try {
    return record?.on(principal) === true;
  } catch {
    return false;
  }
}

/** The hosts that the organization allows and denies to commands. */
export interface ManagedNetwork {
  allowed: string[];
  denied: string[];
}

export const managedNetworkOf = (policy: DevicePolicy): ManagedNetwork => ({
  allowed: [...(policy.networkAllowedDomains ?? [])],
  denied: [...(policy.networkDeniedDomains ?? [])],
});

/** Equal for two networks exactly when they allow and deny the same hosts. */
export const managedNetworkKey = ({ allowed, denied }: ManagedNetwork) =>
  JSON.stringify([hostSet(allowed), hostSet(denied)]);

const hostSet = (hosts: readonly string[]) => [...new Set(hosts.map(host => host.toLowerCase()))].sort();

/** Said when an act waits for the policy: what can't be done now, and what to do again. */
export const policyUnread = (refused: string, again: string) =>
  `Dovra could not read this computer's managed settings yet, so ${refused} right now. ` +
  `It tries again on its own; ${again} in a moment.`;

/**
 * The refusal to show. The held policy refuses everything, and a person is then told that the settings are
 * not read yet, rather than that the organization forbids the act.
 */
export function policyWords(unread: boolean, refusal: string | null, unreadSentence: string): string | null {
  if (refusal === null) return null;
  return unread ? unreadSentence : refusal;
}
