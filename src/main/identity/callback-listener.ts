import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { parsedUrl } from '../../foundation/http/parsed-url.ts';

export type Callback = { code: string } | { error: string };

interface Page {
  status: 200 | 400 | 404;
  sentence: string;
  callback?: Callback;
}

const HOST = '127.0.0.1';
const CALLBACK_PATH = '/callback';

/** Waits on the loopback address for the browser to bring the code back. Only the right state counts. */
export async function listenForCallback(state: string) {
  let deliver: (callback: Callback) => void = () => {};
  const callback = new Promise<Callback>(resolve => {
    deliver = resolve;
  });
  const server = createServer((request, response) => {
    const page = pageFor(request, `${HOST}:${port}`, state);
    response.writeHead(page.status, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Referrer-Policy': 'no-referrer',
      Connection: 'close',
    });
    response.end(documentWith(page.sentence));
    if (page.callback) deliver(page.callback);
  });
  server.listen(0, HOST);
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  // A connection that could not be accepted ends nothing: the browser tries again, or the attempt runs out of time.
  server.on('error', () => {});

  return {
    redirectUri: `http://${HOST}:${port}${CALLBACK_PATH}`,
    /** The first one. */
    callback,
    close(): void {
      server.close();
      server.closeAllConnections();
    },
  };
}

function pageFor({ method, url, headers }: IncomingMessage, host: string, state: string): Page {
  const asked = url ? parsedUrl(url, `http://${host}`) : null;
  // Another name for this address would mean a page elsewhere that had its own name lead here.
  if (method !== 'GET' || headers.host !== host || !asked) {
    return { status: 400, sentence: 'Not found.' };
  }
  const { pathname, searchParams } = asked;
  if (pathname !== CALLBACK_PATH || searchParams.get('state') !== state) {
    return { status: 404, sentence: 'Not found.' };
  }
  const code = searchParams.get('code');
  if (code) {
    return {
      status: 200,
      sentence: 'Return to Dovra to complete the sign-in. You can close this tab.',
      callback: { code },
    };
  }
  return {
    status: 400,
    sentence: 'Sign-in did not complete. Return to Dovra and try again.',
    callback: { error: searchParams.get('error') ?? 'no code' },
  };
}

const documentWith = (sentence: string) => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Dovra</title>
<style>
:root { color-scheme: light dark; font-family: system-ui, sans-serif }
body { max-width: 26rem; margin: 30vh auto; padding: 0 1rem; text-align: center }
h1 { font-size: 1.25rem; font-weight: 600; line-height: 1.5; text-wrap: balance }
</style>
</head>
<body><h1>${sentence}</h1></body>
</html>
`;
