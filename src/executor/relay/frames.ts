import { type ConversationAttention, dovraAttentionFrom } from '../../bridge/notifications/contract.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

export interface DeviceCall {
  id: string;
  /** The operation's wire name. */
  name: string;
  /** The conversation. */
  sessionId: string;
  args: Record<string, unknown>;
  /** In whole seconds since the epoch, by the service's clock. */
  expiresAt: number;
}

const CALL_ID = /^[0-9a-f]{32}$/;

export type Frame =
  | { kind: 'call'; call: DeviceCall }
  | { kind: 'cancel'; id: string }
  | { kind: 'attention'; request: ConversationAttention };

/** What the service says in one message of the call stream, or null for anything this build does not know. */
export function parseFrame(data: string): Frame | null {
  const message = parseRecord(data);
  if (message?.jsonrpc !== '2.0') return null;
  const call = parseCall(message);
  if (call) return { kind: 'call', call };
  if ('id' in message) return null;
  const id = parseCancel(message);
  if (id !== null) return { kind: 'cancel', id };
  const request =
    message.method === 'notifications/larkpin/attention' ? dovraAttentionFrom(message.params) : null;
  return request && { kind: 'attention', request };
}

/** The token of a new connection. Without one the connection is of no use. */
export function connectionTokenIn(data: string): string {
  const token = parseRecord(data)?.connectionToken;
  if (typeof token !== 'string' || token === '') throw new Error('The connection came without its token.');
  return token;
}

function parseCall({ method, id, params }: Record<string, unknown>): DeviceCall | null {
  if (method !== 'tools/call' || !isRecord(params) || !isRecord(params._meta)) return null;
  const { name, arguments: args } = params;
  const { call_id: callId, session_id: sessionId, expires_at: expiresAt } = params._meta;
  if (typeof name !== 'string' || !isCallId(callId) || callId !== id) return null;
  if (typeof sessionId !== 'string' || sessionId === '') return null;
  if (typeof expiresAt !== 'number' || !Number.isInteger(expiresAt)) return null;
  return { id: callId, name, sessionId, args: isRecord(args) ? args : {}, expiresAt };
}

function parseCancel({ method, params }: Record<string, unknown>): string | null {
  if (method !== 'notifications/cancelled' || !isRecord(params)) return null;
  return isCallId(params.requestId) ? params.requestId : null;
}

const isCallId = (value: unknown): value is string => typeof value === 'string' && CALL_ID.test(value);

function parseRecord(data: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(data);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
