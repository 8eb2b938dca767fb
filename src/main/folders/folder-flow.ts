import type { FilesHost, GrantWish } from './files-host-contract.ts';
import type { StepGates } from './folder-flows-contract.ts';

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
