/*
 * Checks what happens when the app's only window cannot be used: the browser is given up exactly
 * once, with a sentence that names the app, and the window still reports itself closed. One case
 * has openWindow reject, the other has it resolve with a page that crashes at once.
 */
import { expect, test, vi } from 'vitest';
import type { Browser } from './browser.ts';
import { createPageGuard } from './page-guard.ts';
import { createWindows } from './windows.ts';

/** A page whose process dies at once answers nothing. */
const lostPage = {
  // Never settles, so no command sent to this page can end the wait; only the crash event can.
  send: () => new Promise(() => {}),
  on(event: string, listener: () => void) {
    if (event === 'Inspector.targetCrashed') setImmediate(listener);
    return () => {};
  },
};

test.each([
  ['that does not open', () => Promise.reject(new Error('no place on the screen'))],
  [
    'whose page dies before it can be used',
    async () => ({ connection: lostPage, session: lostPage, targetId: 'page', surface: { onFocused() {} } }),
  ],
])('for an only window %s the browser is given up, with a sentence for the person', async (_, openWindow) => {
  const giveUp = vi.fn();
  const browser = () => ({ openWindow, giveUp }) as unknown as Browser;
  const { windows } = createWindows({
    appName: 'Larkpin',
    browser,
    guard: createPageGuard(browser, vi.fn()),
    log: vi.fn(),
  });
  const closed = new Promise<void>(resolve => {
    // The listener is attached in the same turn as create, before a rejected promise can be
    // handled, so the closing is not missed. The script is read at once, and any file that exists
    // will do.
    windows.create({ width: 1, height: 1, bridgeScript: import.meta.filename }).onClosed(resolve);
  });

  await closed;

  expect(giveUp).toHaveBeenCalledExactlyOnceWith('No window of Larkpin could be opened.');
});
