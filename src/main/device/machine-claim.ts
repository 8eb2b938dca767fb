import { createHash } from 'node:crypto';
import { connect, createServer, type Server } from 'node:net';
import { userInfo } from 'node:os';

/**
 * Windows has one command sandbox for the whole computer, and two apps that set it up at once would break it. Who
 * listens on this port holds it; the listener tells whose account it runs under.
 */
export const WINDOWS_SANDBOX_PORT = 47391;
const HOLDER_ANSWER_MS = 1_000;
const MAX_ANSWER_CHARS = 256;
const ACCOUNT_TOKEN = /^[0-9a-f]{64}$/;

export type MachineHolder = 'same-account' | 'other-account' | 'unknown';

const claims = new Map<number, Promise<Server | null>>();

/** Keeps the machine's sandbox for this process's whole life. False while another holds it; ask again later. */
export async function claimMachine(port: number): Promise<boolean> {
  const claim = claims.get(port) ?? openClaimListener(port);
  claims.set(port, claim);
  const listener = await claim;
  if (!listener && claims.get(port) === claim) claims.delete(port);
  return listener !== null;
}

/** For as long as a set-up takes; null when another process holds the sandbox. */
export async function holdMachine(port: number): Promise<{ release(): void } | null> {
  if (await claims.get(port)) return { release() {} };
  const listener = await openClaimListener(port);
  return listener && { release: () => void listener.close() };
}

/** Whose app holds the machine's sandbox. */
export function machineHolder(port: number, token = accountToken()): Promise<MachineHolder> {
  return new Promise(resolve => {
    const socket = connect(port, '127.0.0.1').setEncoding('utf8');
    let text = '';
    function settle() {
      clearTimeout(timer);
      socket.destroy();
      const answer = text.trim();
      if (!ACCOUNT_TOKEN.test(answer)) resolve('unknown');
      else resolve(answer === token ? 'same-account' : 'other-account');
    }
    const timer = setTimeout(settle, HOLDER_ANSWER_MS);
    socket.on('data', (chunk: string) => {
      if (text.length < MAX_ANSWER_CHARS) text += chunk;
    });
    socket.on('close', settle).on('error', settle);
  });
}

/** Null when the port is taken. */
export function openClaimListener(port: number, token = accountToken()): Promise<Server | null> {
  return new Promise(resolve => {
    const server = createServer(socket => {
      socket.on('error', () => {});
      socket.end(`${token}\n`);
    });
    server.on('error', () => resolve(null));
    server.listen({ port, host: '127.0.0.1', exclusive: true }, () => resolve(server.unref()));
  });
}

/** Tells accounts apart without naming them. */
export function accountToken(domain = process.env.USERDOMAIN ?? '', user = userInfo().username): string {
  return createHash('sha256')
    .update(`larkpin-machine-claim-v1\n${`${domain}/${user}`.toLowerCase()}`)
    .digest('hex');
}
