/*
 * Runs showDialog against a browser whose commands stay pending, so that the crash report for the
 * dialog's own target is the one thing that can settle the answer.
 */
import { expect, test } from 'vitest';
import { createSignal } from '../signal.ts';
import type { Browser } from './browser.ts';
import { showDialog } from './dialog-window.ts';

test('a dialog whose page dies fails instead of keeping the app waiting', async () => {
  const crashed = createSignal<[{ targetId: string }]>();
  const silent = { send: () => new Promise(() => {}), on: () => () => {} };
  const browser = {
    connection: silent,
    openWindow: async () => ({ session: silent, targetId: 'dialog' }),
    onPageClosed: silent.on,
    onPageCrashed: crashed.on,
  } as unknown as Browser;
  const answer = showDialog(browser, { title: 'Go on?', width: 1, script() {}, options: {} });
  // showDialog subscribes after openWindow has resolved; setImmediate lets that happen first.
  setImmediate(() => crashed.emit({ targetId: 'dialog' }));

  await expect(answer).rejects.toThrow('The dialog crashed.');
});
