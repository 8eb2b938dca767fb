import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, describe, expect, test } from 'vitest';
import { createRelayConnection } from './relay-connection.ts';
import { boundedByProgress } from './result-upload.ts';

let server: Server | undefined;
afterEach(() => {
  server?.closeAllConnections();
  server?.close();
});

async function serve(listener: Parameters<typeof createServer>[1]) {
  server = createServer(listener);
  await new Promise<void>(resolve => server!.listen(0, '127.0.0.1', resolve));
  const { fetch } = createRelayConnection();
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return (body: ReadableStream<Uint8Array>, signal: AbortSignal) =>
    fetch(url, { method: 'POST', body, duplex: 'half', credentials: 'omit', signal });
}

describe('the upload of a large result', () => {
  const bytes = new Uint8Array(16 * 1024 * 1024).map((_, index) => index % 251);

  test('arrives whole on a line that is slow but moves', async () => {
    let received = 0;
    let isWhole = true;
    const send = await serve(async (request, response) => {
      for await (const chunk of request as AsyncIterable<Buffer>) {
        isWhole &&= chunk.equals(bytes.subarray(received, received + chunk.length));
        received += chunk.length;
        if (received % 50 === 0) await new Promise(resolve => setTimeout(resolve, 1));
      }
      response.writeHead(204).end();
    });
    const { status } = await boundedByProgress(bytes, { idleMs: 2_000 }, send);
    expect([status, received, isWhole]).toEqual([204, bytes.length, true]);
  });

  test('ends when nobody takes its next piece', async () => {
    const send = await serve(() => {});
    const upload = boundedByProgress(bytes, { idleMs: 200, answerMs: 60_000 }, send);
    await expect(upload).rejects.toMatchObject({ name: 'TimeoutError' });
  });

  test('ends when no answer follows its last piece', async () => {
    const send = await serve(request => void request.resume());
    const upload = boundedByProgress(bytes.subarray(0, 100), { idleMs: 60_000, answerMs: 100 }, send);
    await expect(upload).rejects.toMatchObject({ name: 'TimeoutError' });
  });

  test('takes a refusal for what it is', async () => {
    const send = await serve(request => request.resume().on('end', () => request.socket.end(UNAUTHORIZED)));
    expect((await boundedByProgress(bytes, {}, send)).status).toBe(401);
  });
});

const UNAUTHORIZED = 'HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: Basic\r\nContent-Length: 0\r\n\r\n';
