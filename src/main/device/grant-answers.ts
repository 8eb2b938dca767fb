/*
 * Answers two questions for an executor from the records as they stand: which folder a
 * conversation may use and on what terms, and whether a result read earlier may still leave the
 * computer. Both go through `sharedFolder`, which gathers the grants of the person's windows,
 * groups them by root and picks one. `grantOf` adds git, trust and policy to that root. `settle`
 * takes back the records a result was read under and checks them against fresh lookups, so a grant
 * withdrawn in between blocks the result.
 */
import { FOLDER_MOUNT_PREFIX, folderMountNames } from '../../bridge/files/workspace-paths.ts';
import {
  type GrantRecord,
  type GrantRefusal,
  type LinkedGit,
  type Settlement,
  TRUST_DIGESTS,
  type TrustDigest,
} from '../../executor/contract/messages.ts';
import { REVOKED } from '../../executor/contract/refusal-texts.ts';
import { isSamePath } from '../../foundation/paths/path-keys.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { mcpPolicyOf } from '../../policy/mcp-policy.ts';
import type { FilesHost, SessionGrantRef } from '../folders/files-host-contract.ts';

export interface GrantAnswersDeps {
  files: Pick<FilesHost, 'sessionGrants' | 'everGrantedRoots'>;
  windowsOf(principal: string): number[];
  trust: FolderTrustRecords;
  policy(): DevicePolicy;
  /** The folder that the separate copy at this root was made from. */
  copyOrigin(principal: string, root: string): string | null;
}

export interface FolderTrustRecords
  extends Record<TrustDigest, (principal: string, root: string) => string | null> {
  folderTrusted(principal: string, root: string): boolean;
}

/**
 * One root out of those shared with the conversation. `grants` holds each grant for exactly that
 * root, from whichever window it came.
 */
interface SharedFolder {
  root: string;
  grants: readonly SessionGrantRef[];
  /** Its mount name in the conversation. */
  folder: string;
  /**
   * Mount names of all roots, the primary first, so `folder` is one of its entries.
   */
  folders: string[];
}

/** Tells an executor which folder a conversation has, as all records stand at that moment. Nothing is kept. */
export function createGrantAnswers({ files, windowsOf, trust, policy, copyOrigin }: GrantAnswersDeps) {
  /** The conversation's primary folder, or the one with this mount name. */
  function sharedFolder(principal: string, sessionId: string, name?: string): SharedFolder | GrantRefusal {
    const grants = windowsOf(principal).flatMap(owner => files.sessionGrants(owner).get(sessionId) ?? []);
    if (grants.length === 0) return NOTHING_SHARED;
    // Several windows can share the same root, so grants are grouped by root and a root ranks by
    // its earliest grant. With /a granted at 5 and 9 and /b at 7, the order is /a, /b, and /a is
    // primary. If both grants of /a go, /b becomes primary.
    const roots = [...new Set(grants.map(({ root }) => root))]
      .map(root => grants.filter(grant => grant.root === root))
      .map(ofRoot => ({ grants: ofRoot, first: earliest(ofRoot) }))
      .sort((a, b) => a.first.grantedAt - b.first.grantedAt);
    const folders = folderMountNames(roots.map(({ first }) => first.name));
    // Names and roots share their index. An unknown name gives -1, so `chosen` is undefined and
    // the refusal lists the added folders, without the primary.
    const at = name === undefined ? 0 : folders.indexOf(name);
    const chosen = roots[at];
    if (!chosen) return noSuchFolder(name, folders.slice(1));
    return { root: chosen.first.root, grants: chosen.grants, folder: folders[at]!, folders };
  }

  function grantOf(principal: string, sessionId: string, name?: string): GrantRecord | GrantRefusal {
    if (typeof sessionId !== 'string') return NO_SESSION;
    const shared = sharedFolder(principal, sessionId, name);
    if ('error' in shared) return shared;
    const { root, grants, folder, folders } = shared;
    // `linkedGit` needs all grants to agree, while `copy` below is set as soon as one grant has
    // git directories. A record can thus say `copy` without `linkedGit`.
    const linkedGit = commonGit(grants);
    const origin = copyOrigin(principal, root);
    const managed = policy();
    const mcp = mcpPolicyOf(managed);
    const everGranted = files.everGrantedRoots();
    return {
      root,
      grants: grants.map(({ id }) => id),
      ...(grants.some(({ filesOnly }) => filesOnly) && { filesOnly: true }),
      ...(linkedGit && { linkedGit }),
      ...(grants.some(grant => grant.linkedGit) && { copy: true }),
      ...(origin !== null && { copyOrigin: origin }),
      ...trustOf(principal, root),
      ...(managed.repositoryHooks === 'off' && { repositoryHooksOff: true }),
      ...(Object.keys(mcp).length > 0 && { mcp }),
      ...(managed.httpHooks && { httpHooks: managed.httpHooks }),
      everGranted: everGranted.roots,
      ...(!everGranted.complete && { everGrantedIncomplete: true }),
      folder,
      folders,
    };
  }

  // An untrusted folder yields no fields at all, so its digests are not passed on. For a trusted
  // one, a digest that is null is left out rather than sent as null.
  function trustOf(principal: string, root: string): Pick<GrantRecord, 'trusted' | TrustDigest> {
    if (!trust.folderTrusted(principal, root)) return {};
    const digests = TRUST_DIGESTS.flatMap(kind => {
      const digest = trust[kind](principal, root);
      return digest === null ? [] : [[kind, digest] as const];
    });
    return { trusted: true, ...Object.fromEntries(digests) };
  }

  /** Whether a result may leave the computer: everything that it was read under must still hold. */
  function settle(principal: string, sessionId: unknown, used: unknown): Settlement {
    if (typeof sessionId !== 'string' || !Array.isArray(used)) return GIVEN_BACK;
    // A result that names no record still needs some folder to be shared with the conversation
    // now.
    if (used.length === 0) return 'error' in sharedFolder(principal, sessionId) ? GIVEN_BACK : { ok: true };
    /** Of each root, the grants under which all of the result was read. */
    const standing = new Map<string, string[]>();
    for (const record of used) {
      if (!isRecord(record) || typeof record.root !== 'string' || !Array.isArray(record.grants))
        return GIVEN_BACK;
      const name = typeof record.folder === 'string' ? record.folder : undefined;
      const shared = sharedFolder(principal, sessionId, name);
      // A mount name, or the primary place, can pass to another root when grants change, so the
      // root itself must match too.
      if ('error' in shared || shared.root !== record.root) return GIVEN_BACK;
      // Trust is compared only for a record that relied on it. Trust given after an untrusted read
      // does not matter.
      if (record.trusted === true && !isTrustedAs(record, trustOf(principal, shared.root))) return GIVEN_BACK;
      const current = standing.get(shared.root) ?? shared.grants.map(({ id }) => id);
      const { grants } = record;
      // The grants left shrink with each record of the same root. With g1 and g2 standing, a
      // record under g1 and g2 followed by one under g2 leaves g2. Records under g1 alone and then
      // g2 alone leave none, so the result is given back although both grants stand.
      const left = current.filter(id => grants.includes(id));
      if (left.length === 0) return GIVEN_BACK;
      standing.set(shared.root, left);
    }
    return { ok: true };
  }

  return { grantOf, settle };
}

