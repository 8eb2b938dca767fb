import { isPositiveSafeInteger } from '../../foundation/text/value-guards.ts';
import { firstUnits, isOneOf, membersOf } from '../plain-data.ts';

/** What the workspace page and the main process say about this computer as a device of the assistant. */
export const DEVICE_CHANNELS = {
  connect: 'corvanta:device:connect',
  resetKey: 'corvanta:device:reset-key',
  getState: 'corvanta:device:get-state',
  changed: 'corvanta:device:changed',
  requestBypass: 'corvanta:device:request-bypass',
  turnOffBypass: 'corvanta:device:turn-off-bypass',
  kavroLarkpinUser: 'corvanta:device:kavro-larkpin-user',
  kavroSelfEnrollment: 'corvanta:device:kavro-self-enrollment',
  kavroSelfAnswer: 'corvanta:device:kavro-self-answer',
} as const;

/** The page repeats its signed-in report this often, and a link code is not tried again for a person sooner. */
export const KAVRO_RETRY_MS = 15 * 60 * 1000;
export const MAX_DEVICE_REASON_CHARS = 500;

export const DEVICE_ID = /^[0-9a-f]{64}$/;
/** A registration challenge: 32 bytes in URL-safe base64. */
export const CHALLENGE = /^[A-Za-z0-9_-]{43}$/;

export function parseChallenge(value: unknown): string | null {
  return typeof value === 'string' && CHALLENGE.test(value) ? value : null;
}

export interface DeviceIdentity {
  userId: number;
  customerId: number;
}

/** Only well-formed: whether it is the window's person is for the main process to check. */
export function parseDeviceIdentity(value: unknown): DeviceIdentity | null {
  const { userId, customerId } = membersOf(value, 'userId', 'customerId') ?? {};
  return isPositiveSafeInteger(userId) && isPositiveSafeInteger(customerId) ? { userId, customerId } : null;
}

export const DEVICE_STATUSES = ['off', 'connecting', 'open', 'retrying', 'refused', 'unavailable'] as const;
export type DeviceStatus = (typeof DEVICE_STATUSES)[number];

export const DEVICE_SANDBOX_STATES = ['available', 'setup_required', 'unavailable', 'unknown'] as const;
export type DeviceSandboxState = (typeof DEVICE_SANDBOX_STATES)[number];

export interface DeviceState {
  status: DeviceStatus;
  deviceId?: string;
  /** A sentence for the person. */
  reason?: string;
  /** Resetting the person's device key may help. */
  recoverable?: true;
  commands?: 'on' | 'off';
  sandbox?: { state: DeviceSandboxState; reason?: string };
  /** This computer has no shell to run commands with. */
  shell?: 'missing';
  python?: 'missing';
}

/** What the main process answers to a sender that it does not own. */
export const DEVICE_REFUSED: DeviceState = { status: 'unavailable', reason: 'Not available here.' };

export function coerceDeviceState(value: unknown): DeviceState {
  const state = membersOf(value, ...STATE_MEMBERS);
  const status = state?.status;
  if (!state || !isOneOf(DEVICE_STATUSES, status))
    return { status: 'unavailable', reason: 'The desktop app could not answer.' };
  const { deviceId, commands, shell, python } = state;
  const sandbox = coerceSandbox(state.sandbox);
  return {
    status,
    ...(typeof deviceId === 'string' && DEVICE_ID.test(deviceId) && { deviceId }),
    ...reasonOf(state.reason),
    ...(state.recoverable === true && status === 'unavailable' && { recoverable: true }),
    ...(isOneOf(['on', 'off'], commands) && { commands }),
    ...(sandbox && { sandbox }),
    ...(shell === 'missing' && { shell }),
    ...(python === 'missing' && { python }),
  };
}

const STATE_MEMBERS = [
  'status',
  'deviceId',
  'reason',
  'recoverable',
  'commands',
  'sandbox',
  'shell',
  'python',
] as const;

function coerceSandbox(value: unknown): DeviceState['sandbox'] | null {
  const { state, reason } = membersOf(value, 'state', 'reason') ?? {};
  return isOneOf(DEVICE_SANDBOX_STATES, state) ? { state, ...reasonOf(reason) } : null;
}

function reasonOf(value: unknown): { reason?: string } {
  return typeof value === 'string' && value !== ''
    ? { reason: firstUnits(value, MAX_DEVICE_REASON_CHARS) }
    : {};
}
