/*
 * Works out what a person's windows are shown of this computer as a device, and pushes it to them
 * when it changes. The state comes from the person's connection if there is one, and otherwise
 * from a map that remembers why they have no executor. Reports of an executor are written onto the
 * connection itself, so they go when it goes, while callers fill and empty the map.
 */
import type { DeviceState } from '../../bridge/device/contract.ts';
import type { CommandsMode } from '../../policy/commands-mode.ts';
import { DEVICE_REFUSALS } from '../identity/device-registration.ts';
import type { Connection } from './connection.ts';
import type { ExecutorReport } from './executor-requests.ts';

export const NOBODY_SIGNED_IN: DeviceState = {
  status: 'unavailable',
  reason: 'Sign in to use this computer with Vell.',
};

export interface DeviceStatesDeps {
  connectionOf(principal: string): Connection | undefined;
  windowsOf(principal: string): number[];
  commands(): CommandsMode;
  onChange(owner: number, state: DeviceState): void;
}

/** What each person is shown of this computer as a device. All windows of a person show the same. */
export function createDeviceStates({ connectionOf, windowsOf, commands, onChange }: DeviceStatesDeps) {
  /** How it stands with people who have no executor. */
  const withoutExecutor = new Map<string, DeviceState>();

  function of(principal: string | null): DeviceState {
    if (principal === null) return whole(NOBODY_SIGNED_IN);
    const connection = connectionOf(principal);
    // A connection wins over a remembered entry, so what `set` stored stays hidden while an
    // executor exists.
    return whole(connection?.state ?? withoutExecutor.get(principal) ?? { status: 'off' }, connection);
  }

  /** With what holds for the person whatever the state is. */
  function whole(state: DeviceState, connection?: Connection): DeviceState {
    // The commands mode is read on each call, so publishing after a change of mode is enough to
    // show it.
    return { ...state, commands: commands(), ...connection?.sandbox, ...connection?.missing };
  }

  function publish(principal: string): void {
    const state = of(principal);
    for (const owner of windowsOf(principal)) onChange(owner, state);
  }

  return {
    of,
    whole,
    publish,
    // Reaches only people with an entry in the map. The keys are copied first, so an `onChange`
    // that alters the map can't disturb the round.
    publishAll: (): void => [...withoutExecutor.keys()].forEach(publish),

    /** The person has no executor, for this reason. */
    set(principal: string, state: DeviceState): void {
      withoutExecutor.set(principal, state);
      publish(principal);
    },
    // Does not publish: windows keep the old state until the caller publishes.
    forget: (principal: string) => void withoutExecutor.delete(principal),
    forgetAll(isGone: (principal: string) => boolean): void {
      for (const principal of withoutExecutor.keys())
        if (isGone(principal)) withoutExecutor.delete(principal);
    },

    report(connection: Connection, report: ExecutorReport): void {
      if (report.kind === 'status') connection.state = stateAfter(report, connection.key.deviceId);
      else if (report.kind === 'sandbox') connection.sandbox = { sandbox: sandboxIn(report) };
      else connection.missing = missingIn(report);
      publish(connection.principal);
    },
  };
}

export type DeviceStates = ReturnType<typeof createDeviceStates>;

type ReportOf<Kind> = Extract<ExecutorReport, { kind: Kind }>;

function stateAfter({ status, refusal }: ReportOf<'status'>, deviceId: string): DeviceState {
  // Without a refusal code this reads as a 401. The refused status also lets `connect` register
  // the person again.
  if (status === 'signed-out') return { status: 'refused', reason: DEVICE_REFUSALS[refusal ?? 401] };
  // Any other status, such as 'error', is shown as retrying.
  return { status: status === 'open' ? 'open' : 'retrying', deviceId };
}

const sandboxIn = ({ state, reason }: ReportOf<'sandbox'>) => ({ state, ...(reason && { reason }) });

/**
 * Python is missing only when reported as exactly false; an absent value claims nothing.
 */
const missingIn = ({ shell, python }: ReportOf<'capabilities'>): Connection['missing'] => ({
  ...(!shell && { shell: 'missing' }),
  ...(python === false && { python: 'missing' }),
});
