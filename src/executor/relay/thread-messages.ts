import type { ConversationAttention } from '../../bridge/notifications/contract.ts';
import type { ManagedSettingsReport } from '../../policy/managed-settings-report.ts';
import type { DeviceEnvelope } from '../contract/envelope.ts';
import type { RefusedStatus, StreamStatus } from './event-stream.ts';

/** What the relay thread and the executor say to each other. */

export interface RelayInit {
  apiBase: string;
  customerId: number;
  userId: number;
  deviceId: string;
  managedSettings: ManagedSettingsReport | null;
}

/**
 * A result as the thread names it. The executor keeps each envelope it answered, under a handle; only what the thread
 * made itself, or what is kept no longer, travels whole.
 */
export type ResultName = { handle: number } | { envelope: DeviceEnvelope };

/** Questions are numbered by one counter; each gets one answer. */
export type RelayQuestion =
  | { kind: 'run'; name: string; sessionId: string; args: Record<string, unknown> }
  | { kind: 'recheck'; result: ResultName }
  | { kind: 'sign'; nonce: string };

export type FromRelay =
  | (RelayQuestion & { id: number })
  /** The call of this run question was cancelled, or its time is up. */
  | { kind: 'abandon'; id: number }
  | { kind: 'settled'; result: ResultName; delivered: boolean }
  | { kind: 'signed-out' }
  | { kind: 'attention'; request: ConversationAttention }
  | { kind: 'status'; status: StreamStatus; refusal?: RefusedStatus }
  | { kind: 'log'; line: string };

export type ToRelay =
  | { kind: 'answer'; id: number; ok: true; value: unknown; handle?: number }
  /** Only the class of the failure is told. */
  | { kind: 'answer'; id: number; ok: false; error: string }
  | { kind: 'connect' }
  | { kind: 'stop' }
  | { kind: 'managed-settings'; report: ManagedSettingsReport | null };
