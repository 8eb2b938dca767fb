/*
 * Feeds raw bytes into a connection over in-memory streams, to see which messages get through and
 * which input ends the connection.
 */
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { createRpcConnection } from './rpc-connection.ts';

/**
 * The length counts bytes, not characters: `é` takes two.
 */
const framed = (body: string) => `Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`;

function connected() {
  const incoming = new PassThrough();
  const outgoing = new PassThrough({ encoding: 'utf8' });
  const onNotification = vi.fn();
  const onLost = vi.fn();
  const rpc = createRpcConnection({ incoming, outgoing, onNotification, onLost });
  return { incoming, outgoing, onNotification, onLost, rpc };
}

test('follows messages however they are cut, and steps over those that make no sense', async () => {
  const { incoming, onNotification, onLost, rpc } = connected();
  const answer = rpc.request('initialize', {});
  // Writing an id nested this deep into a reply could overflow the stack, so a question that
  // carries it gets no reply.
  const nested = `${'['.repeat(100_000)}${']'.repeat(100_000)}`;
  const bytes = Buffer.from(
    [
      'no json',
      '[]',
      `{"id":${nested},"method":"ask"}`,
      '{"id":77,"result":"of nothing asked"}',
      '{"method":"tell","params":"é"}',
      '{"id":1,"result":"ready","error":null}',
    ]
      .map(framed)
      .join(''),
  );
  // Pieces of 997 bytes cut through headers and bodies alike.
  for (let at = 0; at < bytes.length; at += 997) incoming.write(bytes.subarray(at, at + 997));
  expect(await answer).toBe('ready');
  expect(onNotification.mock.calls).toEqual([['tell', 'é']]);
  expect(onLost).not.toHaveBeenCalled();
});

// The first size has nine digits and so can be read, but exceeds 32 MiB; the last text passes 4096
// bytes with no blank line to end a header.
test.each([
  ['a message of a size that no memory holds', 'Content-Length: 999999999\r\n\r\n'],
  ['a header without a length', 'Content-Type: text\r\n\r\n'],
  ['a header without an end', 'x'.repeat(5000)],
])('gives up on %s', async (_, text) => {
  const { incoming, onLost, rpc } = connected();
  const answer = rpc.request('initialize', {});
  incoming.write(text);
  await expect(answer).rejects.toThrow('ended');
  expect(onLost).toHaveBeenCalledOnce();
});
