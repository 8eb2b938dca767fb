import { statInPlace } from '../../foundation/files/pinned-path.ts';
import { type FileIdentity, Uninspectable } from '../../foundation/paths/file-probes.ts';
import { toGrantRelative } from '../../foundation/paths/path-keys.ts';
import { stillNames } from '../../policy/path-verdict.ts';
import { Refusal, refuse } from '../contract/envelope.ts';
import { refusalOf } from '../folder-paths.ts';
import type { CallArgs, FolderAccess, OpContext } from '../operation.ts';

/** What a call names: the folder of its area, and the path inside that. */
export interface NamedPath {
  root: string;
  inside: string;
}

export interface PathToRead extends NamedPath {
  /** The real path, every link followed. */
  absolute: string;
}

/** `asWritten`: a path under an added folder's name is looked up as it stands, not refused. */
export interface NamingOptions {
  asWritten?: boolean;
}

export type FolderNames = Pick<FolderAccess, 'base' | 'inFirstFolder' | 'safeJoin'>;

export async function namedPath(
  folders: Omit<FolderNames, 'safeJoin'>,
  ctx: OpContext,
  sessionId: string,
  args: CallArgs,
  path: unknown,
  options?: NamingOptions,
): Promise<NamedPath> {
  const root = await folders.base(ctx, sessionId, args.area, args.folder);
  const inside = await folders.inFirstFolder(ctx, args, root, path, options);
  return typeof inside === 'string' ? { root, inside } : refuse('path must be a string');
}

export async function pathToRead(
  folders: FolderNames,
  ctx: OpContext,
  sessionId: string,
  args: CallArgs,
  path: unknown,
  options?: NamingOptions,
): Promise<PathToRead> {
  const named = await namedPath(folders, ctx, sessionId, args, path, options);
  return { ...named, absolute: await folders.safeJoin(named.root, named.inside) };
}

/** Where the path led, as the service writes it: relative to the area, "." for its folder. */
export function resolvedPath({ root, absolute }: PathToRead): string | null {
  return toGrantRelative(root, absolute);
}

/** Refuses what was read when the path names something else by now. */
export async function unchanged({ root, inside, absolute }: PathToRead, opened: FileIdentity): Promise<void> {
  const still = await stillNames(root, inside, absolute, opened, statInPlace, 'device').catch(failure => {
    if (!(failure instanceof Uninspectable)) throw failure;
    return refuse(`${inside} could not be checked again after it was read`);
  });
  if (!still.ok) throw new Refusal(refusalOf(still));
}
