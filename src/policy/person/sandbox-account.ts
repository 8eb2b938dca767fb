import { withinOn } from '../../foundation/paths/path-keys.ts';
import type { ExecTarget } from './git-install.ts';

/** The Windows account under which sandboxed commands run. */
export interface SandboxAccount {
  /** Its security identifier, or null while it is not set up. */
  sid(): Promise<string | null>;
  /** Lets the next call ask again. */
  forget(): void;
}

export interface SandboxAccountStatus {
  provisioned: boolean;
  sid?: string | null | undefined;
}

/** Keeps the account's identifier once it is provisioned. */
export function sandboxAccount(readStatus: () => Promise<SandboxAccountStatus | null>): SandboxAccount {
  let known: string | null = null;
  return {
    async sid() {
      if (known !== null) return known;
      const status = await readStatus();
      if (status?.provisioned && status.sid) known = status.sid;
      return known;
    },
    forget() {
      known = null;
    },
  };
}

/** What the account's reader uses of the confinement runtime. */
export interface AccountRuntime<Helper> {
  resolveKtzWin(config: { path: string }): Helper;
  getWindowsSandboxUserStatusAsync(options: { ktzWin: Helper }): Promise<SandboxAccountStatus>;
}

/** The account as the confinement runtime reports it; without a helper program there is none. */
export function ktzSandboxAccount<Helper>(
  loadRuntime: () => AccountRuntime<Helper> | Promise<AccountRuntime<Helper>>,
  helperPath: () => string | null | undefined,
): SandboxAccount {
  return sandboxAccount(async () => {
    const path = helperPath();
    if (!path) return null;
    const runtime = await loadRuntime();
    return runtime.getWindowsSandboxUserStatusAsync({ ktzWin: runtime.resolveKtzWin({ path }) });
  });
}

/** Answers which of the targets' folders, those above them and those inside walked ones the account could change. */
export type ChangeableFolders = (
  targets: readonly ExecTarget[],
  sid: string,
  signal?: AbortSignal,
) => Promise<{ bad: readonly string[] }>;

/** Answers the paths of the targets that a sandboxed command could have changed. */
export type MayChange = (targets: readonly ExecTarget[], signal?: AbortSignal) => Promise<Set<string>>;

export function sandboxMayChangeVia(
  platform: NodeJS.Platform,
  account: SandboxAccount,
  changeableFolders: ChangeableFolders,
): MayChange {
  return async (targets, signal) => {
    if (platform !== 'win32' || targets.length === 0) return new Set();
    try {
      const sid = await account.sid();
      if (sid === null) return new Set();
      return targetsReached(targets, (await changeableFolders(targets, sid, signal)).bad);
    } catch (failure) {
      // The account may have been set up anew under another identifier.
      account.forget();
      throw failure;
    }
  };
}

/** The paths of the targets that lie in a changeable folder or, when walked, hold one. */
export function targetsReached(targets: readonly ExecTarget[], changeable: readonly string[]): Set<string> {
  const within = withinOn('win32');
  const reached = targets.filter(({ path, walk }) =>
    changeable.some(folder => within(folder, path) || (walk && within(path, folder))),
  );
  return new Set(reached.map(({ path }) => path));
}
