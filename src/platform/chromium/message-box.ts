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
  const choices = labels.map((label, index) =>
    make('button', { className: index === defaultId ? 'default' : '', onclick: () => answer(index) }, label),
  );
  const texts = [make('h1', {}, message)];
  if (detail) texts.push(make('p', { className: 'detail', tabIndex: 0 }, detail));
  document.body.append(make('main', {}, ...texts, make('div', { className: 'buttons' }, ...choices)));
  choices[defaultId]?.focus();
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') answer(cancel);
  });
}
