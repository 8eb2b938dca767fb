/*
 * Runs showTray against a recorded platform that keeps the trays, balloons and exits it was asked
 * for. The tests cover the icon with its click and menu, a platform that offers no tray, and the
 * one-time Windows balloon. Each test takes its own setup from prepare, awaits show, and then
 * reads what was recorded together with the startup state that showTray has changed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppProcess } from '../../platform/contract.ts';
import { createRecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { createStartup } from '../start/startup.ts';
import { showTray } from './tray.ts';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

function prepare(facts: Partial<AppProcess> = {}) {
  const recorded = createRecordedPlatform(facts);
  const startup = createStartup({ platform: recorded.platform, env: {}, exists: () => true });
  // Kept in this closure, so that what showTray stores through setTrayIntroduced is what its next
  // check reads.
  let introduced = false;
  const settings = {
    notifications: () => true,
    trayIntroduced: () => introduced,
    setTrayIntroduced: () => (introduced = true),
  };
  const open = vi.fn();
  return { recorded, startup, open, settings, show: () => showTray({ startup, settings, open }) };
}

test('the icon opens the app, and its menu opens and quits it', async () => {
  const { recorded, startup, open, show } = prepare();
  await show();
  const tray = recorded.trays[0]!;
  expect([startup.state.trayState, tray.toolTip]).toEqual(['made', 'Dovra']);
  tray.click();
  tray.menu[0]?.click?.();
  // One call comes from the click on the icon, the other from the first menu item.
  expect(open).toHaveBeenCalledTimes(2);
  expect(tray.menu.map(({ label, type }) => label ?? type)).toEqual([
    'Open Vell',
    'separator',
    'Quit Larkpin',
  ]);
  tray.menu.at(-1)?.click?.();
  expect(recorded.exits).toEqual([0]);
});

test('without a place for the icon nothing stays hidden: no window now, and none that is still to come', async () => {
  const { recorded, startup, show } = prepare({ platform: 'win32', argv: ['--hidden'] });
  const window = recorded.platform.windows.create({ width: 1, height: 1, bridgeScript: '' });
  // Hidden before the tray is found missing, so that show has a window to bring back.
  startup.revealHold.hide(window);
  recorded.trayOffered = false;
  await show();
  expect([window.isVisible(), startup.state.hiddenStartPending, startup.state.closeAction()]).toEqual([
    true,
    false,
    'close',
  ]);
});

test('Windows is told once where the app has gone, by the person’s own start', async () => {
  const facts = { platform: 'win32', packaged: true, argv: ['--hidden', '--kavro-start'] } as const;
  const { recorded, startup, settings, show } = prepare(facts);
  await show();
  expect(recorded.trays[0]?.balloons).toEqual([]);
  startup.state.introduceOnOwnLaunch?.();
  // The second call finds the flag that the first one set, so the balloon count stays at 1.
  startup.state.introduceOnOwnLaunch?.();
  expect(recorded.trays[0]?.balloons).toHaveLength(1);
  expect(settings.trayIntroduced()).toBe(true);
});
