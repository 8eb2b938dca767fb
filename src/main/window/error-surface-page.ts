/*
 * Builds the error page as a data URL and recognizes such URLs again. Message and detail are
 * escaped into one HTML document, which is then percent-encoded behind a fixed prefix. That prefix
 * is also the only mark by which the page is later told apart from others, so building and
 * recognizing must share it.
 */
import { truncateDiagnostic } from '../../foundation/redaction/redact-diagnostic.ts';
import { TITLEBAR_HEIGHT } from './window-styles.ts';

export const ERROR_SURFACE_URL_PREFIX = 'data:text/html;charset=utf-8,';
/** Where the page's button goes. The window takes the navigation; the name never resolves. */
export const RETRY_URL = 'https://larkpin.invalid/retry';

/** The page that stands in for the workspace: one document that needs neither network nor file. */
export function errorSurfaceDataUrl(message: string, detail: string): string {
  // Without encoding, the first "#" of a colour in the styles would start a URL fragment and cut
  // the document off.
  return ERROR_SURFACE_URL_PREFIX + encodeURIComponent(buildErrorSurfaceHtml(message, detail));
}

export function isErrorSurfaceUrl(url: string): boolean {
  return url.startsWith(ERROR_SURFACE_URL_PREFIX);
}

export function buildErrorSurfaceHtml(message: string, detail: string): string {
  // Cutting comes before escaping, so that an entity such as "&lt;" is not split in the middle.
  const shownDetail = detail === '' ? '' : `<p class="detail">${escapeHtml(truncateDiagnostic(detail))}</p>`;
  // The content policy admits inline styles and scripts and nothing else, so a linked image or
  // font would not load. The whole page drags the window; the button has to opt out, or pressing
  // it would drag as well.
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>Dovra</title>
<style>
:root { color-scheme: light dark; --ground: #ffffff; --text: #1a1a1a; --dim: #6b6b70; --accent: #2f6b57; }
@media (prefers-color-scheme: dark) { :root { --ground: #0a0a0b; --text: #e6e6e6; --dim: #9a9aa0; --accent: #3f8a72; } }
html, body { height: 100%; margin: 0; -webkit-app-region: drag; }
body { display: grid; place-items: center; background: var(--ground); color: var(--text); font: 15px/1.5 system-ui, sans-serif; }
.strip { position: fixed; inset: 0 0 auto; height: ${TITLEBAR_HEIGHT}px; -webkit-app-region: drag; }
main { max-width: 26rem; padding: 2rem; text-align: center; }
h1 { margin: 0 0 .75rem; font-size: 1.25rem; font-weight: 600; }
p { margin: 0 0 1rem; }
.detail { color: var(--dim); font-size: .8125rem; overflow-wrap: anywhere; }
button { -webkit-app-region: no-drag; margin-top: .5rem; padding: .5rem 1.25rem; border: 0; border-radius: .5rem; background: var(--accent); color: #fff; font: inherit; font-weight: 500; cursor: pointer; }
button:focus-visible { outline: 2px solid var(--accent); outline-offset: 3px; }
</style>
</head>
<body>
<div class="strip"></div>
<main>
<h1>Dovra can't load right now</h1>
<p>${escapeHtml(message)}</p>
${shownDetail}
<button type="button" autofocus>Try again</button>
</main>
<script>document.querySelector('button').onclick = () => { location.href = '${RETRY_URL}'; };</script>
</body>
</html>`;
}

export function escapeHtml(text: string): string {
  // The ampersand goes first; otherwise "<" would become "&lt;" and then "&amp;lt;".
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&#39;');
}
