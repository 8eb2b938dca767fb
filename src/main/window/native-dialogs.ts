import type { AppWindow, Dialogs, FileDialog, MessageBox } from '../../platform/contract.ts';

export interface NativeDialogsDeps {
  title: string;
  windows(): readonly AppWindow[];
  dialogs: Dialogs;
}

/** Every box and file dialog of the app: one title, on a window that the person can see. */
export function createNativeDialogs({ title, windows, dialogs }: NativeDialogsDeps) {
  const parent = (window: AppWindow | null | undefined) => (window && isShown(window) ? window : null);
  const shownWindow = () => windows().find(isShown) ?? null;

  return {
    ask: (window: AppWindow | null, box: MessageBox) => dialogs.messageBox(parent(window), { ...box, title }),
    canOffer: () => shownWindow() !== null,
    /** Null, without asking, while no window of the app can be seen. */
    async offer(box: MessageBox): Promise<number | null> {
      const window = shownWindow();
      return window ? dialogs.messageBox(window, { ...box, title }) : null;
    },
    showErrorBox: (boxTitle: string, text: string) => dialogs.errorBox(boxTitle, text),
    showOpenDialog: (window: AppWindow | null, options: FileDialog) => dialogs.open(parent(window), options),
    showSaveDialog: (window: AppWindow | null, options: FileDialog) => dialogs.save(parent(window), options),
  };
}

export type NativeDialogs = ReturnType<typeof createNativeDialogs>;

export function isShown(window: AppWindow): boolean {
  return !window.isDestroyed() && window.isVisible();
}
