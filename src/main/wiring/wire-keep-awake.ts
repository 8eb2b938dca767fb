/*
 * Connects the keep-awake logic to the device: the power blocker, the person's settings, the
 * dialogs and the messages of the pages. A page says whether it works, and that becomes a hold
 * under a reason of its own. The system's suspend and resume events go to the same object, which
 * is given the means to ask the person and to turn the setting on.
 */
import { NOTIFICATION_CHANNELS } from '../../bridge/notifications/contract.ts';
import type { PageContents } from '../../platform/contract.ts';
import { createKeepAwake, type KeepAwake } from '../device/keep-awake.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { createLog } from '../log.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { Startup } from '../start/startup.ts';
import { whenPageEnds } from '../window/page-ends.ts';

const KEEP_AWAKE_LABEL = 'Keep this computer awake while Dovra works';

export interface KeepAwakeWiringDeps {
  startup: Pick<Startup, 'platform' | 'dialogs'>;
  settings: DeviceSettings;
  senders: Pick<PageSenders, 'handleOwned'>;
}

/** The computer stays awake while the assistant works; a person whose computer slept instead is asked once. */
export function wireKeepAwake({ startup, settings, senders }: KeepAwakeWiringDeps): KeepAwake {
  const { platform, dialogs } = startup;
  const { power } = platform;
  const keepAwake = createKeepAwake({
    enabled: settings.keepAwake,
    locked: settings.keepAwakeLocked,
    blocker: { start: () => power.startBlocker(), stop: id => power.stopBlocker(id) },
    offered: settings.keepAwakeOffered,
    setOffered: settings.setKeepAwakeOffered,
    canOffer: dialogs.canOffer,
    async offer() {
      // Only the first button counts as yes. 'Not now' and a cancelled dialog give 1, and a dialog
      // that fails gives null, so all of these leave the setting as it was.
      const pressed = await dialogs
        .offer({
          type: 'question',
          message: 'This computer went to sleep while Dovra was working.',
          detail:
            'Keep this computer awake while Dovra works? You can change this in the Larkpin menu at any time.',
          buttons: ['Keep it awake', 'Not now'],
          defaultId: 0,
          cancelId: 1,
        })
        .catch(() => null);
      return pressed === 0;
    },
    turnOn() {
      const saved = settings.setKeepAwake(true);
      // The box is not awaited: the caller learns at once that the setting was not saved.
      if (!saved) {
        void dialogs.showErrorBox(
          'The setting was not saved',
          `Dovra could not save keeping this computer awake. Turn on "${KEEP_AWAKE_LABEL}" in the Larkpin menu to try again.`,
        );
      }
      return saved;
    },
    log: createLog(),
  });
  const workingPages = new WeakSet<PageContents>();
  senders.handleOwned(NOTIFICATION_CHANNELS.working, undefined, ({ sender: page }, working) => {
    const reason = `page:${page.id}`;
    // A page can end without ever saying that its work stopped, and its hold would then keep the
    // computer awake.
    whenPageEnds(workingPages, page, { end: () => keepAwake.release(reason) });
    // The value comes unchecked from the page, so nothing but a literal true holds; 1 or 'yes' is
    // passed on as false.
    keepAwake.hold(reason, working === true);
  });
  power.onSuspend(keepAwake.suspended);
  power.onResume(keepAwake.resumed);
  return keepAwake;
}
