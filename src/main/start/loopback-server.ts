/*
 * Serves a web build over HTTPS on the local machine and hands API requests and socket upgrades to
 * a proxy, so that the page and the API share one origin. startLoopback obtains the certificate,
 * builds the server and waits until it listens. The path, compared without its query, decides
 * between proxy and files for both kinds of request.
 */
import { createServer, type Server } from 'node:https';
import { join } from 'node:path';
import { errorCode, failureMessage } from '../../foundation/text/failures.ts';
import type { AppProcess } from '../../platform/contract.ts';
import { getLoopbackCert, type LoopbackCertificate } from './loopback-certificate.ts';

const LOOPBACK_PORT = 5174;
/**
 * Keep these in lower case and without a closing slash: isBackendPath lowers only the incoming
 * path and adds the slash itself.
 */
const BACKEND_PREFIXES = [
  '/v1',
  '/conversation',
  '/conversation-groups',
  '/experts',
  '/marketplace',
  '/platformclient',
  '/user',
  '/file',
  '/memory',
  '/project',
  '/pinned-items',
  '/tenant',
  '/download',
  '/gptmodel',
  '/stats',
];
const PERMISSIONS_POLICY = 'geolocation=(), microphone=(self), camera=(), payment=()';

export interface LoopbackServerOptions extends LoopbackCertificate {
  /** The workspace's own web build. */
  webBuild: string;
  apiTarget: string;
}

/** Serves a developer's web build, and passes the API's paths on. */
export async function createLoopbackServer({
  webBuild,
  apiTarget,
  key,
  cert,
}: LoopbackServerOptions): Promise<Server> {
  // Only a developer's start waits for these.
  const [{ default: httpProxy }, { default: sirv }] = await Promise.all([
    import('http-proxy'),
    import('sirv'),
  ]);
  // With single, a route without a file gets index.html, so the workspace can route it. With dev,
  // files are looked up at each request, so a new build shows without a restart.
  const files = sirv(webBuild, {
    single: true,
    dev: true,
    setHeaders: response => response.setHeader('Permissions-Policy', PERMISSIONS_POLICY),
  });
  // changeOrigin sends the target's host name instead of the local one, and secure verifies the
  // certificate of an HTTPS target.
  const proxy = httpProxy.createProxyServer({ target: apiTarget, changeOrigin: true, secure: true });
  proxy.on('error', (_error, _request, answer) => {
    // A failed upgrade hands over a bare socket, which has no writeHead and can only be closed.
    if (!('writeHead' in answer)) return void answer.destroy();
    // Once headers have gone out the status can't change, and writing them again would throw; the
    // answer is then just ended.
    if (!answer.headersSent) answer.writeHead(502);
    answer.end('backend unreachable');
  });

  const server = createServer({ key, cert }, (request, response) => {
    if (isBackendPath(pathOf(request.url))) return proxy.web(request, response);
    // This callback runs when sirv finds nothing to serve.
    files(request, response, () => {
      response.statusCode = 404;
      response.end('not found');
    });
  });
  // Upgrades do not reach the request handler above, so the same path test is repeated here.
  server.on('upgrade', (request, socket, head) => {
    if (isBackendPath(pathOf(request.url))) proxy.ws(request, socket, head);
    else socket.destroy();
  });
  return server;
}

/** Listens where the developer's window looks; says in words why it cannot. */
export async function startLoopback(
  app: Pick<AppProcess, 'path' | 'mainScriptFolder'>,
  apiTarget: string,
): Promise<void> {
  try {
    const certificate = await getLoopbackCert(app.path('userData'));
    const webBuild = join(app.mainScriptFolder, '..', '..', 'chat', 'dist');
    const server = await createLoopbackServer({ ...certificate, webBuild, apiTarget });
    await new Promise<void>((resolve, reject) => {
      // A failure to listen arrives as an event and is not thrown, so this must be in place before
      // listen is called.
      server.once('error', reject);
      server.listen(LOOPBACK_PORT, '127.0.0.1', resolve);
    });
  } catch (error) {
    // A taken port gets its own message because the person can resolve it; other failures keep
    // their own text.
    if (errorCode(error) === 'EADDRINUSE') {
      throw new Error(
        `Port ${LOOPBACK_PORT} is already in use (a dev server or another instance?). Close it and relaunch.`,
      );
    }
    throw new Error(`Could not start the local server: ${failureMessage(error, String(error))}`);
  }
}

export function isBackendPath(path: string): boolean {
  const lower = path.toLowerCase();
  // '/user' and '/user/7' match '/user', but '/users' does not.
  return BACKEND_PREFIXES.some(prefix => lower === prefix || lower.startsWith(`${prefix}/`));
}

function pathOf(url = '/'): string {
  try {
    // A request carries only a path, so a base is needed to parse it. '/user?id=1' becomes
    // '/user', which the exact comparison needs.
    return new URL(url, 'https://127.0.0.1').pathname;
  } catch {
    // A URL that cannot be parsed is treated as the start page and so never goes to the proxy.
    return '/';
  }
}
