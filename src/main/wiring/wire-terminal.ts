/*
 * Puts together the terminal host of the main process and connects it to the pages' requests and
 * to the quit sequence. The host gets its surroundings as functions: which folder a window was
 * granted, how to start a shell, how to run on the device and how to send to a page. The shell is
 * chosen at first use and then shared by all terminals.
 */
import { createRequire } from 'node:module';
import { basename } from 'node:path';
import type { MacSignatures } from '../../foundation/files/mac-signatures.ts';
import type { Platform } from '../../platform/contract.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import type { BypassRecord } from '../../policy/held-bypass-record.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { windowGrant } from '../folders/window-grant.ts';
import { createLog } from '../log.ts';
import type { QuitSequence } from '../quit/quit-sequence.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import { type PersonShell, personShell } from '../terminal/person-shell.ts';
import { readMacSignatures } from '../terminal/pty-files.ts';
import { type PtyBuild, spawnCheckedPty } from '../terminal/shell-pty.ts';
import { handleTerminalRequests } from '../terminal/terminal-handlers.ts';
import { createTerminalHost, type TerminalHost } from '../terminal/terminal-host.ts';
import type { RunOnDevice } from '../terminal/typed-commands.ts';
import type { FolderHub } from './wire-folders.ts';

export interface TerminalWiringDeps {
  platform: { app: Pick<Platform['app'], 'platform' | 'arch' | 'packaged' | 'resourcesPath'> };
  senders: Pick<PageSenders, 'handleOwned' | 'pushToOwnedPage'>;
  folders: {
    files: Pick<FolderHub['files'], 'writingIn' | 'sessionGrants' | 'principalOf'>;
    windows: Pick<FolderHub['windows'], 'trackFilesOwner'>;
  };
  device: { runLocal: RunOnDevice };
  /**
   * The function itself is handed to the host, so the policy can be read when it is needed instead
   * of being fixed at wiring.
   */
  policy: { current(): DevicePolicy };
  settings: Pick<DeviceSettings, 'commands'>;
  /** The main process's own record of the person's choice, never the page's. */
  bypass: BypassRecord;
  quit: Pick<QuitSequence, 'join'>;
}

/** The terminals of the workspace's pages, answering their requests and ending with the app. */
export function wireTerminal(deps: TerminalWiringDeps): TerminalHost {
  const { senders, device, policy, settings, bypass, quit } = deps;
  const { files, windows } = deps.folders;
  const build = ptyBuild(deps.platform.app);
  // Empty until a terminal first needs the shell. If choosing it throws, nothing is kept and the
  // next terminal tries again.
  let chosen: PersonShell | undefined;
  /** The same for every terminal of this run. Without one a terminal does not start, and the app still does. */
  const shell = () => (chosen ??= personShell({ platform: build.platform }));

  const terminals = createTerminalHost({
    held: files.writingIn,
    // Null when the window has no matching grant. Otherwise the name is the last part of the root,
    // so '/home/a/notes' gives 'notes', and a grant that does not mention `filesOnly` counts as
    // false.
    grantOf(place) {
      const grant = windowGrant(files, place.owner, place);
      if (!grant) return null;
      return { root: grant.root, name: basename(grant.root), filesOnly: grant.filesOnly === true };
    },
    spawnPty: (root, cols, rows) => spawnCheckedPty(build, shell(), root, cols, rows),
    runDevice: device.runLocal,
    policy: policy.current,
    principalOf: files.principalOf,
    bypass,
    commands: settings.commands,
    shellName: () => shell().name,
    send: senders.pushToOwnedPage,
    log: createLog(),
  });

  handleTerminalRequests({ senders, windows, terminals });
  // A quit can be cancelled after the terminals were stopped, so the sequence also gets a way to
  // let them open again.
  quit.join({
    stop: terminals.stopAll,
    resume: terminals.resumeAfterQuit,
    dispose: terminals.dispose,
  });
  return terminals;
}

/**
 * Describes the running app for loading the native terminal module. An ES module has no `require`,
 * so one is made from this module's URL, and its `resolve` finds files by the same rules.
 */
function ptyBuild({
  platform,
  arch,
  packaged,
  resourcesPath,
}: TerminalWiringDeps['platform']['app']): PtyBuild {
  const require = createRequire(import.meta.url);
  let signatures: MacSignatures | null = null;
  if (packaged && platform === 'darwin') {
    // The wiring does not wait for the reading. Until it is done, and wherever it is not begun,
    // the signatures are null.
    void readMacSignatures(resourcesPath, arch).then(read => {
      signatures = read;
    });
  }
  return {
    platform,
    arch,
    packaged,
    resourcesFolder: resourcesPath,
    load: require,
    resolve: require.resolve,
    // A function, because the value is filled in later: handing over the variable itself would fix
    // it at null.
    signatures: () => signatures,
  };
}
