/*
 * Offers to move the app when a window gains focus, and carries the move out if the person agrees.
 * One state variable, shared by all focus events, keeps the offer from appearing twice. A
 * completed move ends in a quit; a refused or failed one ends in a dialog that says what to do by
 * hand.
 */
import { describeUnknownError } from '../../foundation/redaction/describe-error.ts';
import type { AppProcess, MessageBox, Windows } from '../../platform/contract.ts';
import { logWarning } from '../log.ts';
import type { NativeDialogs } from '../window/native-dialogs.ts';

/**
 * The handler relies on the order of the buttons: 0 is the move. Both the default and the cancel
 * button are 1, so neither Enter nor Escape moves the app.
 */
const OFFER: MessageBox = {
  type: 'question',
  message: 'Move Larkpin to your Applications folder?',
  detail: 'Larkpin only receives updates when it runs from the Applications folder.',
  buttons: ['Move to Applications', 'Not Now'],
  defaultId: 1,
  cancelId: 1,
};
const ALREADY_THERE = {
  message: 'Larkpin is already in your Applications folder.',
  detail: 'Open that copy to get updates, and delete this one.',
};
const NOT_MOVED = {
  message: 'Larkpin could not move itself to your Applications folder.',
  detail: 'Drag Larkpin into your Applications folder yourself to receive updates.',
};

export interface MoveOfferDeps {
  app: Pick<AppProcess, 'moveToApplicationsFolder' | 'quit'>;
  windows: Pick<Windows, 'onFocused'>;
  dialogs: Pick<NativeDialogs, 'ask' | 'offer'>;
}

/** macOS: asks once, when the person first has a window before them, whether the app may move to where it belongs. */
export function offerMoveToApplications({ app, windows, dialogs }: MoveOfferDeps): void {
  // 'asking' holds off focus events that come while the dialog is open, and 'asked' ends the offer
  // for this run. Nothing is stored, so a later start begins at 'open'.
  let state: 'open' | 'asking' | 'asked' = 'open';

  windows.onFocused(async () => {
    if (state !== 'open') return;
    state = 'asking';
    try {
      const pressed = await dialogs.offer(OFFER);
      // Null means that no button was pressed, so the next focus may offer again.
      state = pressed === null ? 'open' : 'asked';
      if (pressed === 0) await move();
    } catch (error) {
      logWarning('the move to Applications did not complete: ', describeUnknownError(error));
    }
  });

  async function move(): Promise<void> {
    let isThere = false;
    try {
      // The callback runs only on a conflict. Its false declines to replace the copy that is
      // there, and isThere remembers why the move failed.
      const moved = app.moveToApplicationsFolder(() => {
        isThere = true;
        return false;
      });
      // It starts again from its new place.
      if (moved) return app.quit();
    } catch (error) {
      logWarning('the move to Applications threw: ', describeUnknownError(error));
    }
    if (isThere) logWarning('the move to Applications was refused: a copy is already there');
    // Reached after a conflict, a throw, or a plain false from the system; the last two share the
    // NOT_MOVED text.
    await dialogs.ask(null, { type: 'info', buttons: ['OK'], ...(isThere ? ALREADY_THERE : NOT_MOVED) });
  }
}
