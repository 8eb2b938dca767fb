import { readFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { ROUTES } from './routes.ts';
import { type Handlers, Refused, type WebAnswer } from './web-server.ts';

/** Beside the bundled services, or, for tests that run the sources, in the build's folder. */
const BUILT = fileURLToPath(
  new URL(import.meta.url.endsWith('.ts') ? '../dist/local-services' : '.', import.meta.url),
);

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.woff2': 'font/woff2',
};

/** Serves the workspace page, and tells it where the other services are. */
export function createWorkspaceServer(urls: () => { auth: string; api: string }): Handlers {
  return {
    async [ROUTES.workspacePage]() {
      const page = await fileAnswer('public/index.html');
      const { auth, api } = urls();
      const services = `<meta name="services" content="${auth} ${api}">`;
      return { ...page, body: String(page.body).replace('</head>', `${services}</head>`) };
    },
    [ROUTES.workspaceFile]({ params }) {
      return fileAnswer(params.file === 'page.js' ? 'page.js' : `public/${params.file}`);
    },
  };
}

async function fileAnswer(name: string): Promise<WebAnswer> {
  const body = await readFile(join(BUILT, name)).catch(() => null);
  // A name has no slash (see the route), but percent-escapes stay as they are: nothing leads out of the folder.
  if (!body) throw new Refused(404, 'not_found', 'There is no such file.');
  const type = TYPES[extname(name)] ?? 'application/octet-stream';
  const headers: Record<string, string> = { 'Content-Type': type, 'Cache-Control': 'no-cache' };
  // The sign-in page uses them too, from another origin.
  if (type === TYPES['.woff2']) headers['Access-Control-Allow-Origin'] = '*';
  return { status: 200, headers, body };
}
