/*
 * Turns boxes, file dialogs and menus into requests for showDialog and its answers into the
 * results that callers expect. Each kind goes through show, which fetches a browser and ties the
 * dialog to the surface of its parent window; file dialogs try zenity before that. A closed dialog
 * answers null, which becomes the cancel button, a canceled result or no action, depending on the
 * kind. An error box whose window fails falls back on the log, the terminal and programs of the
 * system.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { AppWindow, Dialogs, FileDialog } from '../contract.ts';
import type { Browser } from './browser.ts';
import { type DialogRequest, showDialog } from './dialog-window.ts';
import { answerPicker, type PickerOptions, pickerStart, runFilePicker } from './file-picker.ts';
import { cancelButtonOf, runMessageBox } from './message-box.ts';
import { menuLines, runMenu } from './pop-up-menu.ts';
import type { Surface } from './surfaces.ts';
import { chooseWithZenity } from './zenity.ts';

const BOX_WIDTH = 460;
const PICKER_WIDTH = 620;
const MENU_WIDTH = 240;

export interface DialogsDeps {
  /** The app's browser, or one of its own for a box that comes before it or after its end. */
  browser(): Promise<Browser>;
  surfaceOf(window: AppWindow | null): Surface | undefined;
  home(): string;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
}

/** Boxes, file dialogs and menus as windows of the app's own. */
export function createDialogs({ browser, surfaceOf, home, env, log }: DialogsDeps): Dialogs {
  // Fetches the browser for each dialog instead of keeping one, as a later call may have to use
  // another.
  async function show<Options>(
    parent: AppWindow | null,
    request: Omit<DialogRequest<Options>, 'parent'>,
  ): Promise<unknown> {
    return showDialog(await browser(), { ...request, parent: surfaceOf(parent) });
  }

  /** Null when the person chose nothing. */
  async function choose(
    parent: AppWindow | null,
    kind: PickerOptions['kind'],
    dialog: FileDialog,
  ): Promise<string[] | null> {
    const many = dialog.properties?.includes('multiSelections') ?? false;
    const start = await pickerStart(dialog.defaultPath, home());
    const button = dialog.buttonLabel ?? (kind === 'save' ? 'Save' : 'Open');
    const title =
      dialog.title ?? (kind === 'folder' ? 'Choose a folder' : kind === 'file' ? 'Choose a file' : 'Save');
    const options: PickerOptions = { title, kind, ...start, button, many };
    const chosen = await chooseWithZenity(options, dialog, env);
    // An empty list counts as a dialog left without a choice and ends here as null. When there is
    // no list at all, the app's own picker takes over.
    if (chosen) return chosen.length > 0 ? chosen : null;
    return (await show(parent, {
      title,
      width: PICKER_WIDTH,
      script: runFilePicker,
      options,
      // The window has no access to the disk, so its questions are answered here, where the
      // filters and home are known.
      respond: question => answerPicker(question, { kind, filters: dialog.filters ?? [], home: home() }),
    })) as string[] | null;
  }

  return {
    async messageBox(parent, box) {
      // Worked out once for both sides: Escape in the window and a closed window give the same
      // index.
      const cancel = cancelButtonOf(box);
      const options = { ...box, cancel };
      const title = box.title ?? '';
      const answer = await show(parent, { title, width: BOX_WIDTH, script: runMessageBox, options });
      // Needs ?? and not ||, because 0 is the index of the first button.
      return (answer as number | null) ?? cancel;
    },
    async errorBox(title, text) {
      const options = { type: 'error' as const, message: title, detail: text, buttons: ['OK'], cancel: 0 };
      try {
        await show(null, { title, width: BOX_WIDTH, script: runMessageBox, options });
      } catch (error) {
        // Logged before any program is tried, so the message and its cause are kept even if none
        // can show them.
        log(`${title}: ${text} (${error})`);
        await showPlainError(title, text, env);
      }
    },
    async open(parent, dialog) {
      // With openDirectory among the properties the dialog picks folders, whatever else is listed.
      const kind = dialog.properties?.includes('openDirectory') ? 'folder' : 'file';
      const chosen = await choose(parent, kind, dialog);
      return { canceled: chosen === null, filePaths: chosen ?? [] };
    },
    async save(parent, dialog) {
      const chosen = await choose(parent, 'save', dialog);
      // The picker answers a save with a list of one path.
      return { canceled: chosen === null, filePath: chosen?.[0] ?? null };
    },
    async popUpMenu(window, template) {
      // The lines go to the window as JSON, while the items stay here with their click functions.
      // The window answers with an index into items; a closed menu gives null, which finds no
      // item.
      const { lines, items } = menuLines(template);
      const request = { title: 'Menu', width: MENU_WIDTH, script: runMenu, options: lines, isMenu: true };
      const picked = items[(await show(window, request)) as number];
      if (!picked) return;
      // A click handler takes precedence over a role. The window may have been destroyed while the
      // menu was open, so that is checked before its contents are used.
      if (picked.click) picked.click();
      else if (picked.role && !window.isDestroyed()) window.contents.edit(picked.role);
    },
  };
}

/** Where no browser runs: whatever can show a text, and the terminal in any case. */
async function showPlainError(title: string, text: string, env: NodeJS.ProcessEnv): Promise<void> {
  console.error(`${title}\n${text}`);
  const message = `${title}\n\n${text}`;
  const programs = [
    ['zenity', '--error', '--no-markup', `--text=${message}`],
    ['kdialog', '--error', message],
    ['xmessage', '-center', message],
  ] as const;
  // Tries one program after the other until one exits with 0. A program that is not installed
  // makes spawn emit an error, which rejects once and so counts as not shown.
  for (const [program, ...args] of programs) {
    const shown = spawn(program, args, { env, stdio: 'ignore' });
    if (
      await once(shown, 'close').then(
        ([code]) => code === 0,
        () => false,
      )
    )
      return;
  }
}
