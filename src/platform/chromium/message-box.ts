import type { MessageBox } from '../contract.ts';
import type { DialogDesk } from './dialog-window.ts';

/** Closing a box is its cancel button: the one that is named, the one that says so, or the first. */
export function cancelButtonOf({ buttons, cancelId }: MessageBox): number {
  const named = buttons.findIndex(label => /^(cancel|no|close)$/i.test(label));
  return cancelId ?? Math.max(0, named);
}

/** Runs in a dialog's window. */
export function runMessageBox(
  { message, detail, buttons, defaultId = 0, cancel }: MessageBox & { cancel: number },
  { make, answer }: DialogDesk,
) {
  const labels = buttons.length > 0 ? buttons : ['OK'];
  // The colour says "go on", so a box that proposes to leave things as they are has none.
  const proposed = labels.length > 1 && defaultId === cancel ? -1 : defaultId;
  const choices = labels.map((label, index) =>
    make('button', { className: index === proposed ? 'default' : '', onclick: () => answer(index) }, label),
  );
  const texts = [make('h1', {}, message)];
  if (detail) texts.push(make('p', { className: 'detail', tabIndex: 0 }, detail));
  // As in the file dialogs, the way out comes first and the way on last.
  const leave = choices[cancel];
  const inOrder = choices.toSorted((one, other) => Number(other === leave) - Number(one === leave));
  document.body.append(make('main', {}, ...texts, make('div', { className: 'buttons' }, ...inOrder)));
  choices[defaultId]?.focus();
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') answer(cancel);
  });
}
