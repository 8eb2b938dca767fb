import type { FilesHost } from './files-host-contract.ts';
import type { PageQuestions } from './folder-flows-contract.ts';
import { entryHeldBy, type SeparateCopies } from './separate-copies.ts';
import type { Unbound } from './window-principal-binding.ts';

export interface PrincipalChange {
  owner: number;
  before: string | null;
  /** May be the same: a window's person is confirmed again and again. */
  after: string | null;
  why?: Unbound | undefined;
}

export interface ApplyPrincipalDeps {
  files: Pick<FilesHost, 'principalOf' | 'sessionGrants' | 'setPrincipal'>;
  copies: Pick<SeparateCopies, 'recordAt' | 'entryOf' | 'forgetEntry'>;
  questions: Pick<PageQuestions, 'withdrawAll'>;
  /** Everybody else who acts for a window's person. */
  onApplied(change: PrincipalChange): void;
}

/** Puts a person, or nobody, into a window, everywhere in the main process. */
export function createApplyPrincipal({ files, copies, questions, onApplied }: ApplyPrincipalDeps) {
  return (owner: number, principal: string | null, why?: Unbound): Promise<void> => {
    const before = files.principalOf(owner);
    const lost = files.sessionGrants(owner);
    const settled = files.setPrincipal(owner, principal);
    const after = files.principalOf(owner);
    if (after !== before) {
      questions.withdrawAll(owner);
      if (before !== null) leaveCopies(before, lost);
    }
    onApplied({ owner, before, after, why });
    return settled;
  };

  /** A conversation that moved into a copy with one of these grants no longer works there. */
  function leaveCopies(principal: string, lost: ReturnType<FilesHost['sessionGrants']>): void {
    for (const [sessionId, grants] of lost) {
      for (const { id, root } of grants) {
        const copy = copies.recordAt(principal, root);
        if (copy && entryHeldBy(copies.entryOf(principal, sessionId, copy.root), [id])) {
          copies.forgetEntry(principal, copy.root, sessionId);
        }
      }
    }
  }
}
