/*
 * Finds the folder on disk for a call's area and tests, just before the call changes something,
 * that the folder is still the one that was granted. base asks rootFor for the grant and records
 * it in ctx.used. The other methods work from these records, so base must come first: stillGranted
 * asks again for the recorded roots, while inFirstFolder, addedRootsFor and addedMounts read the
 * latest record. Refusals are mostly thrown; addedRootsFor leaves folders out instead.
 */
import { FOLDER_MOUNT_PREFIX } from '../bridge/files/workspace-paths.ts';
import { existingLocalRealpath } from '../foundation/paths/existing-real-path.ts';
import { stillResolvesTo } from '../foundation/paths/file-probes.ts';
import { addedFolderPath, inFolderByName } from '../policy/folder-names-in-paths.ts';
import {
  linkOrUnknown,
  type PersonFolder,
  personFolderDir,
  personFolderOf,
} from '../policy/person-definitions.ts';
import { type DeviceEnvelope, fail, Refusal, refuse } from './contract/envelope.ts';
import { type GrantRecord, type GrantRefusal, TRUST_DIGESTS, type TrustDigest } from './contract/messages.ts';
import {
  CALL_CANCELLED,
  FILES_ONLY,
  FOLDER_MUST_NAME,
  MANAGED_SETTINGS_CHANGED,
  MOVED,
  PERSON_AREA_REFUSAL,
} from './contract/refusal-texts.ts';
import { folderOwnedRefusal, mcpServerRefusal } from './folder-owned.ts';
import { mkdirChecked, refusalOf, safeJoin } from './folder-paths.ts';
import type { BaseOptions, ChangeTurns, FolderAccess, MainAnswers, OpContext, Places } from './operation.ts';
import { isOwnArea, ownArea, ownAreaLevels } from './own-areas.ts';

export interface FolderAccessDeps extends Pick<MainAnswers, 'rootFor'>, Places {
  turns: Pick<ChangeTurns, 'staleReport'>;
}

/**
 * Keeps nothing between calls itself; what one method leaves for another lies in the context.
 */
export function createFolderAccess({ rootFor, turns, ...places }: FolderAccessDeps): FolderAccess {
  async function base(
    ctx: OpContext,
    sessionId: string,
    area: unknown,
    folder: unknown,
    options: BaseOptions = {},
  ): Promise<string> {
    const personFolder = personFolderOf(area);
    if (personFolder) return personBase(ctx, sessionId, personFolder);
    if (area !== 'root' && !isOwnArea(area)) refuse(`unknown area: ${asText(area)}`);
    // Only the root area takes a folder name, and an empty one does not count. Leaving the name
    // out means the first folder. This stands before grantOf so that a malformed call asks
    // nothing.
    if (folder !== undefined && (area !== 'root' || typeof folder !== 'string' || folder === '')) {
      refuse(FOLDER_MUST_NAME, { code: 'no_folder' });
    }

    const grant = await grantOf(sessionId, folder);
    // With the folders work and lib, naming lib passes and naming work is refused, unless
    // grantName says that the name comes from a record.
    if (folder !== undefined && !options.grantName && grant.folders[0] === folder) {
      refuse(firstFolderNamed(folder), { code: 'no_folder' });
    }
    // An operation that depends on trust still gets the plain record when the grant is not
    // trusted. The record is added before the disk test, so it stays even when that test throws.
    ctx.used.push(
      options.trustDependent && grant.trusted ? underTrust(grant, options.reliesOn) : asGranted(grant),
    );
    if (!(await stillResolvesTo(grant.root))) throw moved();
    return area === 'root' ? grant.root : ownArea(ownAreaLevels(places, sessionId, area, grant.root), area);
  }

  /** Reading the person's own definitions takes a shared folder too: without one, the conversation has no computer. */
  async function personBase(ctx: OpContext, sessionId: string, folder: PersonFolder): Promise<string> {
    // refuse throws, so path is a value from here on.
    const path = ctx.personPath ?? refuse(PERSON_AREA_REFUSAL);
    // The returned root is not needed. The call is made for its refusals and for its record,
    // without which stillGranted would refuse.
    await base(ctx, sessionId, 'root', undefined);
    const dir = personFolderDir(places.home, folder);
    const real = dir && (await existingLocalRealpath(dir));
    if (!real || (await linkOrUnknown(real, path))) refuse(PERSON_AREA_REFUSAL, { code: 'outside_grant' });
    return real;
  }

  // Turns an answer that is a refusal into a thrown one, keeping its sentence and code.
  async function grantOf(sessionId: string, folder?: string): Promise<GrantRecord> {
    const answer = await rootFor(sessionId, folder);
    if (isRefusal(answer)) throw new Refusal(fail(answer.error, { code: answer.code }));
    return answer;
  }

  // Reads a path that begins with a shared folder's name: work/src/a.ts becomes src/a.ts when work
  // is the first folder. A path into an added folder is refused with its proper spelling, or
  // returned as it is with asWritten. Calls that name a folder or another area, and paths that are
  // no strings, pass through unchanged.
  const inFirstFolder: FolderAccess['inFirstFolder'] = async (ctx, args, root, path, options = {}) => {
    if (args.area !== 'root' || args.folder !== undefined || typeof path !== 'string') return path;
    const folders = ctx.used.at(-1)?.folders;
    if (!folders) return path;
    const placed = await inFolderByName(path, folders, root);
    if ('at' in placed) return placed.at;
    return options.asWritten
      ? path
      : refuse(addedFolderPath(placed.added, placed.inside), { code: 'no_folder' });
  };

  const stillGranted: FolderAccess['stillGranted'] = async (ctx, sessionId, { command = false } = {}) => {
    stillWanted(ctx);
    // Without a record there is nothing to compare with, and an empty loop would let the call
    // through.
    if (ctx.used.length === 0) throw moved();
    // Several areas may rest on one root; each root is asked for once, by the folder name of its
    // first record.
    const tested = new Set<string>();
    for (const read of ctx.used) {
      if (tested.has(read.root)) continue;
      tested.add(read.root);
      const now = await grantOf(sessionId, read.folder);
      // One shared id is enough: a record with grants a and b still matches b and c, but not c
      // alone.
      const same = now.root === read.root && now.grants.some(id => read.grants.includes(id));
      if (!same || !(await stillResolvesTo(now.root))) throw moved();
      // Judged by the fresh answer, so trust or permission changed since base counts at once.
      const refusal = command ? commandRefusal(ctx, now) : null;
      if (refusal) throw new Refusal(refusal);
    }
    // The call may have been cancelled while the main process was asked; what follows changes something.
    stillWanted(ctx);
  };

  // Adds to the folder test that the managed settings behind these arguments are not stale.
  const stillCurrent: FolderAccess['stillCurrent'] = async (ctx, sessionId, args) => {
    await stillGranted(ctx, sessionId);
    if (turns.staleReport(args)) refuse(MANAGED_SETTINGS_CHANGED, { code: 'managed_settings_changed' });
  };

  // Unlike base, passes over a folder that is refused, for files only or moved, so one such folder
  // does not stop the call.
  const addedRootsFor: FolderAccess['addedRootsFor'] = async (ctx, sessionId) => {
    // Taken before the loop, because each push below makes another record the latest.
    const primary = ctx.used.at(-1);
    const roots: string[] = [];
    for (const name of primary?.folders ?? []) {
      if (name === primary?.folder) continue;
      const grant = await rootFor(sessionId, name);
      if (isRefusal(grant) || grant.filesOnly || !(await stillResolvesTo(grant.root))) continue;
      // Recording the folder makes stillGranted test it too.
      ctx.used.push(asGranted(grant));
      roots.push(grant.root);
    }
    ctx.added = roots;
    return roots;
  };

  return {
    base,
    inFirstFolder,
    stillGranted,
    stillCurrent,
    mkdirChecked,
    addedRootsFor,
    // Works from the recorded names alone and asks nothing: the folders work and lib give one
    // mount, for lib.
    addedMounts: ctx =>
      (ctx.used.at(-1)?.folders ?? []).slice(1).map(name => `${FOLDER_MOUNT_PREFIX}${name}`),
    safeJoin,
    refusalOf,
  };
}

