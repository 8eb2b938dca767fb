/**
 * How the files of a conversation's folders are written. Those of the primary folder by their path in it,
 * those of an added folder behind "@<mount name>/". A primary path that would read as a mount goes behind "@./".
 */
export const FOLDER_MOUNT_PREFIX = '@';
export const PRIMARY_FOLDER_PREFIX = '@./';

/** A path of an added folder as the conversation writes it. */
export function folderMountPath(mountName: string, relative: string): string {
  const mount = FOLDER_MOUNT_PREFIX + mountName;
  return relative === '.' || relative === '' ? mount : `${mount}/${relative}`;
}

/** Whether a path of the primary folder would read as a mount, and can be told apart by the prefix. */
export function isPrimaryMountPath(relative: string): boolean {
  return (
    beginsWithMount(relative) &&
    !relative.includes('\\') &&
    relative.split('/').every(segment => segment !== '' && segment !== '.' && segment !== '..')
  );
}

/** A path of the primary folder as the conversation writes it. Throws for one that nothing can tell apart. */
export function primaryFolderPath(relative: string): string {
  if (!beginsWithMount(relative)) return relative;
  if (isPrimaryMountPath(relative)) return PRIMARY_FOLDER_PREFIX + relative;
  throw new RangeError(
    'This primary-folder path cannot be represented safely. Rename the item in your file manager.',
  );
}

export interface FolderPath {
  /** The mount name of the added folder; null for the primary one. */
  folder: string | null;
  /** Inside that folder; "." for the folder itself. */
  path: string;
}

/** Reads a path as a conversation writes it. */
export function folderPathOf(workspacePath: string): FolderPath {
  if (workspacePath.startsWith(PRIMARY_FOLDER_PREFIX)) {
    const path = workspacePath.slice(PRIMARY_FOLDER_PREFIX.length);
    if (isPrimaryMountPath(path)) return { folder: null, path };
  }
  if (!beginsWithMount(workspacePath)) return { folder: null, path: workspacePath };
  const mount = firstSegment(workspacePath);
  return {
    folder: mount.slice(FOLDER_MOUNT_PREFIX.length),
    path: mount === workspacePath ? '.' : workspacePath.slice(mount.length + 1),
  };
}

/** One mount name for each folder of a conversation, in order; no two differ only in letter case. */
export function folderMountNames(baseNames: readonly string[]): string[] {
  const taken = new Set<string>();
  return baseNames.map(base => {
    let name = base;
    for (let n = 2; taken.has(name.toLowerCase()); n++) name = `${base}-${n}`;
    taken.add(name.toLowerCase());
    return name;
  });
}

/** "@" alone is a name like any other. */
function beginsWithMount(path: string): boolean {
  return path.startsWith(FOLDER_MOUNT_PREFIX) && firstSegment(path).length > 1;
}

function firstSegment(path: string): string {
  return path.split('/', 1)[0]!;
}
