/*
 * Keeps the system's window buttons in the look of the page beneath them. Each sync asks an owned
 * page for its header's colours and height by script, checks the answer in `headerFrom`, and turns
 * it into a spec that goes to the window only when it differs from the last one recorded. Pages
 * that are not owned run no script and get the static look. Since measuring takes time, the
 * document and the window are checked both before and after it.
 */
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { createKeyedSingleFlight } from '../../foundation/async/single-flight.ts';
import { isFiniteNumber, isRecord } from '../../foundation/text/value-guards.ts';
import type { AppWindow, PlatformName } from '../../platform/contract.ts';
import { type MeasuredHeader, resolveOverlaySpec } from './window-styles.ts';

/**
 * A page that takes longer counts as not measured, so the buttons stay as they are for this round.
 */
const OVERLAY_EVAL_TIMEOUT_MS = 1_000;

/** Any CSS colour becomes rgb() text by painting it and reading the pixel back. */
const OVERLAY_MEASURE_SCRIPT = `(() => {
  const dark = document.documentElement.classList.contains('dark');
  const header = document.querySelector('header');
  const start = header ?? document.body;
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 1;
  const brush = canvas.getContext('2d', { willReadFrequently: true });
  const rgb = (color, fallback) => {
    if (!color || !brush) return fallback;
    brush.clearRect(0, 0, 1, 1);
    brush.fillStyle = color;
    brush.fillRect(0, 0, 1, 1);
    const [r, g, b] = brush.getImageData(0, 0, 1, 1).data;
    return 'rgb(' + r + ', ' + g + ', ' + b + ')';
  };
  let background = '';
  for (let at = start; at && !background; at = at.parentElement) {
    const own = getComputedStyle(at).backgroundColor;
    if (own !== 'rgba(0, 0, 0, 0)' && own !== 'transparent') background = own;
  }
  return {
    color: rgb(background, dark ? '#1a1a1a' : '#ffffff'),
    symbolColor: rgb(start && getComputedStyle(start).color, dark ? '#e6e6e6' : '#1a1a1a'),
    height: header ? Math.round(header.getBoundingClientRect().height) : 0,
  };
})()`;

export interface TitleBarOverlayDeps {
  platform: PlatformName;
  isOwnedPage(url: string): boolean;
  /** The page's header takes the place of the system's title bar. */
  pageIsTitleBar: boolean;
}

/** Gives the window buttons of Windows and Linux the colours and height of the page's own header. */
export function createTitleBarSync({ platform, isOwnedPage, pageIsTitleBar }: TitleBarOverlayDeps) {
  // The last look recorded for each window, as one text. The weak keys let a closed window be
  // collected.
  const applied = new WeakMap<AppWindow, string>();
  const measuring = createKeyedSingleFlight<unknown, AppWindow>();

  /** Never throws: what fails is tried again at the next tick. */
  return async function syncOverlay(window: AppWindow, isCurrentDocument: () => boolean): Promise<void> {
    if (platform === 'darwin' || !pageIsTitleBar || window.isDestroyed() || !isCurrentDocument()) return;
    const owned = isOwnedPage(window.contents.url());
    const measured = owned ? await measure(window) : null;
    // The page may have changed while the script ran, and its colours would then be painted over
    // another document. An owned page without an answer keeps its present buttons and does not
    // jump to the static colours.
    if (!isCurrentDocument() || window.isDestroyed() || (owned && !measured)) return;
    const spec = resolveOverlaySpec(owned, measured);
    // A dark header 56 px high gives `rgb(26, 26, 26)|rgb(230, 230, 230)|56`; the same text at the
    // next call ends the sync early.
    const key = `${spec.color}|${spec.symbolColor}|${spec.height}`;
    if (applied.get(window) === key) return;
    applied.set(window, key);
    try {
      window.setTitleBarOverlay(spec);
    } catch {
      // The buttons keep their old look.
    }
  };

  async function measure(window: AppWindow): Promise<MeasuredHeader | null> {
    const run = () => measuring(window, () => window.contents.runScript(OVERLAY_MEASURE_SCRIPT));
    const answer = await boundedCall(run, OVERLAY_EVAL_TIMEOUT_MS, 'title-bar overlay sync').catch(
      () => null,
    );
    return headerFrom(answer);
  }
}

/**
 * The answer comes out of the page, so its shape is checked first. A missing colour voids it all,
 * but an unusable height only becomes 0, which `resolveTitleBarHeight` later turns into 48.
 */
function headerFrom(answer: unknown): MeasuredHeader | null {
  if (!isRecord(answer)) return null;
  const { color, symbolColor, height } = answer;
  if (typeof color !== 'string' || color === '' || typeof symbolColor !== 'string') return null;
  return { color, symbolColor, height: isFiniteNumber(height) ? height : 0 };
}
