/*
 * Checks both directions of the traffic with pages on a recorded platform: which frames get a
 * handler's real answer, and which pages a push reaches. openPage builds the senders and one
 * window whose page has already loaded the workspace; the tests then vary the asking frame or move
 * the page elsewhere.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { resolveDesktopOrigins } from '../../policy/origins.ts';
import { createPageSenders } from './page-senders.ts';

const WORKSPACE = 'https://vell.test/';
afterEach(() => {
  vi.restoreAllMocks();
});

function openPage() {
  const recorded = createRecordedPlatform();
  const origins = resolveDesktopOrigins({ desktopTargetUrl: WORKSPACE, authServerUrl: 'https://auth.test' });
  const senders = createPageSenders({ ...recorded.platform, origins });
  const window = recorded.platform.windows.create({ width: 1, height: 1, bridgeScript: '' });
  const { page } = recorded.recordOf(window);
  page.commit(WORKSPACE);
  return { recorded, senders, window, page };
}

test('the frame that asks decides, not the page around it', async () => {
  const { recorded, senders, page } = openPage();
  const handler = vi.fn(() => 'told');
  senders.handleOwned('ask', 'neutral', handler);
  const frame = { url: `${WORKSPACE}inner`, detached: false, isDestroyed: () => false };
  // The page around them shows the workspace throughout, so only the frame can make the
  // difference. Each later object changes one thing in the first, and null stands for a request
  // without a frame. The sign-in address is refused although it is among the configured origins.
  const asked = [
    frame,
    { ...frame, url: 'https://elsewhere.test/' },
    { ...frame, url: 'https://auth.test/' },
    { ...frame, url: 'about:blank' },
    { ...frame, detached: true },
    { ...frame, isDestroyed: () => true },
    null,
  ];
  const answers = await Promise.all(asked.map(from => recorded.askFrom(from, page.contents, 'ask', 1)));
  expect(answers).toEqual(['told', ...Array(6).fill('neutral')]);
  expect(handler).toHaveBeenCalledOnce();
});

test('a push reaches the app’s own document only, and one that fails harms nobody', () => {
  const { senders, window, page } = openPage();
  const { id } = window.contents;
  expect(senders.pushToOwnedPage(id, 'news', 1)).toBe(true);
  page.commit('https://auth.test/');
  expect(senders.pushToOwnedPage(id, 'news', 2)).toBe(false);
  page.commit(WORKSPACE);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Throws for one push only, the one with the value 3.
  vi.spyOn(page.contents, 'send').mockImplementationOnce(() => {
    throw new Error('The page has gone.');
  });
  expect(senders.pushToOwnedPage(id, 'news', 3)).toBe(false);
  window.destroy();
  expect(senders.pushToOwnedPage(id, 'news', 4)).toBe(false);
  // Of the four pushes only the first arrived: 2 met the sign-in page, 3 the throwing send, and 4
  // a destroyed window.
  expect(page.pushes).toEqual([{ channel: 'news', values: [1] }]);
});
