/*
 * Shows each question of the desktop app as a card and sends back the option that the person
 * chose. Cards are kept by the question's id until they are answered or the app reports that the
 * question has ended, and both ways close them through the same function.
 */
import type { FolderQuestion } from '../../src/bridge/files/contract.ts';
import { el } from './dom.ts';
import type { Workspace } from './workspace.ts';

/** Questions of the desktop app, asked in the page and answered with one of their options. */
export function createQuestions({ desktop, conversations }: Workspace): HTMLElement {
  const waiting = el('div', { class: 'questions', 'aria-live': 'assertive' });
  const cards = new Map<string, HTMLElement>();

  desktop.files.listenFolderQuestions(
    question => {
      // Brings up the conversation that the question is about before the card appears.
      conversations.select(question.sessionId);
      const card = questionCard(question, option => {
        // Taken away before the answer is sent, so a second click finds no card to answer from.
        close(question.id);
        void desktop.files.answerFolderQuestion(question.id, option);
      });
      cards.set(question.id, card);
      waiting.append(card);
      card.querySelector('button')?.focus();
    },
    close,
    { endings: true },
  );
  return waiting;

  // An id without a card is fine: a question may end after its card has gone.
  function close(id: string): void {
    cards.get(id)?.remove();
    cards.delete(id);
  }
}

function questionCard(question: FolderQuestion, answer: (option: string) => void): HTMLElement {
  const { message, detail, options, dismiss } = question;
  return el(
    'section',
    {
      class: 'ask',
      role: 'alertdialog',
      'aria-label': message,
      // Escape reaches this only while the focus is inside the card, which is why its first button
      // is focused on arrival.
      onkeydown: event => {
        if (event.key === 'Escape') answer(dismiss);
      },
    },
    el('h2', {}, message),
    detail !== '' && el('p', {}, detail),
    el(
      'div',
      { class: 'options' },
      options.map(({ id, label }, place) =>
        el(
          'button',
          { type: 'button', class: place === 0 ? 'primary' : '', onclick: () => answer(id) },
          label,
        ),
      ),
    ),
  );
}
