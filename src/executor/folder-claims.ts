import { pathsOverlap } from '../foundation/paths/path-keys.ts';

export type ClaimKind = 'write' | 'command';

/** Keeps this executor's changes out of folders where its commands run, and its commands out of folders being changed. */
export function createFolderClaims() {
  const claims = new Set<{ root: string; kind: ClaimKind }>();

  /** Releases the claim; null, with nothing claimed, while a claim of the other kind overlaps the folder. */
  return function claimFolder(root: string, kind: ClaimKind): (() => void) | null {
    for (const held of claims) if (held.kind !== kind && pathsOverlap(held.root, root)) return null;
    const claim = { root, kind };
    claims.add(claim);
    return () => claims.delete(claim);
  };
}
