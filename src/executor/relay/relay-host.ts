import { type ConversationAttention, dovraAttentionFrom } from '../../bridge/notifications/contract.ts';
import { failureClass } from '../../foundation/text/failures.ts';
import { type DeviceEnvelope, fail } from '../contract/envelope.ts';
import type { RunCall } from './call-offers.ts';
import type { RefusedStatus, StreamStatus } from './event-stream.ts';
import { RESULT_UNSETTLED_MAX_MS } from './result-post.ts';
import type { FromRelay, RelayQuestion, ResultName, ToRelay } from './thread-messages.ts';

export interface RelayHostDeps {
  post(message: ToRelay): void;
  signConnect(nonce: string): Promise<string>;
  run: RunCall;
  recheck?(envelope: DeviceEnvelope): Promise<DeviceEnvelope | null>;
  settled(envelope: DeviceEnvelope, delivered: boolean): void;
  signedOut?(): void;
  onAttention?(request: ConversationAttention): void;
  onStatus(status: StreamStatus, refusal?: RefusedStatus): void;
  log(line: string): void;
  /** A monotonic clock, in milliseconds. */
  now?(): number;
}

/** A result that the thread may still post. */
interface HeldResult {
  /** The very object that the dispatcher answered, by which it knows the result again. */
  envelope: DeviceEnvelope;
  heardOfAt: number;
  rechecking: number;
}

const RESULT_NOT_HELD = fail('This computer no longer holds that result, so it was not sent.');

/** Serves one relay thread: runs its calls, and keeps their results until it says what became of them. */
export function createRelayHost(deps: RelayHostDeps) {
  const { post, run, recheck, settled, log, now = () => performance.now() } = deps;
  const running = new Map<number, AbortController>();
  const held = new Map<number, HeldResult>();
  let isGone = false;

  function handle(message: FromRelay): void {
    switch (message.kind) {
      case 'run':
        running.set(message.id, new AbortController());
        void answer(message.id, () => runCall(message));
        break;
      case 'abandon':
        running.get(message.id)?.abort(new Error('The relay gave the call up.'));
        break;
      case 'recheck':
        void answer(message.id, async () => ({ value: await recheckResult(message.result) }));
        break;
      case 'sign':
        void answer(message.id, async () => ({ value: await deps.signConnect(message.nonce) }));
        break;
      case 'settled':
        settle(message.result, message.delivered);
        break;
      case 'signed-out':
        deps.signedOut?.();
        break;
      case 'attention': {
        const request = dovraAttentionFrom(message.request);
        if (request) deps.onAttention?.(request);
        break;
      }
      case 'status':
        deps.onStatus(message.status, message.refusal);
        break;
      case 'log':
        log(message.line);
    }
  }

  async function answer(id: number, work: () => Promise<{ value: unknown; handle?: number }>): Promise<void> {
    try {
      const given = await work();
      if (!isGone) post({ kind: 'answer', id, ok: true, ...given });
    } catch (failure) {
      if (!isGone) post({ kind: 'answer', id, ok: false, error: failureClass(failure) });
    }
  }

  async function runCall({
    id,
    name,
    sessionId,
    args,
  }: Extract<RelayQuestion, { kind: 'run' }> & { id: number }) {
    const { signal } = running.get(id)!;
    try {
      await queuedMessagesRead();
      signal.throwIfAborted();
      const envelope = await run(name, sessionId, args, signal);
      await queuedMessagesRead();
      if (isGone || signal.aborted) {
        settled(envelope, false);
        return { value: envelope };
      }
      held.set(id, { envelope, heardOfAt: now(), rechecking: 0 });
      return { value: envelope, handle: id };
    } finally {
      running.delete(id);
    }
  }

  async function recheckResult(name: ResultName): Promise<DeviceEnvelope | null> {
    if ('envelope' in name) return (await recheck?.(name.envelope)) ?? null;
    const result = held.get(name.handle);
    if (!result) return RESULT_NOT_HELD;
    if (!recheck) return null;
    result.rechecking += 1;
    try {
      return await recheck(result.envelope);
    } finally {
      result.rechecking -= 1;
      result.heardOfAt = now();
    }
  }

  function settle(name: ResultName, delivered: boolean): void {
    if ('envelope' in name) return settled(name.envelope, delivered);
    const result = held.get(name.handle);
    if (!result) return log('device result settled after this computer let it go');
    held.delete(name.handle);
    settled(result.envelope, delivered);
  }

  /** Lets go of results of which the thread has said nothing for longer than any delivery takes. */
  async function expire(): Promise<void> {
    await queuedMessagesRead();
    for (const [handle, { envelope, heardOfAt, rechecking }] of held) {
      if (rechecking > 0 || now() - heardOfAt < RESULT_UNSETTLED_MAX_MS) continue;
      held.delete(handle);
      settled(envelope, false);
    }
  }

  /** The thread has ended, and with it every call it took. */
  function lost(): void {
    isGone = true;
    for (const call of running.values()) call.abort(new Error('The relay thread stopped.'));
    running.clear();
    for (const { envelope } of held.values()) settled(envelope, false);
    held.clear();
  }

  return { handle, expire, lost };
}

/**
 * What the thread has sent by now counts before what happens next. One turn of the event loop may have begun before
 * the last message came in; the second one reads it.
 */
async function queuedMessagesRead(): Promise<void> {
  for (let turn = 0; turn < 2; turn++) await new Promise(resolve => setImmediate(resolve));
}
