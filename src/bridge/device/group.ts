/*
 * Wraps a page transport in functions that send requests on the device channels and rebuild the
 * raw answers before the page gets them. Answered and pushed states go through the same coercer,
 * so callers and listeners see one shape. Failed requests are not caught here: the rejection
 * reaches the caller.
 */
import { type EndListening, listenToPush, requireFunctions } from '../push-listeners.ts';
import type { PageTransport } from '../transport.ts';
import { coerceDeviceState, DEVICE_CHANNELS, type DeviceState } from './contract.ts';
import {
  coerceKavroSelfAnswerResult,
  coerceKavroSelfView,
  type KavroSelfAnswerResult,
  type SelfEnrollmentView,
} from './self-enrollment.ts';

/**
 * `device` of the page's object: this computer as a device of the assistant. Identities and answers go as the
 * page gave them; only the main process knows the window's person, and checks them.
 */
export function createDeviceGroup(transport: PageTransport) {
  async function askState(channel: string, ...values: unknown[]): Promise<DeviceState> {
    return coerceDeviceState(await transport.request(channel, ...values));
  }

  return {
    connect: (identity: unknown) => askState(DEVICE_CHANNELS.connect, identity),
    resetKey: () => askState(DEVICE_CHANNELS.resetKey),
    getState: () => askState(DEVICE_CHANNELS.getState),

    async requestBypass(): Promise<boolean> {
      // Only the boolean true counts as consent; a string 'true' or a missing answer gives false.
      return (await transport.request(DEVICE_CHANNELS.requestBypass)) === true;
    },

    async turnOffBypass(): Promise<void> {
      await transport.request(DEVICE_CHANNELS.turnOffBypass);
    },

    async kavroLarkpinUser(identity: unknown): Promise<boolean> {
      return (await transport.request(DEVICE_CHANNELS.kavroLarkpinUser, identity)) === true;
    },

    async kavroSelfEnrollment(identity: unknown): Promise<SelfEnrollmentView | null> {
      return coerceKavroSelfView(await transport.request(DEVICE_CHANNELS.kavroSelfEnrollment, identity));
    },

    async answerKavroSelfEnrollment(
      identity: unknown,
      answer: unknown,
      noticeVersion?: unknown,
    ): Promise<KavroSelfAnswerResult> {
      // An omitted notice version is sent as null, so the request has the same three values either
      // way. A malformed view comes back as null with an error.
      return coerceKavroSelfAnswerResult(
        await transport.request(DEVICE_CHANNELS.kavroSelfAnswer, identity, answer, noticeVersion ?? null),
      );
    },

    subscribe(listener: (state: DeviceState) => void): EndListening {
      // Runs before listening starts, so a listener that is no function throws with nothing
      // registered.
      requireFunctions('subscribe(listener) requires a function', listener);
      return listenToPush(transport, DEVICE_CHANNELS.changed, coerceDeviceState, listener);
    },
  };
}
