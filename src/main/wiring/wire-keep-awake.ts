import { createKeepAwake, type KeepAwake } from '../device/keep-awake.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { createLog } from '../log.ts';
import type { Startup } from '../start/startup.ts';

const KEEP_AWAKE_LABEL = 'Keep this computer awake while Dovra works';

/** The computer stays awake while the assistant works; a person whose computer slept instead is asked once. */
export function wireKeepAwake({ platform, dialogs }: Startup, settings: DeviceSettings): KeepAwake {
  const { power } = platform;
  const keepAwake = createKeepAwake({
    enabled: settings.keepAwake,
    locked: settings.keepAwakeLocked,
    blocker: { start: () => power.startBlocker(), stop: id => power.stopBlocker(id) },
    offered: settings.keepAwakeOffered,
    setOffered: settings.setKeepAwakeOffered,
    canOffer: dialogs.canOffer,
    async offer() {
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
  power.onSuspend(keepAwake.suspended);
  power.onResume(keepAwake.resumed);
  return keepAwake;
}
