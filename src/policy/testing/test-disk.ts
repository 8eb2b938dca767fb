import { lstat, mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { FileIdentity } from '../../foundation/paths/file-probes.ts';
import { type JudgedDisk, statIdentified } from '../path-verdict.ts';

export type Entry = 'file' | 'folder' | { link: string };

/** What is on a disk, by its path in the home folder; folders stand before what they hold. */
export type Tree = Readonly<Record<string, Entry>>;

export interface TestDisk extends JudgedDisk {
  home: string;
  stat(path: string): Promise<FileIdentity>;
  /** Puts an entry in the place of what was there, or takes it away. */
  put(inside: string, entry: Entry | null): Promise<void>;
  remove(): Promise<void>;
}

/** A temporary folder of this computer, with real links. */
export async function realDisk(tree: Tree): Promise<TestDisk> {
  const home = await realpath(await mkdtemp(path.join(tmpdir(), 'larkpin-judged-')));
  const disk: TestDisk = {
    home,
    pathRules: path.posix,
    realpath,
    lstat,
    stat: statIdentified,
    async put(inside, entry) {
      const place = path.join(home, inside);
      // Moved away and not deleted: the next file could get the old one's number.
      await rename(place, `${place}.before`).catch(() => {});
      if (entry === 'folder') await mkdir(place);
      else if (entry === 'file') await writeFile(place, 'x');
      else if (entry !== null) await symlink(entry.link, place);
    },
    remove: () => rm(home, { recursive: true }),
  };
  for (const [inside, entry] of Object.entries(tree)) await disk.put(inside, entry);
  return disk;
}

/** A disk in memory on which a file answers to every name that Windows or macOS takes for its own. */
export async function madeUpDisk(platform: 'win32' | 'darwin', tree: Tree): Promise<TestDisk> {
  const [rules, home, keyOf] =
    platform === 'win32'
      ? ([path.win32, 'C:\\Users\\ann', windowsKey] as const)
      : ([path.posix, '/Users/ann', macKey] as const);
  const entries = new Map<string, { entry: Entry; ino: bigint }>();
  let lastIno = 0n;

  function entryNamed(folder: string, name: string): string {
    for (const place of entries.keys()) {
      if (rules.dirname(place) === folder && keyOf(rules.basename(place)) === keyOf(name)) return place;
    }
    throw failure('ENOENT');
  }

  function find(place: string, followLast: boolean, followed = 0): string {
    if (followed > 40) throw failure('ELOOP');
    const { root } = rules.parse(place);
    const names = place.slice(root.length).split(rules.sep).filter(Boolean);
    let at = root;
    for (const [index, name] of names.entries()) {
      at = entryNamed(at, name);
      const entry = entries.get(at)?.entry;
      if (typeof entry !== 'object' || (index === names.length - 1 && !followLast)) continue;
      at = find(rules.resolve(rules.dirname(at), entry.link), true, followed + 1);
    }
    return at;
  }

  const disk: TestDisk = {
    home,
    pathRules: rules,
    realpath: async place => find(place, true),
    lstat: async place => {
      const entry = entries.get(find(place, false))?.entry;
      return { isSymbolicLink: () => typeof entry === 'object' };
    },
    stat: async place => ({ dev: 1n, ino: entries.get(find(place, true))?.ino ?? 0n }),
    put: async (inside, entry) => {
      const place = rules.join(home, inside);
      if (entry === null) entries.delete(place);
      else entries.set(place, { entry, ino: ++lastIno });
    },
    remove: async () => entries.clear(),
  };
  await disk.put('..', 'folder');
  await disk.put('.', 'folder');
  for (const [inside, entry] of Object.entries(tree)) await disk.put(inside, entry);
  return disk;
}

/** Windows drops a stream and what trails a name, and finds ".git" as "GIT~1". */
function windowsKey(name: string): string {
  const plain = name
    .toLowerCase()
    .replace(/:.*$/s, '')
    .replace(/[. ]+$/, '');
  return plain.replace(/^([a-z]+)~1$/, '.$1');
}

/** HFS+ looks past characters that show nothing, APFS folds letter case in full. */
function macKey(name: string): string {
  const shown = name.replace(/[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g, '');
  return shown.toUpperCase().toLowerCase();
}

function failure(code: string): Error {
  return Object.assign(new Error(code), { code });
}
