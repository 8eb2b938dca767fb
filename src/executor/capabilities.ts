import { commandsModeAsync } from '../policy/commands-mode.ts';
import type { DesktopControlState } from './contract/desktop.ts';
import type { SandboxReport } from './contract/messages.ts';
import type { MainAnswers, Operation } from './operation.ts';

export interface CapabilitiesDeps extends Pick<MainAnswers, 'commands'> {
  platform: NodeJS.Platform;
  desktopState(): Promise<DesktopControlState>;
}

export const NO_COMMAND_SANDBOX: SandboxReport = {
  state: 'unavailable',
  reason: 'This desktop app has no command sandbox.',
};

/** What this computer can do, for the service to offer the right tools. Reads no folder. */
export function createCapabilitiesOperation({ platform, ...main }: CapabilitiesDeps): Operation {
  return async () => {
    const [commands, desktopControl] = await Promise.all([
      commandsModeAsync(() => main.commands()),
      main.desktopState().catch((): DesktopControlState => ({ state: 'unavailable' })),
    ]);
    return {
      ok: true,
      // Versions of what the service may rely on: rewinds that keep their copies, writes guarded by a digest.
      rewindCopyIntents: 1,
      writeIfUnchanged: 1,
      platform,
      shell: null,
      sandbox: { ...NO_COMMAND_SANDBOX, mechanism: 'none' },
      commands,
      python: null,
      desktop_control: desktopControl,
    };
  };
}
