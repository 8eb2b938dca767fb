/*
 * Turns the scan of a folder and the record kept for a person into one answer about trust. An
 * untrusted folder is described by counts and flags, a trusted one by names and by comparing each
 * kind's digest with the recorded one. Both answers end in the same shown settings. A null digest
 * means the folder has nothing of that kind.
 */
import {
  type FolderHooksTrust,
  MAX_TRUST_VARIABLES,
  type ShownFolderSettings,
  type TrustedFolder,
  type TrustKind,
  type UntrustedFolder,
} from '../../bridge/folder-trust/contract.ts';
import { agentName, skillDirectoryName } from '../../settings/definitions/definition-names.ts';
import type { FolderScan, TrustDigests } from './folder-scan.ts';

/** What is recorded about a person and a folder. */
export interface TrustRecord {
  trusted: boolean;
  /** What the folder was trusted for. */
  digests: TrustDigests;
  /** What the trust question was last answered for. */
  answered: string | null;
}

/** The words in which an answered question is remembered. A folder without language servers keeps the older form. */
export const answeredText = ({ hooks, mcp, permissions, lsp }: TrustDigests) =>
  JSON.stringify([hooks, mcp, permissions, ...(lsp === null ? [] : [lsp])]);

export function trustAnswer(scan: FolderScan, record: TrustRecord): TrustedFolder | UntrustedFolder {
  const shown = shownSettings(scan, record);
  const { digests, hookCount } = scan;
  const has = (kind: TrustKind) => digests[kind] !== null;
  if (!record.trusted) {
    // With a hooks digest but a hookCount of 0, hasHooks is false, although the shown settings
    // still carry the digest.
    return {
      ok: true,
      trusted: false,
      skillCount: scan.skills.length,
      agentCount: scan.agents.length,
      hasHooks: has('hooks') && hookCount !== 0,
      hasMcp: has('mcp'),
      ...(has('permissions') && { hasPermissions: true }),
      ...(has('lsp') && { hasLsp: true }),
      ...shown,
    };
  }

  // Something trusted earlier that has since gone from the folder gives 'none', not 'changed'. A
  // kind that is new since then has a null recorded digest, which differs from the scanned one and
  // gives 'changed'.
  const trustOf = (kind: TrustKind): FolderHooksTrust => {
    if (!has(kind)) return 'none';
    return digests[kind] === record.digests[kind] ? 'trusted' : 'changed';
  };
  // With no hooks left, only 'trusted' is lowered to 'none' below; 'changed' still comes through.
  const hooks = trustOf('hooks');
  return {
    ok: true,
    trusted: true,
    skills: scan.skills.map(skillDirectoryName),
    agents: scan.agents.map(agentName),
    // Trusted variables alone are no hooks.
    hooks: hooks === 'trusted' && hookCount === 0 ? 'none' : hooks,
    mcp: trustOf('mcp'),
    ...(has('permissions') && { permissions: trustOf('permissions') }),
    ...(has('lsp') && { lsp: trustOf('lsp') }),
    ...shown,
  };
}

function shownSettings(scan: FolderScan, { answered }: TrustRecord): ShownFolderSettings {
  const { digests, envNames, personSkills } = scan;
  // Spreading false adds no key, so absent settings are left out. A change in any digest alters
  // the answered text, which drops the answered flag.
  return {
    hooksDigest: digests.hooks,
    mcpDigest: digests.mcp,
    ...(digests.permissions !== null && {
      permissionsDigest: digests.permissions,
      permissionsAllow: scan.allowRules,
    }),
    ...(digests.lsp !== null && { lspDigest: digests.lsp }),
    ...shownVariables(scan, 'mcp'),
    ...shownVariables(scan, 'lsp'),
    ...(digests.hooks !== null && envNames.length > 0 && { envNames }),
    ...(personSkills.length > 0 && { personSkills }),
    ...(answered === answeredText(digests) && { answered: true }),
  };
}

function shownVariables({ digests, variables }: FolderScan, kind: 'mcp' | 'lsp'): ShownFolderSettings {
  const names = variables[kind];
  // Checked before the digest, so the flag can appear for a kind that has none. A list of exactly
  // the maximum is still named.
  if (names.length > MAX_TRUST_VARIABLES) return { [`${kind}TooManyVariables`]: true };
  return digests[kind] !== null && names.length > 0 ? { [`${kind}Variables`]: names } : {};
}