function isRefusal(answer: GrantRecord | GrantRefusal): answer is GrantRefusal {
  return 'error' in answer;
}

/** The settlement then tests the folder and its grants, not the person's trust in its settings. */
function asGranted({ trusted: _, ...grant }: GrantRecord): GrantRecord {
  return grant;
}

/** The settlement then also refuses once trust is withdrawn or one of these digests has changed. */
export function underTrust(grant: GrantRecord, reliesOn: readonly TrustDigest[] = []): GrantRecord {
  // The digests are deleted from a copy, so the grant passed in stays whole.
  const record = { ...grant };
  for (const digest of TRUST_DIGESTS) if (!reliesOn.includes(digest)) delete record[digest];
  return record;
}

/** What forbids a command, or its output, in a folder that is still shared. */
function commandRefusal(ctx: OpContext, grant: GrantRecord): DeviceEnvelope | null {
  // Comes first, since it forbids commands whatever the trust.
  if (grant.filesOnly) return fail(FILES_ONLY, { code: 'files_only' });
  const { folderOwned, mcpServer } = ctx;
  // Hooks and servers are judged only against the grant of the folder they belong to; for the
  // other roots in the loop they give null.
  return (
    (folderOwned?.root === grant.root ? folderOwnedRefusal(folderOwned, grant) : null) ??
    (mcpServer?.root === grant.root ? mcpServerRefusal(mcpServer.server, grant, ctx.companyMcp) : null)
  );
}

function stillWanted(ctx: OpContext): void {
  // A call without a signal counts as wanted.
  if (ctx.signal?.aborted) refuse(CALL_CANCELLED, { cancelled: true });
}

function moved(): Refusal {
  return new Refusal(fail(MOVED, { code: 'no_grant' }));
}

function firstFolderNamed(folder: string): string {
  return `@${folder} is this conversation's first folder: its files are at the workspace's own paths, not under @${folder}/.`;
}

function asText(value: unknown): string {
  // JSON.stringify gives undefined for undefined, which String turns into a word for the message.
  return typeof value === 'string' ? value : String(JSON.stringify(value));
}
