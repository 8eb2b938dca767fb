/*
 * Settles what one pick leads to: a folder for the conversation, a notice for the person, or null.
 * `folderFor` first resolves the picked path, then looks for a copy that already answers the pick,
 * and asks the person only when a plain repository is open in another conversation. `copyOf` makes
 * a new copy behind the gates, once the pick wants one or the person has chosen one. The notices
 * are fixed texts, and a pick that ends in one of them gets no folder.
 */
import { realpath } from 'node:fs/promises';
import type { LinkedGit } from '../../executor/contract/messages.ts';
import { copyLabel, includeNote } from './copy-description.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { FolderFlow } from './folder-flow.ts';
import type { StepGates } from './folder-flows-contract.ts';
import type { FolderAsk, FolderQuestions } from './folder-questions.ts';
import { type CopyRecord, holdsAllCopies, type SeparateCopies } from './separate-copies.ts';

/** What a pick ends with: the folder that the conversation gets, or what the person is told instead. */
export type FolderChoice = ChosenFolder | FolderNotice;

/**
 * No tag tells the two outcomes apart, only the presence of `folder` or of `message`, so neither
 * type may take on the other's field.
 */
export interface ChosenFolder {
  folder: string;
  /**
   * Comes from the record of the copy when the folder is one; a plain folder goes without it.
   */
  linkedGit?: LinkedGit | undefined;
  /** The separate copy that was made for this pick. */
  made?: CopyRecord;
}

export interface FolderNotice {
  message: string;
  detail: string;
}

export interface FolderChooserDeps {
  files: Pick<FilesHost, 'folderOpenElsewhere'>;
  /**
   * `held` is left out on purpose: it takes the person's queue, in which a pick already runs, and
   * would wait for itself.
   */
  gates: Pick<StepGates, 'asCopyStep' | 'whileHeld' | 'copiesInReach'>;
  copies: SeparateCopies;
  questions: FolderQuestions;
}

/**
 * Decides which folder a conversation gets for the one that was picked: that one, a separate copy made for it, or the
 * copy that it has already. Runs in the person's queue of picks.
 */
export function createFolderChooser({ files, gates, copies, questions }: FolderChooserDeps) {
  /** Null ends the pick without a word: the person chose to, or has gone. */
  async function folderFor(
    flow: FolderFlow,
    picked: string,
    wantsCopy: boolean,
  ): Promise<FolderChoice | null> {
    const { owner, sessionId, principal } = flow;
    const root = await realpath(picked).catch(() => null);
    // A path that cannot be resolved stops only a pick that wants a copy. Otherwise it goes on
    // exactly as picked, and none of the checks below run for it.
    if (root === null) return wantsCopy ? UNREADABLE : { folder: picked };
    // Only a definite false lets the pick go on, so an answer that could not be found out refuses
    // the folder too.
    if ((await holdsAllCopies(copies, root)) !== false) return HOLDS_ALL_COPIES;

    // Asked before anything is made, so picking the same repository again leads back to the
    // conversation's copy, with or without the wish for one. "unknown" has to be tested first: as
    // a string it would pass for a found record.
    const own = await copies.reusable(principal, sessionId, root);
    if (own === 'unknown') return UNCHECKED;
    if (own) return { folder: own.root, linkedGit: own.linkedGit };
    const another = await copies.copyAt(principal, root);
    if (another === 'unknown') return UNCHECKED;
    // The picked folder is itself a copy. It is never copied again, but may be shared as it is,
    // together with its git link.
    if (another) return wantsCopy ? ALREADY_A_COPY : { folder: root, linkedGit: another.linkedGit };

    // A wish for a copy skips this check, since a copy is made whether or not the folder is open
    // elsewhere.
    if (!wantsCopy && !files.folderOpenElsewhere(owner, sessionId, root)) return { folder: root };
    const top = await copies.topLevel(root);
    // The lookup was a wait, in which the person or the document may have changed; a question
    // would then reach the wrong page.
    if (!flow.stands()) return null;
    if (wantsCopy) return top === null ? NOT_A_REPOSITORY : copyOf(flow, top);
    // Without a repository there is no copy to offer, so the folder is shared without a question
    // even though another conversation has it open.
    if (top === null) return { folder: root };

    const answer = await questions.askFolder(owner, sessionId, openElsewhere(top));
    if (answer === 'same') return { folder: root };
    return answer === 'copy' ? copyOf(flow, top) : null;
  }

  async function copyOf(flow: FolderFlow, top: string): Promise<FolderChoice | null> {
    const { owner, sessionId, principal } = flow;
    if (await gates.copiesInReach()) return COPIES_IN_REACH;
    // `stands` is asked inside the hold because waiting for the gates can take long: a flow that
    // has lapsed by then gives null and no copy is created.
    const made = await gates.asCopyStep(() =>
      gates.whileHeld([top], () => (flow.stands() ? copies.create(top, principal, sessionId) : null)),
    );
    if (made === null) return null;
    if (made === 'busy') return notMade(ORIGINAL_BUSY);
    if (!made.ok) return notMade(made.error);

    const { record, included } = made;
    const note = included && included.skipped.length > 0 ? includeNote(included) : null;
    if (note !== null) {
      const message = 'Some files were not copied into the separate copy';
      // Not awaited: the copy is usable without the skipped files, so the pick ends while the note
      // may still be on screen.
      void questions.tellAboutFolder(owner, sessionId, message, note);
    }
    // `made` is set here alone, which tells a fresh copy from one that was reused.
    return { folder: record.root, linkedGit: record.linkedGit, made: record };
  }

  return { folderFor };
}

