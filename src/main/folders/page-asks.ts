/*
 * Holds the questions that are open in each window's page and turns the page's replies into
 * promises. `ask` files a question under a random id and pushes it to the page; an answer, an
 * abort, a failed push or the loss of the page then settles it through the same function. Callers
 * that want to ask again take `nextChange` before asking, and are woken when the page registers,
 * is withdrawn from or goes.
 */
import { FILES_CHANNELS, type FolderQuestion } from '../../bridge/files/contract.ts';
import { randomHex } from '../../foundation/text/random-hex.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { PageQuestions } from './folder-flows-contract.ts';

export type PageAsk = Omit<FolderQuestion, 'id'>;

export interface PageAsks extends PageQuestions {
  /** The window's page shows questions. */
  canAsk(owner: number): boolean;
  /** Settles when the window's page next registers or goes, or its questions are withdrawn. */
  nextChange(owner: number): Promise<void>;
  /** The option that the person picked; null for none. Never fails, and waits as long as the person does. */
  ask(owner: number, question: PageAsk, signal?: AbortSignal): Promise<string | null>;
}

/** The questions that wait in the windows' pages. Nothing is asked in a native box. */
export function createPageAsks({ pushToOwnedPage }: Pick<PageSenders, 'pushToOwnedPage'>): PageAsks {
  const listening = new Set<number>();
  // A question is open exactly as long as its id is in here.
  const waiting = new Map<string, { owner: number; ask: PageAsk; settle(answer: string | null): void }>();
  // One promise for each window, shared by those who wait for its next change.
  const changes = new Map<number, { change: Promise<void>; wake(): void }>();

  function ask(owner: number, question: PageAsk, signal?: AbortSignal): Promise<string | null> {
    if (!listening.has(owner) || signal?.aborted) return Promise.resolve(null);
    return new Promise(resolve => {
      const id = randomHex(16);
      const withdraw = () => settle(null);
      function settle(answer: string | null) {
        // The first ending wins: later ones find the id gone, so the page is told once.
        if (!waiting.delete(id)) return;
        signal?.removeEventListener('abort', withdraw);
        resolve(answer);
        pushToOwnedPage(owner, FILES_CHANNELS.folderQuestionClosed, id);
      }
      // Must come before the push, since both an answer and the withdrawal after a failed push
      // need the entry.
      waiting.set(id, { owner, ask: question, settle });
      signal?.addEventListener('abort', withdraw, { once: true });
      if (!pushToOwnedPage(owner, FILES_CHANNELS.folderQuestion, { id, ...question })) withdraw();
    });
  }

  function settleAll(owner: number): void {
    for (const question of [...waiting.values()]) if (question.owner === owner) question.settle(null);
  }

  function nextChange(owner: number): Promise<void> {
    const known = changes.get(owner);
    if (known) return known.change;
    let wake = () => {};
    const change = new Promise<void>(resolve => (wake = resolve));
    changes.set(owner, { change, wake });
    return change;
  }

  function changed(owner: number): void {
    const waiters = changes.get(owner);
    // Removed before waking, so that a waiter who asks for the next change gets a new promise, not
    // the settled one.
    changes.delete(owner);
    waiters?.wake();
  }

  return {
    canAsk: owner => listening.has(owner),
    nextChange,
    ask,

    listen(owner, isListening) {
      if (isListening) {
        listening.add(owner);
        changed(owner);
      } else {
        listening.delete(owner);
        settleAll(owner);
      }
    },

    answer(owner, questionId, answer) {
      const question = waiting.get(questionId);
      // Covers an unknown id as well as a question that belongs to another window.
      if (question?.owner !== owner) return;
      // The answer comes from the page, so it counts only if it equals an offered id.
      const picked = question.ask.options.find(({ id }) => id === answer);
      if (picked) question.settle(picked.id);
    },

    withdrawAll(owner) {
      settleAll(owner);
      changed(owner);
    },

    pageGone(owner) {
      // Once the askers resume, `canAsk` is false, and they wait for a new page to register.
      listening.delete(owner);
      settleAll(owner);
      changed(owner);
    },
  };
}
