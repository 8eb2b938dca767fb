import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Faults } from './faults.ts';
import type { Route } from './routes.ts';

export interface WebRequest {
  url: URL;
  headers: IncomingMessage['headers'];
  /** What stands in the places that the route names with a colon. */
  params: Record<string, string>;
  cookies: Record<string, string>;
  /** Refuses a body that is longer. */
  text(maxBytes?: number): Promise<string>;
  /** Aborts when the caller hangs up before it has its answer. */
  signal: AbortSignal;
}

export interface WebAnswer {
  status: number;
  headers?: Record<string, string | string[]>;
  body?: string | Buffer;
  /** Takes over the open response after its head has been sent. */
  stream?(response: ServerResponse): void;
}

export type Handlers = Partial<Record<Route, (request: WebRequest) => WebAnswer | Promise<WebAnswer>>>;

/** Thrown by handlers: the request is answered with this status and sentence. */
export class Refused extends Error {
  constructor(
    readonly status: number,
    /** A code as OAuth has them; without one the sentence stands alone. */
    readonly code: string,
    sentence: string,
  ) {
    super(sentence);
  }
}

export const json = (value: unknown, status = 200): WebAnswer => ({
  status,
  headers: { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' },
  body: JSON.stringify(value),
});
export const done: WebAnswer = { status: 204 };
export const redirect = (location: string, headers: WebAnswer['headers'] = {}): WebAnswer => ({
  status: 303,
  headers: { ...headers, Location: location },
});

export interface WebServerDeps {
  handlers: Handlers;
  faults: Faults;
  /** Pages of this origin may read the answers. */
  pageOrigin(): string;
}

const HOST = '127.0.0.1';
const MAX_BODY_BYTES = 64 * 1024;

/** One of the services: an origin of its own on the loopback address. */
export async function startWebServer(port: number, { handlers, faults, pageOrigin }: WebServerDeps) {
  const routes = Object.entries(handlers).map(([route, handle]) => ({
    route: route as Route,
    handle,
    match: matcherOf(route),
  }));

  const server = createServer((incoming, response) => {
    const origin = incoming.headers.origin;
    if (origin !== undefined && origin === pageOrigin()) allowPage(response, origin);
    if (incoming.method === 'OPTIONS') return void response.writeHead(204).end();

    // Not told to `URL` as a path: it takes "//" for the start of a host.
    const address = `http://${HOST}${incoming.url}`;
    if (!URL.canParse(address)) return send(response, json({ error: 'invalid_request' }, 400));
    const url = new URL(address);
    for (const { route, handle, match } of routes) {
      const params = match(incoming.method, url.pathname);
      if (!params) continue;
      const request = requestFrom(incoming, response, url, params);
      const answer = () => answerOf(() => handle(request));
      const served = faults.around(route, incoming, params, response, answer).then(given => {
        if (given) send(response, given);
      });
      // Only a caller who hangs up in the middle of the request.
      return void served.catch(() => response.destroy());
    }
    send(response, json({ error: 'not_found' }, 404));
  });

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, HOST, resolve);
  });
  return {
    url: `http://${HOST}:${(server.address() as AddressInfo).port}`,
    async close(): Promise<void> {
      const closed = new Promise(resolve => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

async function answerOf(handle: () => WebAnswer | Promise<WebAnswer>): Promise<WebAnswer> {
  try {
    return await handle();
  } catch (error) {
    if (error instanceof Refused) {
      return json({ error: error.code, error_description: error.message }, error.status);
    }
    if (error instanceof SyntaxError) return json({ error: 'malformed_json' }, 400);
    console.error(error);
    return json({ error: 'server_error' }, 500);
  }
}

function send(response: ServerResponse, { status, headers, body, stream }: WebAnswer): void {
  if (response.destroyed) return;
  response.writeHead(status, headers);
  if (stream) {
    response.flushHeaders();
    stream(response);
  } else response.end(body);
}

function allowPage(response: ServerResponse, origin: string): void {
  response.setHeader('Access-Control-Allow-Origin', origin);
  response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type');
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, DELETE');
  response.setHeader('Vary', 'Origin');
}

function matcherOf(route: string) {
  const [method, path = ''] = route.split(' ');
  const pattern = new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}/?$`);
  return (wanted: string | undefined, pathname: string) => {
    const found = wanted === method ? pattern.exec(pathname) : null;
    return found && { ...found.groups };
  };
}

function requestFrom(
  incoming: IncomingMessage,
  response: ServerResponse,
  url: URL,
  params: Record<string, string>,
): WebRequest {
  const hangUp = new AbortController();
  response.once('close', () => hangUp.abort());
  return {
    url,
    params,
    headers: incoming.headers,
    cookies: cookiesOf(incoming.headers.cookie ?? ''),
    signal: hangUp.signal,
    text: (maxBytes = MAX_BODY_BYTES) => bodyOf(incoming, maxBytes),
  };
}

/** Reads a body to its end even when it is too long: a sender learns the status only after its last byte. */
async function bodyOf(incoming: IncomingMessage, maxBytes: number): Promise<string> {
  const chunks: Buffer[] = [];
  let bytes = 0;
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    bytes += chunk.length;
    if (bytes <= maxBytes) chunks.push(chunk);
  }
  if (bytes > maxBytes) throw new Refused(413, 'too_large', `At most ${maxBytes} bytes are taken.`);
  return Buffer.concat(chunks).toString('utf8');
}

function cookiesOf(header: string): Record<string, string> {
  const pairs = header.split(/; */).map(pair => pair.split('='));
  return Object.fromEntries(pairs.map(([name = '', ...value]) => [name, value.join('=')]));
}