export type GrantAnswers = ReturnType<typeof createGrantAnswers>;

const NOTHING_SHARED: GrantRefusal = {
  code: 'no_grant',
  error: "No folder on the person's computer is shared with this conversation. Ask them to share one.",
};
const NO_SESSION: GrantRefusal = { code: 'no_grant', error: 'No folder is shared with this conversation.' };
const GIVEN_BACK: Settlement = { error: REVOKED, code: 'no_grant' };

function noSuchFolder(name: string | undefined, added: readonly string[]): GrantRefusal {
  const named = (folder: string | undefined) => `${FOLDER_MOUNT_PREFIX}${folder}`;
  const others =
    added.length > 0
      ? `Its added folders: ${added.map(named).join(', ')}.`
      : 'It has one folder, at its own paths.';
  return {
    code: 'no_folder',
    error: `No folder named ${named(name)} is shared with this conversation. ${others}`,
  };
}

/**
 * On equal times the first in the list wins. The list must not be empty, since `reduce` has no
 * start value here.
 */
const earliest = (grants: readonly SessionGrantRef[]) =>
  grants.reduce((first, grant) => (grant.grantedAt < first.grantedAt ? grant : first));

/** The git directories of a copy count only when every grant vouches for the same ones. */
function commonGit(grants: readonly SessionGrantRef[]): LinkedGit | undefined {
  // A single grant with git directories agrees with itself. One grant without them makes the
  // answer undefined.
  const [first, ...others] = grants.map(({ linkedGit }) => linkedGit);
  return first && others.every(other => other && isSameGit(first, other)) ? first : undefined;
}

const isSameGit = (a: LinkedGit, b: LinkedGit) =>
  isSamePath(a.gitDir, b.gitDir) && isSamePath(a.commonDir, b.commonDir);

/** The result relied on the digests that its record names, and on no others. */
function isTrustedAs(
  record: Record<string, unknown>,
  now: Pick<GrantRecord, 'trusted' | TrustDigest>,
): boolean {
  // A digest missing from the record passes, whatever it is now. One that is named must equal the
  // present digest, so it fails when that digest has changed or is gone.
  return now.trusted === true && TRUST_DIGESTS.every(kind => (record[kind] ?? now[kind]) === now[kind]);
}
