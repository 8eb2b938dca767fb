import { errorCode, failureClass } from '../../foundation/text/failures.ts';

/** The result of every device operation, as it travels to the service. */
export interface DeviceEnvelope {
  ok: boolean;
  retryable?: boolean;
  /** One sentence for the assistant. */
  error?: string;
  code?: string;
  cancelled?: true;
  timeout?: true;
  unsupported?: true;
  /** The operation's own fields. */
  [field: string]: unknown;
}

/** Thrown from anywhere inside an operation; the dispatcher answers its envelope unchanged. */
export class Refusal extends Error {
  override readonly name = 'Refusal';
  readonly envelope: DeviceEnvelope;

  constructor(envelope: DeviceEnvelope) {
    super(String(envelope.error));
    this.envelope = envelope;
  }
}

/** A refusal; `extra` may carry a code, operation fields, or `retryable` true. */
export function fail(error: string, extra: Partial<DeviceEnvelope> = {}): DeviceEnvelope {
  return { ok: false, retryable: false, error, ...extra };
}

/** Throws the refusal: for the middle of an expression or a function several calls deep. */
export function refuse(error: string, extra: Partial<DeviceEnvelope> = {}): never {
  throw new Refusal(fail(error, extra));
}

/** The answer for a file-system step that failed: the operation and the system's error code, no path. */
export function failedWith(operation: string, failure: unknown): DeviceEnvelope {
  const code = errorCode(failure);
  return fail(code === undefined ? `${operation} failed` : `${operation} failed (${code})`);
}

/** The answer for a failure nobody expected. */
export function failedEnvelope(operation: string, failure: unknown): DeviceEnvelope {
  return fail(`${operation} failed: ${failureClass(failure)}`, { retryable: true });
}

export function cancelledEnvelope(operation: string): DeviceEnvelope {
  return fail(`${operation} was cancelled`, { cancelled: true });
}

export function unsupportedEnvelope(operation: string): DeviceEnvelope {
  return fail(`${operation} is not available on the person's computer yet`, { unsupported: true });
}

export function tooLargeEnvelope(operation: string): DeviceEnvelope {
  return fail(`${operation}: the result is too large to send`);
}

/** The JSON-RPC result that is posted for a call. */
export function resultBody(callId: string, envelope: DeviceEnvelope): string {
  return JSON.stringify({ jsonrpc: '2.0', id: callId, result: { content: [], structuredContent: envelope } });
}

/** The most that one posted result may hold: the envelope's JSON text and its wrapper, in UTF-8 bytes. */
export const MAX_RESULT_BYTES = 16 * 1024 * 1024;
export const RESULT_WRAPPER_BYTES =
  jsonBytes(resultBody('0'.repeat(32), { ok: true })) - jsonBytes('{"ok":true}');

/** The envelope itself when it fits, else the too-large answer: a result is sent whole or replaced, never cut. */
export function sendableEnvelope(operation: string, envelope: DeviceEnvelope): DeviceEnvelope {
  const fits = jsonBytes(JSON.stringify(envelope)) + RESULT_WRAPPER_BYTES <= MAX_RESULT_BYTES;
  return fits ? envelope : tooLargeEnvelope(operation);
}

/** JSON text holds no half characters, so the encoder's own count is exact, and far faster than counting here. */
function jsonBytes(json: string): number {
  return Buffer.byteLength(json, 'utf8');
}
