/*
 * Tries the claim on real local sockets, where holding the sandbox means listening on a port. Each
 * test takes a port of its own, because a successful claim stays with the module for the life of
 * the process. Whatever is put in opened gets closed after the test.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import {
  accountToken,
  claimMachine,
  holdMachine,
  machineHolder,
  openClaimListener,
} from './machine-claim.ts';

const opened: { close(): unknown }[] = [];
afterEach(() => {
  for (const server of opened.splice(0)) server.close();
});

async function serve(answer: (socket: Socket) => void): Promise<number> {
  const server = createServer(answer).listen(0, '127.0.0.1');
  opened.push(server);
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

async function freePort(): Promise<number> {
  const port = await serve(() => {});
  // Popped so that afterEach does not close it again; the port is free once close has called back.
  await new Promise(resolve => (opened.pop() as ReturnType<typeof createServer>).close(resolve));
  return port;
}

test('one app holds the sandbox, and tells the others whose it is', async () => {
  const port = await freePort();
  const other = accountToken('OFFICE', 'ben');
  const theirs = await openClaimListener(port, other);
  expect(await Promise.all([claimMachine(port), claimMachine(port), holdMachine(port)])).toEqual([
    false,
    false,
    null,
  ]);
  expect(await machineHolder(port)).toBe('other-account');
  // Case does not matter, since the token is made from lower-cased names.
  expect(await machineHolder(port, accountToken('office', 'BEN'))).toBe('same-account');
  await new Promise(resolve => theirs!.close(resolve));

  const setUp = await holdMachine(port);
  expect(await claimMachine(port)).toBe(false);
  setUp!.release();
  // Both calls share one pending claim, so both succeed with a single listener.
  expect(await Promise.all([claimMachine(port), claimMachine(port)])).toEqual([true, true]);
  expect(await openClaimListener(port)).toBeNull();
  // After a claim, this release does nothing, and the next line still finds the holder.
  (await holdMachine(port))!.release();
  expect(await machineHolder(port)).toBe('same-account');
});

test.each<[string, (socket: Socket) => void]>([
  ['says nothing', () => {}],
  ['says something else', socket => socket.end('SSH-2.0\n')],
  ['hangs up', socket => socket.destroy()],
])('who %s is unknown, soon', async (_, answer) => {
  const port = await serve(socket => {
    socket.on('error', () => {});
    // A server finishes closing only when its connections have ended.
    opened.push({ close: () => socket.destroy() });
    answer(socket);
  });
  expect(await machineHolder(port)).toBe('unknown');
});

test('a port that nobody listens on has no holder', async () => {
  expect(await machineHolder(await freePort())).toBe('unknown');
});
