import { type DeviceIdentity, type DeviceState, parseDeviceIdentity } from '../../bridge/device/contract.ts';
import { createKeyedSingleFlight } from '../../foundation/async/single-flight.ts';
import { isSecureApiBase } from '../../foundation/http/secure-origin.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { type DeviceKey, type DeviceKeyStore, DeviceKeyUnavailable } from '../identity/device-key.ts';
import { type RegistrationRefusal, SIGN_IN_MISMATCH } from '../identity/device-registration.ts';
import type { Connection } from './connection.ts';
import { type DeviceStates, NOBODY_SIGNED_IN } from './device-states.ts';
import type { Executors } from './executors.ts';

export interface ConnectDeps {
  apiBase: string;
  keys: DeviceKeyStore;
  /** Makes this computer a device of the person; null when it is one. */
  register(key: DeviceKey, identity: DeviceIdentity): Promise<RegistrationRefusal | null>;
  /** The PATH of the person's login shell. */
  loginPath(): Promise<string | null>;
  hasWindow(principal: string): boolean;
  executors: Executors;
  states: DeviceStates;
  /** True while the app quits; the person is connected later, should the quit be called off. */
  putOff(person: Pick<Connection, 'principal' | 'identity'>): boolean;
  start(
    person: Pick<Connection, 'principal' | 'identity' | 'key'>,
    loginPath: string | null,
  ): Connection | null;
  log(line: string): void;
}

/** Makes this computer a device of a person who asks for it, and starts their executor. */
export function createConnect(deps: ConnectDeps) {
  const { keys, hasWindow, executors, states, log } = deps;
  const registrations = createKeyedSingleFlight<DeviceState>();

  async function connect(principal: string | null, asked: unknown): Promise<DeviceState> {
    if (principal === null) return NOBODY_SIGNED_IN;
    const identity = identityForPrincipal(principal, asked);
    if (!identity) return unavailable(SIGN_IN_MISMATCH);
    if (!isSecureApiBase(deps.apiBase)) {
      return unavailable('This app is not set up with a secure address for Dovra.');
    }
    const connection = executors.of(principal);
    if (connection && connection.state.status !== 'refused') return connection.state;
    return registrations(principal, () => registerAndStart(principal, identity));
  }

  async function registerAndStart(principal: string, identity: DeviceIdentity): Promise<DeviceState> {
    // One that the service refused.
    executors.stop(principal);
    const key = keyFor(principal);
    if ('status' in key) return ended(principal, key);
    const { deviceId } = key;
    states.set(principal, { status: 'connecting', deviceId });

    const refusal = await deps
      .register(key, identity)
      .catch(() => unavailable('The desktop app could not register this computer. Try again.'));
    if (!hasWindow(principal)) return off(principal);
    if (refusal) return ended(principal, { ...refusal, deviceId });

    const loginPath = await deps.loginPath().catch(() => null);
    await executors.left(principal);
    if (!hasWindow(principal)) return off(principal);
    if (deps.putOff({ principal, identity })) return { status: 'connecting', deviceId };
    const started = deps.start({ principal, identity, key }, loginPath);
    if (!started) {
      return ended(principal, {
        ...unavailable('The desktop app could not start its connection.'),
        deviceId,
      });
    }
    states.forget(principal);
    states.publish(principal);
    return started.state;
  }

  function keyFor(principal: string): DeviceKey | DeviceState {
    try {
      return keys.forPrincipal(principal);
    } catch (error) {
      if (error instanceof DeviceKeyUnavailable) {
        return { ...unavailable(error.message), ...(error.recoverable && { recoverable: true }) };
      }
      log(`device key failed: ${failureClass(error)}`);
      return unavailable('The desktop app could not open its device key.');
    }
  }

  /** Sets a device key aside that cannot be opened, so that the next connect makes a new one. */
  function resetKey(principal: string | null): void {
    if (principal === null || registrations.has(principal)) return;
    try {
      if (!keys.reset(principal)) return;
    } catch {
      const reason = "The desktop app could not set aside this computer's device key.";
      return states.set(principal, { ...unavailable(reason), recoverable: true });
    }
    executors.stop(principal);
    off(principal);
    states.publish(principal);
  }

  function ended(principal: string, state: DeviceState): DeviceState {
    states.set(principal, state);
    return state;
  }

  function off(principal: string): DeviceState {
    states.forget(principal);
    return { status: 'off' };
  }

  return { connect, resetKey };
}

/** The identity that a page claims, when it is of the customer for whom the window's person is signed in. */
export function identityForPrincipal(principal: string, value: unknown): DeviceIdentity | null {
  const identity = parseDeviceIdentity(value);
  return identity && principal.endsWith(`:${identity.customerId}`) ? identity : null;
}

const unavailable = (reason: string) => ({ status: 'unavailable', reason }) as const;
