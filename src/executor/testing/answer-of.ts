import { type DeviceEnvelope, Refusal } from '../contract/envelope.ts';
import type { CallArgs, Operation } from '../operation.ts';
import type { TestServices } from './test-services.ts';

/** One call of an operation, answered as the dispatcher would: a refusal is an answer too. */
export async function answerOf(
  operation: Operation,
  services: TestServices,
  args: CallArgs,
  signal?: AbortSignal,
): Promise<DeviceEnvelope> {
  try {
    return await operation(services.call(signal), 'conversation-1', args);
  } catch (failure) {
    if (failure instanceof Refusal) return failure.envelope;
    throw failure;
  }
}
