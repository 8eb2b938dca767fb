import { type BigIntStats, closeSync, openSync, readlinkSync } from 'node:fs';
import { open, readlink, stat } from 'node:fs/promises';
import { stillResolvesTo } from '../paths/file-probes.ts';

/**
 * A file or folder kept hold of while it is used. Another program may put a link in its place at any moment, and take it
 * away again before anyone looks: what is done through `path` happens to this very entry all the same.
 */
export interface PinnedPath {
  path: string;
  /** Whether the entry is still found by its own path, through no link. */
  isInPlace(): Promise<boolean>;
}

/** Linux: names an entry without opening it, so neither a pipe nor a missing permission is in the way. */
const O_PATH = 0o10000000;

/** `place` must be a real path. */
export async function withPinned<T>(
  place: string,
  work: (pinned: PinnedPath) => Promise<T>,
  platform = process.platform,
): Promise<T> {
  // Only Linux leads through an open entry, and tells its true path. Elsewhere a look at the path has to do.
  if (platform !== 'linux') return work({ path: place, isInPlace: () => stillResolvesTo(place) });
  const handle = await open(place, O_PATH);
  const path = pathOfOpened(handle.fd);
  try {
    return await work({ path, isInPlace: async () => (await readlink(path)) === place });
  } finally {
    await handle.close().catch(() => {});
  }
}

/** The status of what stands at a real path. A link that has come in its place, or on the way, counts as absence. */
export function statInPlace(place: string): Promise<BigIntStats> {
  return withPinned(place, async ({ path, isInPlace }) => {
    const [inPlace, status] = await Promise.all([isInPlace(), stat(path, { bigint: true })]);
    if (inPlace) return status;
    throw Object.assign(new Error('a link stands there'), { code: 'ENOENT' });
  });
}

/** An entry that a thread which may block keeps hold of, until it lets go. */
export interface HeldPath {
  path: string;
  /** Where the entry lies, whatever stands at its place by now; null where only its place can tell. */
  realPath(): string | null;
  letGo(): void;
}

export function holdSync(place: string, platform = process.platform): HeldPath {
  if (platform !== 'linux') return { path: place, realPath: () => null, letGo() {} };
  const opened = openSync(place, O_PATH);
  return {
    path: pathOfOpened(opened),
    realPath: () => realPathOfOpened(opened),
    letGo: () => closeSync(opened),
  };
}

/** Where an open file lies, whatever stands by now at the path that led to it; null where only that path can tell. */
export function realPathOfOpened(opened: number, platform = process.platform): string | null {
  return platform === 'linux' ? readlinkSync(pathOfOpened(opened)) : null;
}

function pathOfOpened(opened: number): string {
  return `/proc/self/fd/${opened}`;
}
