import type { Readable, Writable } from 'node:stream';
import { isRecord } from '../../foundation/text/value-guards.ts';

export interface RpcConnectionDeps {
  /** What the other side writes, and what it reads. */
  incoming: Readable;
  outgoing: Writable;
  onNotification(method: string, params: unknown): void;
  /** The other side is gone, or says what no one can follow. Told once, and not after `close`. */
  onLost(): void;
}

export interface RpcConnection {
  /** Fails with an error of the other side, and when the connection ends first. */
  request(method: string, params: unknown): Promise<unknown>;
  notify(method: string, params: unknown): void;
  close(): void;
}

/** Of a message; the header comes on top. */
const MAX_MESSAGE_BYTES = 32 * 1024 * 1024;
const MAX_HEADER_BYTES = 4096;
/** A program that has left so much unread has stopped reading. */
const MAX_UNREAD_BYTES = 64 * 1024 * 1024;
const METHOD_NOT_FOUND = -32601;

/** JSON-RPC with a program over its standard streams, each message behind a header that tells its length. */
export function createRpcConnection({
  incoming,
  outgoing,
  onNotification,
  onLost,
}: RpcConnectionDeps): RpcConnection {
  const waiting = new Map<number, { resolve(result: unknown): void; reject(failure: Error): void }>();
  let lastId = 0;
  let open = true;

  const read = createMessageReader(take);
  incoming.on('data', (chunk: Buffer) => {
    if (open && !read(chunk)) lost();
  });
  for (const event of ['end', 'close', 'error'] as const) incoming.on(event, lost);
  outgoing.on('error', lost);

  function take(text: string): void {
    const message = parsedRecord(text);
    if (!message) return;
    const { id, method, params, result, error } = message;
    if (typeof method === 'string') {
      if (id === undefined) onNotification(method, params);
      // Some programs wait for the answer to everything they ask. Any other id could be nested too deep to write.
      else if (typeof id === 'number' || typeof id === 'string') {
        send({ id, error: { code: METHOD_NOT_FOUND, message: `${method} is not offered` } });
      }
      return;
    }
    const asked = typeof id === 'number' ? waiting.get(id) : undefined;
    if (!asked) return;
    waiting.delete(id as number);
    // Some programs send an empty error with every result.
    if (error) asked.reject(new Error('the request was refused'));
    else asked.resolve(result);
  }

  function send(message: Record<string, unknown>): void {
    if (!open) return;
    if (outgoing.writableLength > MAX_UNREAD_BYTES) return lost();
    const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }));
    outgoing.write(`Content-Length: ${body.length}\r\n\r\n`);
    outgoing.write(body);
  }

  function lost(): void {
    if (!open) return;
    close();
    onLost();
  }

  function close(): void {
    open = false;
    for (const { reject } of waiting.values()) reject(new Error('the connection has ended'));
    waiting.clear();
  }

  return {
    request(method, params) {
      return new Promise((resolve, reject) => {
        if (!open) return reject(new Error('the connection has ended'));
        const id = ++lastId;
        waiting.set(id, { resolve, reject });
        send({ id, method, params });
      });
    },
    notify: (method, params) => send({ method, params }),
    close,
  };
}

function parsedRecord(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** Takes the chunks of a stream and gives its messages; false when the stream cannot be followed any more. */
function createMessageReader(onMessage: (text: string) => void): (chunk: Buffer) => boolean {
  let chunks: Buffer[] = [];
  let size = 0;
  /** The length of the message that comes next; null while its header is not read. */
  let length: number | null = null;

  /** Everything that came and is not read yet, in one piece. */
  function joined(): Buffer {
    const whole = chunks.length === 1 ? chunks[0]! : Buffer.concat(chunks);
    chunks = [whole];
    return whole;
  }

  function readPast(end: number): void {
    chunks = [joined().subarray(end)];
    size -= end;
  }

  return chunk => {
    chunks.push(chunk);
    size += chunk.length;
    for (;;) {
      if (length === null) {
        const headerEnd = joined().indexOf('\r\n\r\n');
        if (headerEnd < 0) return size <= MAX_HEADER_BYTES;
        const header = joined().toString('latin1', 0, Math.min(headerEnd, MAX_HEADER_BYTES));
        length = Number(/^content-length: *(\d{1,9}) *$/im.exec(header)?.[1] ?? Number.NaN);
        if (!(length <= MAX_MESSAGE_BYTES)) return false;
        readPast(headerEnd + 4);
      }
      if (size < length) return true;
      const text = joined().toString('utf8', 0, length);
      readPast(length);
      length = null;
      onMessage(text);
    }
  };
}
