import { stat } from 'node:fs/promises';
import { probe } from '../../foundation/paths/file-probes.ts';
import { isWithin } from '../../foundation/paths/path-keys.ts';
import type { FilesHost, FolderRead, GrantWish, SessionGrantRef } from './files-host-contract.ts';
import type { FilesWindows, StepGates } from './folder-flows-contract.ts';
import type { SeparateCopies } from './separate-copies.ts';

/** Who asked for a conversation's folders, in which document of which window. */
export interface FolderFlow {
  owner: number;
  sessionId: string;
  principal: string;
  /** To be spread into the wish for a grant: it is refused once the person or the document has changed. */
  asked: Required<Pick<GrantWish, 'owner' | 'sessionId'>> & {
    principalGeneration: number;
    documentGeneration: number;
  };
  /** The same person still looks at the same document. To be asked after every wait. */
  stands(): boolean;
  /** The person deleted the conversation since the flow began. */
  conversationEnded(): boolean;
}

export interface FolderFlowStart {
  files: Pick<FilesHost, 'principalOf' | 'principalGeneration' | 'documentGeneration'>;
  gates: Pick<StepGates, 'allEndedOf' | 'conversationEnded'>;
}

/** Null when nobody is signed in to the window. */
export function startFolderFlow(
  { files, gates }: FolderFlowStart,
  owner: number,
  sessionId: string,
  allEndedBefore?: number,
): FolderFlow | null {
  const principal = files.principalOf(owner);
  const principalGeneration = files.principalGeneration(owner);
  if (principal === null || principalGeneration === null) return null;
  const documentGeneration = files.documentGeneration(owner);
  const allEnded = allEndedBefore ?? gates.allEndedOf(principal);
  return {
    owner,
    sessionId,
    principal,
    asked: { owner, sessionId, principalGeneration, documentGeneration },
    stands: () =>
      files.principalGeneration(owner) === principalGeneration &&
      files.documentGeneration(owner) === documentGeneration,
    conversationEnded: () => gates.conversationEnded(principal, sessionId, allEnded),
  };
}

/** What a window's page names by a conversation and a grant of it. */
export function windowGrant(
  files: Pick<FilesHost, 'sessionGrants'>,
  owner: number,
  { sessionId, grantId }: { sessionId: string; grantId: string },
): SessionGrantRef | null {
  const grants = files.sessionGrants(owner).get(sessionId) ?? [];
  return grants.find(({ id }) => id === grantId) ?? null;
}

/** The conversation's folders in all of the person's windows. */
export function sessionGrantsOf(
  {
    files,
    windows,
  }: { files: Pick<FilesHost, 'principalOf' | 'sessionGrants'>; windows: Pick<FilesWindows, 'owners'> },
  principal: string,
  sessionId: string,
): SessionGrantRef[] {
  return [...windows.owners]
    .filter(owner => files.principalOf(owner) === principal)
    .flatMap(owner => files.sessionGrants(owner).get(sessionId) ?? []);
}

/** Sharing the folder would put every separate copy in reach. "unknown" when that could not be looked at. */
export async function holdsAllCopies(
  copies: Pick<SeparateCopies, 'copiesFolder'>,
  root: string,
  read?: FolderRead,
): Promise<boolean | 'unknown'> {
  try {
    const all = await copies.copiesFolder(read);
    if (all === null) return read ? 'unknown' : false;
    if (!isWithin(root, all)) return false;
    const look = () => probe(stat, all);
    return (await (read ? read(look, all) : look())) !== null;
  } catch {
    return 'unknown';
  }
}
