import { untilAborted } from '../../foundation/async/until-aborted.ts';
import { logWarning } from '../log.ts';
import type { FilesHost } from './files-host-contract.ts';
import type { FilesWindows } from './folder-flows-contract.ts';
import type { PageAsk, PageAsks } from './page-asks.ts';

export type FolderAsk = Omit<PageAsk, 'sessionId'>;

export interface FolderQuestions {
  /**
   * The option that the person picked; null when nobody could be asked or the question was withdrawn. One about an
   * ended conversation waits for a page that shows it, until the window closes or another person signs in there.
   */
  askFolder(
    owner: number,
    sessionId: string,
    question: FolderAsk,
    signal?: AbortSignal,
  ): Promise<string | null>;
  /** Settles when the person has dismissed the notice: true. False when it was not shown or was withdrawn. */
  tellAboutFolder(
    owner: number,
    sessionId: string,
    message: string,
    detail: string,
    marks?: Pick<FolderAsk, 'ending' | 'held'>,
    signal?: AbortSignal,
  ): Promise<boolean>;
}

export interface FolderQuestionsDeps {
  asks: PageAsks;
  files: Pick<FilesHost, 'principalOf'>;
  windows: Pick<FilesWindows, 'owners' | 'endingPages'>;
}

/** What the main process asks and tells people about their folders, in the conversation concerned. */
export function createFolderQuestions({ asks, files, windows }: FolderQuestionsDeps): FolderQuestions {
  async function askFolder(owner: number, sessionId: string, question: FolderAsk, signal?: AbortSignal) {
    const ask = () => asks.ask(owner, { ...question, sessionId }, signal);
    if (question.ending) return askOnceShown(owner, question.message, ask);
    if (!asks.canAsk(owner)) {
      logWarning(`a folder question had no page to ask; it reads as Cancel: ${question.message}`);
    }
    return ask();
  }

  function askOnceShown(owner: number, message: string, ask: () => Promise<string | null>) {
    const principal = files.principalOf(owner);
    return askWhenShown({
      shows: () => asks.canAsk(owner) && windows.endingPages.has(owner),
      nextChange: () => asks.nextChange(owner),
      asked: () => windows.owners.has(owner) && files.principalOf(owner) === principal,
      ask,
      waiting: () => logWarning(`an ended conversation's question waits for a page to show it: ${message}`),
    });
  }

  return {
    askFolder,
    async tellAboutFolder(owner, sessionId, message, detail, marks, signal) {
      const notice = { message, detail, options: [{ id: 'ok', label: 'OK' }], dismiss: 'ok', ...marks };
      return (await askFolder(owner, sessionId, notice, signal)) !== null;
    },
  };
}

export interface AskWhenShown<Answer> {
  /** A page can show the question now. */
  shows(): boolean;
  nextChange(): Promise<void>;
  /** The question still matters. */
  asked(): boolean;
  ask(): Promise<Answer | null>;
  /** Told each time before it waits for another page. */
  waiting?(): void;
  signal?: AbortSignal;
}

/** Asks again after each change of the page until there is an answer, or the question no longer matters. */
export async function askWhenShown<Answer>({
  shows,
  nextChange,
  asked,
  ask,
  waiting,
  signal,
}: AskWhenShown<Answer>): Promise<Answer | null> {
  const stillAsked = () => !signal?.aborted && asked();
  while (stillAsked()) {
    // Taken before the question: a page that registers meanwhile must not be missed.
    const change = nextChange();
    const answer = shows() ? await ask() : null;
    if (answer !== null) return answer;
    if (!stillAsked()) break;
    waiting?.();
    await untilAborted(change, signal).catch(() => {});
  }
  return null;
}
