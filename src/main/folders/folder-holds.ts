import { anyOverlap } from '../../foundation/paths/path-keys.ts';

interface FolderHold {
  roots: readonly string[];
  ended: Promise<void>;
}

/**
 * Lets one step at a time change folders as a whole. Between the last wait and what follows from it nothing else
 * runs: neither two holds nor a hold and a device command (whose host asks `writingIn` first) ever overlap.
 */
export function createFolderHolds(commandRunningIn: (root: string) => boolean) {
  const holds = new Set<FolderHold>();
  /** Folders that are being looked at; "disturbed" once a hold over one started or ended. */
  const looks = new Set<{ root: string; disturbed: boolean }>();

  async function holdFolders<T>(
    roots: readonly string[],
    step: () => T | PromiseLike<T>,
  ): Promise<T | 'busy'> {
    for (let other = holdOver(roots); other; other = holdOver(roots)) await other.ended;
    if (roots.some(commandRunningIn)) return 'busy';
    let end = () => {};
    const hold = { roots, ended: new Promise<void>(resolve => (end = resolve)) };
    holds.add(hold);
    disturb(roots);
    try {
      return await step();
    } finally {
      holds.delete(hold);
      disturb(roots);
      end();
    }
  }

  /** Acts on a folder that is there while no hold changes it; null when it is no folder. */
  async function whenAtRest<T>(
    root: string,
    isFolder: () => Promise<boolean>,
    act: () => T,
  ): Promise<T | null> {
    const look = { root, disturbed: false };
    looks.add(look);
    try {
      for (;;) {
        look.disturbed = false;
        if (!(await isFolder())) return null;
        const other = holdOver([root]);
        if (!other && !look.disturbed) return act();
        await other?.ended;
      }
    } finally {
      looks.delete(look);
    }
  }

  function holdOver(roots: readonly string[]): FolderHold | undefined {
    return [...holds].find(hold => anyOverlap(hold.roots, roots));
  }

  function disturb(roots: readonly string[]): void {
    for (const look of looks) if (anyOverlap(roots, [look.root])) look.disturbed = true;
  }

  return { holdFolders, whenAtRest, writingIn: (root: string) => holdOver([root]) !== undefined };
}
