import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Unsubscribe } from '../contract.ts';
import { createSignal, type Signal } from '../signal.ts';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** The browser itself, or one page or worker of it. */
export interface DevtoolsSession {
  send<Name extends keyof Commands>(
    method: Name,
    ...params: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']>;
  on<Name extends keyof Events>(event: Name, listener: (params: Events[Name][0]) => void): Unsubscribe;
}

export interface DevtoolsConnection extends DevtoolsSession {
  session(id: string): DevtoolsSession;
  /** Forgets a session whose target has gone; what waits on it fails. */
  drop(id: string): void;
  /** Everything that waits fails with this error, and so does everything sent later. */
  close(error: Error): void;
}

/** The browser refused a command; anything else that fails a command means that its target has gone. */
export class DevtoolsRefusal extends Error {
  override readonly name = 'DevtoolsRefusal';
}

/** A page can write these without end, and nobody here reads them: not worth reading the text for. */
const UNREAD_EVENTS = ['Runtime.consoleAPICalled', 'Runtime.exceptionThrown', 'Runtime.inspectRequested'].map(
  event => Buffer.from(`{"method":"${event}"`),
);

interface Waiting {
  sessionId: string;
  resolve(result: never): void;
  reject(error: Error): void;
}

/** Speaks the DevTools protocol over the two pipes of a browser: JSON messages, each ended by a NUL byte. */
export function createDevtoolsConnection(input: Readable, output: Writable): DevtoolsConnection {
  const waiting = new Map<number, Waiting>();
  const events = new Map<string, Signal<[never]>>();
  const unfinished: Buffer[] = [];
  let lastId = 0;
  let closed: Error | null = null;

  input.on('data', (chunk: Buffer) => {
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0)) {
      unfinished.push(chunk.subarray(0, end));
      chunk = chunk.subarray(end + 1);
      const message = unfinished.length === 1 ? unfinished[0]! : Buffer.concat(unfinished);
      unfinished.length = 0;
      read(message);
    }
    if (chunk.length > 0) unfinished.push(chunk);
  });
  // The end of the pipe comes with the end of the browser, which is watched elsewhere.
  input.on('error', () => {});
  output.on('error', () => {});

  function read(bytes: Buffer) {
    if (UNREAD_EVENTS.some(start => bytes.subarray(0, start.length).equals(start))) return;
    const message = JSON.parse(bytes.toString());
    if (message.id === undefined) {
      events.get(eventKey(message.sessionId, message.method))?.emit(message.params as never);
      return;
    }
    const call = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) call?.reject(new DevtoolsRefusal(message.error.message));
    else call?.resolve(message.result as never);
  }

  function session(sessionId: string): DevtoolsSession {
    return {
      send: (method, ...[params]) =>
        new Promise((resolve, reject) => {
          if (closed) return reject(closed);
          const id = ++lastId;
          waiting.set(id, { sessionId, resolve, reject });
          output.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`);
        }),
      on(event, listener) {
        const key = eventKey(sessionId, event);
        const signal = events.get(key) ?? createSignal<[never]>();
        events.set(key, signal);
        return signal.on(listener);
      },
    };
  }

  function failWaiting(error: Error, concerned: (sessionId: string) => boolean) {
    for (const [id, { sessionId, reject }] of waiting) {
      if (!concerned(sessionId)) continue;
      waiting.delete(id);
      reject(error);
    }
  }

  return {
    ...session(''),
    session,
    drop(id) {
      for (const key of events.keys()) if (key.startsWith(`${id} `)) events.delete(key);
      failWaiting(new Error('The page has gone.'), sessionId => sessionId === id);
    },
    close(error) {
      closed ??= error;
      failWaiting(error, () => true);
    },
  };
}

/** A page whose process has died answers nothing until it has another: then this fails at once. */
export async function unlessCrashed<T>(session: DevtoolsSession, work: Promise<T>): Promise<T> {
  let unsubscribe = () => {};
  const crashed = new Promise<never>((_, reject) => {
    unsubscribe = session.on('Inspector.targetCrashed', () => reject(new Error('The page crashed.')));
  });
  try {
    return await Promise.race([work, crashed]);
  } finally {
    unsubscribe();
  }
}

function eventKey(sessionId: string | undefined, event: string): string {
  return `${sessionId ?? ''} ${event}`;
}