export type FolderChooser = ReturnType<typeof createFolderChooser>;

// ── What people read ────────────────────────────────────────────────────────────────────────────────────

const UNREADABLE: FolderNotice = {
  message: "Dovra couldn't read this folder",
  detail: 'So no separate copy was made of it. Check that the folder is still there, then pick it again.',
};
const HOLDS_ALL_COPIES: FolderNotice = {
  message: "Dovra can't use this folder",
  detail:
    "It holds Dovra's separate copies, which other conversations work in. Pick a folder inside it, or another one.",
};
const UNCHECKED: FolderNotice = {
  message: "Dovra couldn't check its separate copy",
  detail:
    'This conversation has a separate copy of this folder, but Dovra could not check it just now: a command or ' +
    'terminal is still running in it or in the original folder, or this computer is still connecting. Stop what is ' +
    'running there, or wait a moment, then pick the folder again.',
};
const ALREADY_A_COPY: FolderNotice = {
  message: 'This folder is already a separate copy',
  detail:
    "Dovra made it for another conversation, so it can't make a separate copy of it. Pick the original repository " +
    'to start in a separate copy, or pick this folder without one to work in it as it is.',
};
/**
 * Called while the module loads, which works because `notMade` is a hoisted function declaration;
 * as a const further down it would throw here.
 */
const NOT_A_REPOSITORY = notMade(
  "Dovra can make a separate copy only of a repository's top folder. Pick that folder, or start the conversation " +
    'in the folder itself.',
);
const COPIES_IN_REACH = notMade(
  "A conversation has the folder that holds Dovra's separate copies, so a copy made there would be in reach of it. " +
    'Stop sharing that folder, then pick this one again.',
);
const ORIGINAL_BUSY =
  'A command is still running in the original folder. Stop it, or wait for it to finish, and pick the folder again.';

function notMade(detail: string): FolderNotice {
  return { message: "Dovra couldn't make a separate copy", detail };
}

/**
 * `folderFor` compares the answer with these ids: "same" and "copy" lead on, while "cancel" falls
 * through to null.
 */
function openElsewhere(top: string): FolderAsk {
  return {
    message: 'This folder is open in another conversation',
    detail:
      `Dovra can work in a separate copy of "${copyLabel(top)}" on a new branch, so the two conversations do not ` +
      "change each other's files. The copy starts from the last commit, so changes that are not committed are not " +
      'in it. When this conversation ends, a copy with no changes is removed; one with work is kept, and you can ' +
      'merge it.',
    options: [
      { id: 'copy', label: 'Work in a separate copy' },
      { id: 'same', label: 'Use the same folder' },
      { id: 'cancel', label: 'Cancel' },
    ],
    dismiss: 'cancel',
  };
}
