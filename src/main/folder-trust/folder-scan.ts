import { TRUST_KINDS, type TrustKind } from '../../bridge/folder-trust/contract.ts';
import { withDeadline } from '../../foundation/async/deadline.ts';
import type { FoundDefinitions } from '../../settings/definitions/definition-names.ts';
import { findRepositoryDefinitions, personSkillNames } from '../../settings/definitions/find-definitions.ts';
import { folderSettingsShape, readFolderHooks } from '../../settings/hook-settings.ts';
import { readFolderLsp } from '../../settings/lsp-servers.ts';
import { readFolderMcp } from '../../settings/mcp-servers.ts';
import { readFolderAllowWithHooks, readFolderPermissions } from '../../settings/permission-rules.ts';

export const FOLDER_SCAN_TIMEOUT_MS = 10_000;

/** The digest of what a folder holds of each kind, or was trusted for; null for nothing. */
export type TrustDigests = Record<TrustKind, string | null>;

/** Everything about a folder on which a person decides whether to trust it, as it was at one moment. */
export interface FolderScan extends FoundDefinitions {
  digests: TrustDigests;
  /** Kinds of which the folder may hold more than the digest tells: something of them could not be read. */
  unread: readonly TrustKind[];
  allowRules: string[];
  /** What the folder's servers take from the person's environment. */
  variables: Record<'mcp' | 'lsp', string[]>;
  /** Null when the hooks could not be counted. */
  hookCount: number | null;
  /** What the folder's settings set for commands. */
  envNames: string[];
  personSkills: string[];
}

export const NO_DIGESTS: TrustDigests = { hooks: null, mcp: null, permissions: null, lsp: null };

export const EMPTY_SCAN: FolderScan = {
  skills: [],
  agents: [],
  digests: NO_DIGESTS,
  unread: [],
  allowRules: [],
  variables: { mcp: [], lsp: [] },
  hookCount: null,
  envNames: [],
  personSkills: [],
};

/** Fails only when the definitions cannot be read in time; every other read that fails counts as nothing. */
export async function scanFolder(root: string, home: string): Promise<FolderScan> {
  const [found, hooks, allowed, permissions, mcp, lsp, personSkills] = await Promise.all([
    inTime(signal => findRepositoryDefinitions(root, signal)),
    unlessFailed(() => readFolderHooks(root)),
    unlessFailed(() => readFolderAllowWithHooks(root)),
    unlessFailed(() => readFolderPermissions(root)),
    unlessFailed(() => readFolderMcp(root)),
    unlessFailed(() => readFolderLsp(root)),
    unlessFailed(signal => personSkillNames(home, signal)),
  ]);

  // Allow rules and hooks are trusted together, so that both digests must come from the same bytes.
  const hooksDigest = allowed ? allowed.hooks : (hooks?.digest ?? null);
  const agreed = hooks?.digest === hooksDigest ? hooks : null;
  const shape = agreed && folderSettingsShape(agreed);

  const isUnread: Record<TrustKind, boolean> = {
    hooks: !agreed || agreed.error !== undefined || agreed.envError !== undefined,
    mcp: !mcp || mcp.error !== undefined,
    permissions: allowed === undefined || !permissions || permissions.unreadable === true,
    lsp: !lsp || lsp.error !== undefined,
  };
  return {
    ...found,
    digests: {
      hooks: hooks && !agreed ? null : hooksDigest,
      mcp: mcp?.digest ?? null,
      permissions: allowed?.digest ?? null,
      lsp: lsp?.digest ?? null,
    },
    unread: TRUST_KINDS.filter(kind => isUnread[kind]),
    allowRules: allowed?.allow ?? [],
    variables: { mcp: mcp?.variables ?? [], lsp: lsp?.variables ?? [] },
    hookCount: shape?.hooks ?? null,
    envNames: shape?.envNames ?? [],
    personSkills: personSkills ?? [],
  };
}

/** A folder may lie on a disk that no longer answers. */
export const inTime = <T>(read: (signal: AbortSignal) => Promise<T>) =>
  withDeadline(read, FOLDER_SCAN_TIMEOUT_MS, () => new Error('the folder did not answer in time'));

const unlessFailed = <T>(read: (signal: AbortSignal) => Promise<T>) => inTime(read).catch(() => undefined);
