import type { PageContents } from '../../platform/contract.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { FilesWindows, PageQuestions } from './folder-flows-contract.ts';
import type { FilesPrincipalBinding } from './window-principal-binding.ts';

export interface FilesWindowsDeps {
  files: Pick<FilesHost, 'documentChanged' | 'dropOwner'>;
  questions: Pick<PageQuestions, 'withdrawAll' | 'pageGone'>;
  binding: Pick<FilesPrincipalBinding, 'forget'>;
  dropPickerHint(owner: number): void;
  dropTerminals(owner: number): void;
  /** The window's page has gone for good, and its folders with it. */
  onDropped(): void;
}

/** The windows whose pages ask about folders, and what the end of a page or a document takes with it. */
export function createFilesWindows(deps: FilesWindowsDeps): FilesWindows & PageRegistrations {
  const { files, questions, binding, dropPickerHint, dropTerminals, onDropped } = deps;
  const owners = new Set<number>();
  const endingPages = new Set<number>();
  const holdingPages = new Set<number>();

  function trackFilesOwner(contents: PageContents): number {
    const owner = contents.id;
    if (owners.has(owner) || contents.isDestroyed()) return owner;
    owners.add(owner);

    contents.onDestroyed(() => {
      owners.delete(owner);
      forgetRegistrations(owner);
      questions.pageGone(owner);
      dropTerminals(owner);
      files.dropOwner(owner).then(onDropped, onDropped);
      binding.forget(owner);
      dropPickerHint(owner);
    });
    // The navigation may still be cancelled: the page then stays registered, but was left unanswered.
    contents.onNavigationStarted(({ mainFrame, sameDocument }) => {
      if (!mainFrame || sameDocument) return;
      questions.withdrawAll(owner);
      files.documentChanged(owner);
      dropTerminals(owner);
      dropPickerHint(owner);
      binding.forget(owner);
    });
    contents.onNavigated(() => {
      forgetRegistrations(owner);
      questions.pageGone(owner);
      files.documentChanged(owner);
      dropTerminals(owner);
    });
    return owner;
  }

  function forgetRegistrations(owner: number): void {
    endingPages.delete(owner);
    holdingPages.delete(owner);
  }

  return {
    owners,
    endingPages,
    holdingPages,
    trackFilesOwner,
    register(owner, { endings, holds }) {
      forgetRegistrations(owner);
      if (endings) endingPages.add(owner);
      if (holds) holdingPages.add(owner);
    },
  };
}

export interface PageRegistrations {
  /** What the window's present page says it does with questions. */
  register(owner: number, page: { endings?: boolean; holds?: boolean }): void;
}
