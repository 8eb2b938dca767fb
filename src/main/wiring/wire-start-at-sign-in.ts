/*
 * Prepares what the login item needs once, and gives back a function that applies the setting each
 * time it is called.
 */
import type { DeviceSettings } from '../device/settings.ts';
import { createLog } from '../log.ts';
import { applyStartAtSignIn, loginItemTarget } from '../start/start-at-sign-in.ts';
import type { Startup } from '../start/startup.ts';

/** Answers how the system's login item is brought in line with the person's setting and the organization's. */
export function wireStartAtSignIn(
  { platform, env, installedCopy, settings: build, state }: Startup,
  settings: Pick<DeviceSettings, 'startAtSignIn'>,
): () => void {
  const target = loginItemTarget(installedCopy, env.LOCALAPPDATA);
  const deps = {
    platform: installedCopy.platform,
    installed: installedCopy.installed,
    items: platform.loginItems,
    legacyName: build.legacyLoginItemName,
    ...(target && { target }),
  };
  const log = createLog();
  return () => {
    // Three answers: null while the presence is not known, true for 'full', false for any other
    // presence. Setting and presence are read at each call, so calling again picks up a change.
    const shown = state.presence === null ? null : state.presence === 'full';
    applyStartAtSignIn(deps, { on: settings.startAtSignIn(), shown, log });
  };
}
