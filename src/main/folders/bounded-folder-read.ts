import { withDeadline } from '../../foundation/async/deadline.ts';
import { pathKey } from '../../foundation/paths/path-keys.ts';
import type { FilesHost, FolderRead } from './files-host-contract.ts';

/** For all looks at one remembered folder together, and as long afterwards the picker does not open there. */
export const REMEMBERED_FOLDER_LOOKUP_MS = 2_000;

interface LookupHint {
  /** Path key of the folder whose look ran out of time. */
  root: string;
  principalGeneration: number | null;
  documentGeneration: number;
  /** By the monotonic clock. */
  until: number;
}

export interface BoundedFolderReadsDeps {
  platform: NodeJS.Platform;
  files: Pick<FilesHost, 'principalGeneration' | 'documentGeneration'>;
  now?: () => number;
}

/**
 * On Windows a remembered folder may lie on a share that no longer answers, and a look at it can hang for minutes.
 * Elsewhere looks run unbounded.
 */
export function createBoundedFolderReads({
  platform,
  files,
  now = () => performance.now(),
}: BoundedFolderReadsDeps) {
  const hints = new Map<number, LookupHint>();

  /** The generations are those of the flow that looks: a hint of another person or document does not count. */
  function boundedFolderRead(
    owner: number,
    principalGeneration: number | null,
    documentGeneration: number,
    folder: string,
  ): FolderRead | undefined {
    if (platform !== 'win32') return undefined;
    const flow = { principalGeneration, documentGeneration };
    let budget = REMEMBERED_FOLDER_LOOKUP_MS;

    return async (look, concerned = folder) => {
      const root = pathKey(concerned);
      if (standingHint(owner, flow)?.root === root) hints.delete(owner);
      const started = now();
      try {
        return await withDeadline(look, budget, () => {
          const until = now() + REMEMBERED_FOLDER_LOOKUP_MS;
          if (isCurrent(owner, flow)) hints.set(owner, { root, ...flow, until });
          return new Error('remembered folder lookup timed out');
        });
      } finally {
        budget -= now() - started;
      }
    };
  }

  function takePickerLookupHint(
    owner: number,
    principalGeneration: number | null,
    documentGeneration: number,
  ): string | undefined {
    const hint = standingHint(owner, { principalGeneration, documentGeneration });
    if (!hint || hint.until <= now()) return undefined;
    hints.delete(owner);
    return hint.root;
  }

  function standingHint(owner: number, flow: Flow): LookupHint | undefined {
    const hint = hints.get(owner);
    return hint && sameFlow(hint, flow) && isCurrent(owner, flow) ? hint : undefined;
  }

  function isCurrent(owner: number, flow: Flow): boolean {
    return sameFlow(flow, {
      principalGeneration: files.principalGeneration(owner),
      documentGeneration: files.documentGeneration(owner),
    });
  }

  return { boundedFolderRead, takePickerLookupHint, dropHint: (owner: number) => void hints.delete(owner) };
}

type Flow = Pick<LookupHint, 'principalGeneration' | 'documentGeneration'>;

function sameFlow(a: Flow, b: Flow): boolean {
  return a.principalGeneration === b.principalGeneration && a.documentGeneration === b.documentGeneration;
}
