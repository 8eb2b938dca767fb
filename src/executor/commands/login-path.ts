import { withDeadline } from '../../foundation/async/deadline.ts';
import { existingLocalRealpath } from '../../foundation/paths/existing-real-path.ts';
import { pathEntriesOn, pathRulesOf } from '../../foundation/paths/path-keys.ts';
import { gitSearchPath } from '../../git/outside-grants.ts';

export interface LoginPathDeps {
  platform: NodeJS.Platform;
  /** The PATH of the person's login shell, when it could be read. */
  loginPath: string | undefined;
}

/** The login shell's PATH for a program that may use nothing out of these folders. */
export type LoginPathOutside = (folders: readonly string[]) => Promise<string | undefined>;

/** A folder on a sleeping drive counts as one that leads nowhere. */
const FOLDER_READ_MS = 2_000;

export function createLoginPath({ platform, loginPath }: LoginPathDeps): LoginPathOutside {
  let searched: Promise<Map<string, string | null>> | undefined;

  return async folders => {
    if (!loginPath) return undefined;
    searched ??= realPathsOf(pathEntriesOn(pathRulesOf(platform))(loginPath));
    const [onPath, used] = await Promise.all([searched, realPathsOf(folders)]);
    // Where a folder of the call leads cannot be told, so nothing can be said to lie outside it.
    if ([...used.values()].includes(null)) return undefined;
    return gitSearchPath(
      platform,
      { PATH: loginPath },
      folders,
      path => onPath.get(path) ?? used.get(path) ?? null,
    );
  };
}

async function realPathsOf(folders: readonly string[]): Promise<Map<string, string | null>> {
  return new Map(
    await Promise.all(folders.map(async folder => [folder, await realPathInTime(folder)] as const)),
  );
}

function realPathInTime(folder: string): Promise<string | null> {
  const late = () => new Error(`${folder} did not answer in time`);
  return withDeadline(() => existingLocalRealpath(folder), FOLDER_READ_MS, late).catch(() => null);
}
