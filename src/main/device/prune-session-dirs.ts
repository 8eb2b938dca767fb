import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ownPrivateDir } from '../../foundation/files/own-private-dir.ts';
import { isSetAside, removeSetAside, setAside } from '../../foundation/files/private-folders.ts';

/**
 * Removes what these folders hold for conversations that are not live. Each has one entry for each conversation,
 * named by its session key.
 */
export async function pruneSessionDirs(dirs: readonly string[], live: ReadonlySet<string>): Promise<void> {
  const leftOver = dirs.filter(dir => ownPrivateDir(dir)).flatMap(dir => takeOut(dir, live));
  await removeSetAside(leftOver);
}

function takeOut(dir: string, live: ReadonlySet<string>): string[] {
  const names = readdirSync(dir).filter(name => !live.has(name));
  return names.flatMap(name => (isSetAside(name) ? join(dir, name) : (setAside(dir, name) ?? [])));
}
