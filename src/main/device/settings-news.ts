/*
 * Compares the commands switch and the managed network with what they were at the last call, then
 * goes through the connected executors. Each is told the managed settings if their text is new to
 * it, ordered to stop commands that no longer fit, and asked to probe again where needed. The
 * remembered values live in the closure, so `changed` has to be called after every change.
 */
import type { CommandsMode } from '../../policy/commands-mode.ts';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import {
  type ManagedSettingsReport,
  managedSettingsBody,
  managedSettingsReport,
} from '../../policy/managed-settings-report.ts';
import {
  bypassAllowedBy,
  managedNetworkKey,
  managedNetworkOf,
  outsideSandboxAllowed,
} from '../../policy/policy-views.ts';
import type { Connection } from './connection.ts';
import type { Holds } from './holds.ts';

export interface SettingsNewsDeps {
  commands(): CommandsMode;
  policy(): DevicePolicy;
  connections(): Connection[];
  holds: Holds<Connection>;
}

/** Carries changed switches and policies to the executors, and stops the commands that may run no longer. */
export function createSettingsNews({ commands, policy, connections, holds }: SettingsNewsDeps) {
  // Taken at creation, so the first call already has something to compare with.
  let commandsBefore = commands();
  let networkBefore = networkKey();

  function networkKey(): string {
    return managedNetworkKey(managedNetworkOf(policy()));
  }

  return {
    /** `reprobe`: the command sandbox was set up, so executors look at it again. */
    changed({ reprobe = false } = {}): void {
      const commandsNow = commands();
      const managed = policy();
      const networkNow = networkKey();
      const turnedOn = commandsNow === 'on' && commandsBefore === 'off';
      const isNetworkNew = networkNow !== networkBefore;
      commandsBefore = commandsNow;
      networkBefore = networkNow;

      for (const connection of connections()) {
        const { executor } = connection;
        tellSettings(connection, managedSettingsReport(managed));
        const held = holds.of(connection).filter(({ kind }) => kind === 'command');
        // Commands outside the sandbox depend on the policy's permission, those inside on the
        // network they started with. One misfit stops all commands of this executor.
        const mustStop =
          commandsNow === 'off' ||
          held.some(({ outside }) => (outside ? !outsideSandboxAllowed(managed) : isNetworkNew));
        // The general stop covers bypassed commands too, so they are singled out only without it.
        if (mustStop) executor.post({ kind: 'stop-commands' });
        else if (!bypassAllowedBy(managed)) stopBypassed(connection, holds);
        if (reprobe || turnedOn) executor.post({ kind: 'reprobe' });
      }
    },
  };
}

function tellSettings(connection: Connection, report: ManagedSettingsReport): void {
  const text = managedSettingsBody(report);
  // Remembered on the connection, so each executor is measured by what it was itself told last.
  if (text === connection.toldSettings) return;
  connection.toldSettings = text;
  connection.executor.post({ kind: 'managed-settings', report });
}

/** Stops the commands that only Bypass let run outside the sandbox. */
export function stopBypassed(connection: Connection, holds: Holds<Connection>): void {
  for (const { id, byBypass } of holds.of(connection)) {
    if (byBypass) connection.executor.post({ kind: 'stop-command', id });
  }
}
