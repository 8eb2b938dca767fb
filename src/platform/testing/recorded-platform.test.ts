/*
 * Checks the order in which the recorded platform tells of things: a quit that a window refuses
 * and its repeat, and a page load that fails.
 */
import { expect, test } from 'vitest';
import { createRecordedPlatform } from './recorded-platform.ts';

const options = { width: 800, height: 600, bridgeScript: '/bridge.js' };

test('a window that keeps itself open ends the quit, the next quit goes through', () => {
  const desktop = createRecordedPlatform();
  const { app, windows } = desktop.platform;
  const heard: string[] = [];
  app.onBeforeQuit(() => heard.push('before-quit'));
  app.onQuitRefused(() => heard.push('refused'));
  app.onWillQuit(() => heard.push('will-quit'));
  // `stop` takes the listener away again, so the window refuses the first quit and closes on the
  // second.
  const stop = windows.create(options).onClose(event => event.preventDefault());

  app.quit();
  stop();
  app.quit();

  expect(heard).toEqual(['before-quit', 'refused', 'before-quit', 'will-quit']);
  // The refused quit leaves no exit code behind.
  expect(desktop.exits).toEqual([0]);
});

test('a failed load tells of the failure before its promise rejects', async () => {
  const desktop = createRecordedPlatform();
  const { contents } = desktop.platform.windows.create(options);
  const heard: string[] = [];
  contents.onLoadFailed(({ description }) => heard.push(description));
  contents.onStoppedLoading(() => heard.push('stopped'));
  desktop.recordOf().page.failNextLoad(-105, 'ERR_NAME_NOT_RESOLVED');

  // The rejection's message joins the same list as the signals, which makes their order testable.
  await contents.load('https://app.example/').catch(error => heard.push(error.message));

  expect(heard).toEqual([
    'ERR_NAME_NOT_RESOLVED',
    'stopped',
    "ERR_NAME_NOT_RESOLVED (-105) loading 'https://app.example/'",
  ]);
});
