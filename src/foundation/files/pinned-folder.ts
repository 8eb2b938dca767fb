import { constants } from 'node:fs';
import { open, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { stillResolvesTo } from '../paths/file-probes.ts';

/**
 * A folder kept hold of while something in it changes. Another program may put a link in its place at any moment: what
 * is done at a path that `at` gives happens in this very folder all the same.
 */
export interface PinnedFolder {
  at(name: string): string;
  /** Whether the folder is still found by its own path. */
  isInPlace(): Promise<boolean>;
}

/** `folder` must be a real path, without links on its way. */
export async function inPinnedFolder<T>(
  folder: string,
  work: (pinned: PinnedFolder) => Promise<T>,
  platform = process.platform,
): Promise<T> {
  // Only Linux leads through an open folder. Elsewhere a look just before the change has to do.
  if (platform !== 'linux') {
    return work({ at: name => join(folder, name), isInPlace: () => stillResolvesTo(folder) });
  }
  const handle = await open(folder, constants.O_RDONLY | constants.O_DIRECTORY);
  const opened = `/proc/self/fd/${handle.fd}`;
  try {
    return await work({
      at: name => join(opened, name),
      isInPlace: async () => (await readlink(opened)) === folder,
    });
  } finally {
    await handle.close().catch(() => {});
  }
}
