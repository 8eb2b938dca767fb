/*
 * Gives every channel of the features that are off a fixed answer, so that a page asking for one
 * gets a reply it can read as "not available". Most channels come from a table of pairs; the two
 * that ask about updates are registered separately, because their message depends on how the app
 * was installed. All of them go through handleOwned, which also decides what a foreign sender
 * hears.
 */
import { AGENT_IMPORT_CHANNELS } from '../../bridge/agent-import/contract.ts';
import { BROWSER_EXTENSION_CHANNELS } from '../../bridge/browser-extension/contract.ts';
import { CUSTOMIZE_CHANNELS } from '../../bridge/customize/contract.ts';
import { DEVICE_SWITCH_CHANNELS } from '../../bridge/device-switches/contract.ts';
import { NOTIFICATION_CHANNELS } from '../../bridge/notifications/contract.ts';
import { INITIAL_UPDATE_STATE, UPDATE_CHANNELS, type UpdateState } from '../../bridge/updates/contract.ts';
import { noUpdatesMessage } from '../start/install-kind.ts';
import type { Startup } from '../start/startup.ts';
import type { PageSenders } from './page-senders.ts';

/**
 * Shared by both import channels, so that looking for something to import and running the import
 * fail with the same words.
 */
const NO_IMPORT = { ok: false, error: 'Import is not available here.' };
const NO_CUSTOMIZE = { ok: false, error: 'Customize is not available just now.' };

/** What a page hears of features that this build does not carry: the answer of a feature that is off. */
const ANSWERS: readonly (readonly [channel: string, answer: unknown])[] = [
  [UPDATE_CHANNELS.install, undefined],
  [BROWSER_EXTENSION_CHANNELS.installed, 'unknown'],
  [AGENT_IMPORT_CHANNELS.detect, NO_IMPORT],
  [AGENT_IMPORT_CHANNELS.run, NO_IMPORT],
  [CUSTOMIZE_CHANNELS.folders, []],
  [CUSTOMIZE_CHANNELS.list, NO_CUSTOMIZE],
  [CUSTOMIZE_CHANNELS.read, NO_CUSTOMIZE],
  [CUSTOMIZE_CHANNELS.write, NO_CUSTOMIZE],
  [CUSTOMIZE_CHANNELS.delete, NO_CUSTOMIZE],
  [CUSTOMIZE_CHANNELS.recent, []],
  [CUSTOMIZE_CHANNELS.addRecent, NO_CUSTOMIZE],
  [CUSTOMIZE_CHANNELS.browse, NO_CUSTOMIZE],
  [CUSTOMIZE_CHANNELS.remove, NO_CUSTOMIZE],
  [DEVICE_SWITCH_CHANNELS.list, []],
  [DEVICE_SWITCH_CHANNELS.set, false],
  [DEVICE_SWITCH_CHANNELS.markTheme, 'system'],
  [DEVICE_SWITCH_CHANNELS.setMarkTheme, false],
  [DEVICE_SWITCH_CHANNELS.markIcon, undefined],
  [DEVICE_SWITCH_CHANNELS.allowMark, undefined],
  [DEVICE_SWITCH_CHANNELS.allowDesktopControl, undefined],
  [DEVICE_SWITCH_CHANNELS.allowMarkDialog, undefined],
  [DEVICE_SWITCH_CHANNELS.desktopControlApps, { available: false, open: [], allowed: [] }],
  [DEVICE_SWITCH_CHANNELS.setDesktopControlApps, false],
  [NOTIFICATION_CHANNELS.show, false],
  [NOTIFICATION_CHANNELS.askFailed, undefined],
  [NOTIFICATION_CHANNELS.followUpFailed, undefined],
  [NOTIFICATION_CHANNELS.markChats, undefined],
  [NOTIFICATION_CHANNELS.dictation, undefined],
  [NOTIFICATION_CHANNELS.pendingAsk, null],
];

export function answerUnavailableFeatures(
  { handleOwned }: PageSenders,
  {
    platform: { app },
    installedCopy,
    moveOffered,
  }: Pick<Startup, 'platform' | 'installedCopy' | 'moveOffered'>,
): void {
  // The answer serves as the neutral one too, so a foreign frame hears the same as the app's own
  // page and the handler has nothing to look up.
  for (const [channel, answer] of ANSWERS) handleOwned(channel, answer, () => answer);

  // Worked out once, at registration: later requests repeat this text. `packaged` and
  // `moveOffered` come after the spread, so they win over fields of the same name in
  // installedCopy.
  const message = noUpdatesMessage({ ...installedCopy, packaged: app.packaged, moveOffered });
  const updates: UpdateState = { status: 'unsupported', message };
  // Here the two answers differ: the app's own page reads 'unsupported' with the reason, while any
  // other sender gets only the initial state.
  handleOwned(UPDATE_CHANNELS.getState, INITIAL_UPDATE_STATE, () => updates);
  // Asking for a check starts none; it returns the same state as getState.
  handleOwned(UPDATE_CHANNELS.check, INITIAL_UPDATE_STATE, () => updates);
}
