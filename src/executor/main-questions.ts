import { DESKTOP_CONTROL_CANCELLED, type DesktopControlState } from './contract/desktop.ts';
import type { ExecutorQuestion, FromExecutor, ToExecutor } from './contract/messages.ts';
import type { DesktopControl } from './desktop-call.ts';
import type { MainAnswers } from './operation.ts';

const ANSWER_KINDS = [
  'grant',
  'settlement',
  'commands',
  'write-hold',
  'desktop',
  'desktop-state',
  'signature',
] as const;
type AnswerKind = (typeof ANSWER_KINDS)[number];
type Answer = Extract<ToExecutor, { kind: AnswerKind }>;
type AnswerOf<Kind> = Extract<Answer, { kind: Kind }>;

export interface MainQuestions extends MainAnswers, DesktopControl {
  desktopState(): Promise<DesktopControlState>;
  /** The device key's signature of a nonce. Fails when the main process gives none. */
  signConnect(nonce: string): Promise<string>;
  /** Takes a message from the main process; false when it is no answer. */
  take(message: ToExecutor): boolean;
}

/**
 * Puts questions to the main process and gives each answer to who asked. A question waits for as long as it takes: the
 * relay ends calls that take too long, and this process ends with the app.
 */
export function createMainQuestions(post: (message: FromExecutor) => void): MainQuestions {
  /** By the question's id. Ids are never used again, so a late answer cannot reach another question. */
  const waiting = new Map<number, (answer: Answer) => void>();
  let lastId = 0;

  function ask<Kind extends AnswerKind>(
    kind: Kind,
    questionOf: (id: number) => ExecutorQuestion,
  ): Promise<AnswerOf<Kind>> {
    const id = ++lastId;
    return new Promise(resolve => {
      waiting.set(id, answer => {
        if (!isOfKind(answer, kind)) return;
        waiting.delete(id);
        resolve(answer);
      });
      post(questionOf(id));
    });
  }

  return {
    async rootFor(sessionId, folder) {
      const named = folder === undefined ? {} : { folder };
      return (await ask('grant', id => ({ kind: 'grant', id, sessionId, ...named }))).grant;
    },
    async settle(sessionId, used) {
      return (await ask('settlement', id => ({ kind: 'settlement', id, sessionId, used }))).settlement;
    },
    async commands(hold) {
      return (await ask('commands', id => ({ kind: 'commands', id, ...(hold && { hold }) }))).commands;
    },
    async holdWrite(hold) {
      return (await ask('write-hold', id => ({ kind: 'write-hold', id, hold }))).held;
    },
    commandDone: id => post({ kind: 'command-done', id }),

    async desktop(request, signal) {
      if (signal?.aborted) return DESKTOP_CONTROL_CANCELLED;
      let cancel = () => {};
      const answered = ask('desktop', id => {
        cancel = () => post({ kind: 'desktop-cancel', id });
        return { kind: 'desktop', id, request };
      });
      signal?.addEventListener('abort', cancel, { once: true });
      const { answer } = await answered;
      signal?.removeEventListener('abort', cancel);
      return answer;
    },
    async desktopState() {
      return (await ask('desktop-state', id => ({ kind: 'desktop-state', id }))).state;
    },
    async signConnect(nonce) {
      const { signature } = await ask('signature', id => ({ kind: 'sign', id, nonce }));
      if (typeof signature !== 'string') throw new Error('the device key could not sign');
      return signature;
    },

    take(message) {
      if (!isAnswer(message)) return false;
      waiting.get(message.id)?.(message);
      return true;
    },
  };
}

function isAnswer(message: ToExecutor): message is Answer {
  return ANSWER_KINDS.some(kind => kind === message.kind);
}

function isOfKind<Kind extends AnswerKind>(answer: Answer, kind: Kind): answer is AnswerOf<Kind> {
  return answer.kind === kind;
}
