/*
 * Shows the connection of this computer in one card and the app's switches in another. The state
 * card is rebuilt from each `DeviceState` that the workspace's `device` reports, while the
 * switches are fetched from the desktop app at the start, after each change it announces and after
 * each click on a box. Neither card keeps a state of its own.
 */
import type { DeviceState, DeviceStatus } from '../../src/bridge/device/contract.ts';
import type { DeviceSwitchView } from '../../src/bridge/device-switches/contract.ts';
import { actionButton, carefulButton, el, fill } from './dom.ts';
import type { Workspace } from './workspace.ts';

/**
 * The Record type demands a text for each status, so a new status does not compile until it has
 * one here.
 */
export const DEVICE_STATUS_TEXTS: Record<DeviceStatus, string> = {
  off: 'Not connected',
  connecting: 'Connecting …',
  open: 'Connected',
  retrying: 'Connecting again …',
  refused: 'Refused',
  unavailable: 'Not available',
};

/** This computer as a device of the assistant, and the switches of the app's menu. */
export function createDevicePanel(workspace: Workspace): HTMLElement {
  const { desktop, device, session } = workspace;
  const state = el('section', { class: 'card' });
  const switches = el('section', { class: 'card switches' });

  device.follow(showState);
  desktop.deviceSwitches.onChanged(() => void showSwitches());
  void showSwitches();
  return el('section', { class: 'page' }, el('h1', {}, 'This computer'), state, switches);

  function showState(current: DeviceState): void {
    const { status, reason, deviceId, commands, sandbox, shell, python, recoverable } = current;
    // A fact without a value is left out of the list below. The device id is cut to 16 characters
    // for display only; removal uses the whole id. A sandbox state "a_b" with reason "c" reads "a
    // b: c".
    const facts = {
      Device: deviceId?.slice(0, 16),
      Commands: commands,
      'Command sandbox':
        sandbox && [sandbox.state.replace('_', ' '), sandbox.reason].filter(Boolean).join(': '),
      Shell: shell,
      Python: python,
    };
    // Replaces the whole card, buttons included, so a button that was busy or asking its question
    // starts over when a new state arrives.
    fill(
      state,
      el('h2', { class: 'status', 'data-status': status }, DEVICE_STATUS_TEXTS[status]),
      reason !== undefined && el('p', {}, reason),
      el(
        'dl',
        {},
        Object.entries(facts).map(([name, value]) => value && [el('dt', {}, name), el('dd', {}, value)]),
      ),
      el(
        'div',
        { class: 'options' },
        status !== 'open' && actionButton('Connect', workspace.connectDevice, { class: 'primary' }),
        recoverable &&
          actionButton('Reset the device key', async () => device.set(await desktop.device.resetKey())),
        deviceId !== undefined &&
          carefulButton('Remove this computer', 'Remove it until the next start?', () =>
            session.api('DELETE', `/v1/devices/${deviceId}`),
          ),
      ),
    );
  }

  async function showSwitches(): Promise<void> {
    // Waits for the list before it touches the card, so the old switches stay visible until the
    // new ones are there.
    const all = await desktop.deviceSwitches.list();
    switches.hidden = all.length === 0;
    fill(switches, el('h2', {}, 'Switches'), all.map(switchView));
  }

  function switchView({ id, label, on, enabled }: DeviceSwitchView): HTMLElement {
    const box = el('input', { type: 'checkbox', checked: on, disabled: !enabled });
    // The app may ask the person first, so the box follows what became of it.
    box.onchange = () => void desktop.deviceSwitches.set(id, box.checked).then(showSwitches);
    // The label encloses the box, so a click on the text switches it too.
    return el('label', {}, box, label);
  }
}
