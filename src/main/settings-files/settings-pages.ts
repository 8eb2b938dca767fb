import type { PageContents, Windows } from '../../platform/contract.ts';
import type { NativeDialogs } from '../window/native-dialogs.ts';

/** How long after a click or key press a save still counts as the person's own. */
export const SETTINGS_GESTURE_MS = 10_000;
const GESTURES = new Set(['mouseDown', 'keyDown', 'rawKeyDown', 'touchStart', 'gestureTap', 'pointerDown']);

/** The document that asked for a save, as it was when it asked. */
export interface SettingsAsker {
  /** The person touched the page just before. */
  hadGesture: boolean;
  /** Asks the person, in a box that no page can answer. False once the page shows another document. */
  confirm(shownAs: string, changes: readonly string[]): Promise<boolean>;
}

export interface SettingsPagesDeps {
  windows: Pick<Windows, 'windowOf'>;
  dialogs: Pick<NativeDialogs, 'ask'>;
  now?: () => number;
}

interface SettingsPage {
  contents: PageContents;
  lastGesture: number | null;
  /** Counts the documents that the page has shown. */
  document: number;
}

const NOBODY: SettingsAsker = { hadGesture: false, confirm: async () => false };

/**
 * The pages that use the settings editor. A page alone must not be able to make this computer run something new: that
 * takes a person who touched it and then read what changes.
 */
export function createSettingsPages({ windows, dialogs, now = Date.now }: SettingsPagesDeps) {
  const pages = new Map<number, SettingsPage>();

  /** From a page's first request on, so that this one has no gesture yet. */
  function watch(contents: PageContents): void {
    if (pages.has(contents.id) || contents.isDestroyed()) return;
    const page: SettingsPage = { contents, lastGesture: null, document: 0 };
    pages.set(contents.id, page);
    const showsAnother = () => {
      page.document += 1;
      page.lastGesture = null;
    };
    contents.onInput(({ type }) => {
      if (GESTURES.has(type)) page.lastGesture = now();
    });
    contents.onNavigationStarted(({ mainFrame, sameDocument }) => {
      if (mainFrame && !sameDocument) showsAnother();
    });
    contents.onNavigated(showsAnother);
    contents.onDestroyed(() => pages.delete(contents.id));
  }

  function askerOf(owner: number): SettingsAsker {
    const page = pages.get(owner);
    if (!page) return NOBODY;
    const { contents, lastGesture, document } = page;
    const isStillThere = () => !contents.isDestroyed() && page.document === document;
    return {
      hadGesture: lastGesture !== null && now() - lastGesture < SETTINGS_GESTURE_MS,
      async confirm(shownAs, changes) {
        if (!isStillThere()) return false;
        const pressed = await dialogs.ask(windows.windowOf(contents), {
          type: 'warning',
          message: `Save this to ${shownAs}?`,
          detail: ['Dovra will run or allow these on this computer:', '', ...changes].join('\n'),
          buttons: ['Save', 'Cancel'],
          defaultId: 1,
          cancelId: 1,
        });
        return pressed === 0 && isStillThere();
      },
    };
  }

  return { watch, askerOf };
}

export type SettingsPages = ReturnType<typeof createSettingsPages>;
