/*
 * Runs the device relay behind a message port: each thing it needs from the executor becomes a
 * numbered question, and `handle` matches the answers to the promises that wait for them. Results
 * that the executor holds are named by handle afterwards, so large envelopes need not travel back.
 * Commands to connect, stop or take new settings come in through the same `handle`.
 */
import type { DeviceEnvelope } from '../contract/envelope.ts';
import { createDeviceRelay } from './relay.ts';
import type { RelayFetch } from './relay-connection.ts';
import type { FromRelay, RelayInit, RelayQuestion, ResultName, ToRelay } from './thread-messages.ts';

export interface RelayWorkerDeps {
  init: RelayInit;
  connection: { fetch: RelayFetch; replace(): void };
  post(message: FromRelay): void;
}

type Answer = Extract<ToRelay, { kind: 'answer' }>;

/** The relay on its own thread: whatever it cannot do itself it asks of the executor. */
export function createRelayWorker({ init, connection, post }: RelayWorkerDeps) {
  // By question id; an entry goes when its answer comes.
  const waiting = new Map<number, (answer: Answer) => void>();
  /** The executor's names for the results it still holds. */
  const handles = new WeakMap<object, number>();
  let lastId = 0;
  let { managedSettings } = init;

  const relay = createDeviceRelay({
    ...init,
    fetch: connection.fetch,
    replaceConnection: connection.replace,
    signConnect: nonce => ask<string>({ kind: 'sign', nonce }).answer,
    run(name, sessionId, args, abandoned) {
      const { id, answer } = ask<DeviceEnvelope>({ kind: 'run', name, sessionId, args });
      // Giving up does not settle the promise here: the run's answer still comes from the
      // executor, as a result or as a failure.
      abandoned.addEventListener('abort', () => post({ kind: 'abandon', id }), { once: true });
      return answer;
    },
    recheck: envelope => ask<DeviceEnvelope | null>({ kind: 'recheck', result: nameOf(envelope) }).answer,
    // Read through a function, so that the relay sees the report that is current at the time and
    // not the one from the start.
    managedSettings: () => managedSettings,
    settled: (envelope, delivered) => post({ kind: 'settled', result: nameOf(envelope), delivered }),
    signedOut: () => post({ kind: 'signed-out' }),
    onAttention: request => post({ kind: 'attention', request }),
    onStatus: (status, refusal) => post({ kind: 'status', status, ...(refusal && { refusal }) }),
    log: line => post({ kind: 'log', line }),
  });

  /** The executor is this program too: an answer has the form that its question asks for. */
  function ask<Value>(question: RelayQuestion): { id: number; answer: Promise<Value> } {
    // Ids are unique across all kinds of question, since they share one map of waiters.
    const id = ++lastId;
    const answer = new Promise<Value>((resolve, reject) => {
      waiting.set(id, given => {
        // The failure comes over as a class name only, and is put on a new error so that callers
        // can still tell the kinds apart.
        if (given.ok) resolve(given.value as Value);
        else reject(Object.assign(new Error('The executor could not answer.'), { name: given.error }));
      });
    });
    // Posted only after the waiter is in place, so that an answer cannot come before it.
    post({ ...question, id });
    return { id, answer };
  }

  function nameOf(envelope: DeviceEnvelope): ResultName {
    // Found by object identity: the relay has to pass on the very envelope it was given. One
    // without a handle, such as a notice made on this thread, is sent whole.
    const handle = handles.get(envelope);
    return handle === undefined ? { envelope } : { handle };
  }

  function handle(message: ToRelay): void {
    switch (message.kind) {
      case 'answer':
        // The handle is stored before the promise resolves, so that the relay can already name the
        // result when it first uses it.
        if (message.ok && message.handle !== undefined) handles.set(message.value as object, message.handle);
        waiting.get(message.id)?.(message);
        waiting.delete(message.id);
        break;
      case 'connect':
        relay.ensure();
        break;
      case 'stop':
        relay.stop();
        break;
      case 'managed-settings':
        // Replaced before the report is asked for, which would otherwise read the old settings.
        managedSettings = message.report;
        relay.reportSettings();
    }
  }

  return { handle };
}
