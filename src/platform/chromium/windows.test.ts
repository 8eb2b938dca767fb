import { expect, test, vi } from 'vitest';
import type { Browser } from './browser.ts';
import { createPageGuard } from './page-guard.ts';
import { createWindows } from './windows.ts';

test('a browser that does not open the only window is given up, with a sentence for the person', async () => {
  const giveUp = vi.fn();
  const openWindow = () => Promise.reject(new Error('no place on the screen'));
  const browser = () => ({ openWindow, giveUp }) as unknown as Browser;
  const { windows } = createWindows({
    appName: 'Larkpin',
    browser,
    guard: createPageGuard(browser, vi.fn()),
    log: vi.fn(),
  });
  const closed = new Promise<void>(resolve => {
    windows.create({ width: 1, height: 1, bridgeScript: import.meta.filename }).onClosed(resolve);
  });

  await closed;

  expect(giveUp).toHaveBeenCalledExactlyOnceWith('No window of Larkpin could be opened.');
});
