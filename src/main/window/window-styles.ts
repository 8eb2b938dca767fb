/*
 * Holds the measures and selectors that let a page's header serve as title bar, and builds the
 * style sheets and the button overlay from them. One sheet makes the header drag the window and
 * leaves room for the buttons, another switches dragging off for pages that are not owned. The
 * overlay takes its colours and height from a measured header, or falls back to the static look.
 * `TITLEBAR_HEIGHT` ties both halves together, so a change moves the buttons as well as the
 * dialogs and sheets that keep clear of them.
 */
import type { PlatformName, TitleBarOverlay } from '../../platform/contract.ts';

export const TITLEBAR_HEIGHT = 48;
/**
 * The buttons sit on the left on macOS and on the right elsewhere, so only one of these two widths
 * is used at a time.
 */
const MAC_CONTROLS_WIDTH = 78;
const WIN_CONTROLS_WIDTH = 140;
const MAC_SIDEBAR_TOP = 30;
/** A header no higher than this is no title bar. */
const LEAST_HEADER_HEIGHT = 24;

/** The window buttons before the page is measured: the dark colours of the error page. */
export const STATIC_OVERLAY: TitleBarOverlay = {
  color: '#0a0a0b',
  symbolColor: '#e6e6e6',
  height: TITLEBAR_HEIGHT,
};

const TOP_BARS = ['header', '.fixed.inset-0 > .flex.items-center.justify-between'];
/**
 * A press inside a drag region moves the window and never reaches the page, so whatever can be
 * clicked or typed in must be taken out of it.
 */
const CONTROLS = [
  'button',
  'a',
  'input',
  'select',
  'textarea',
  'label',
  '[role="button"]',
  '[role="menu"]',
  '[contenteditable]:not([contenteditable="false"])',
];
const OVERLAY_SLOTS = [
  'sheet-content',
  'dialog-content',
  'alert-dialog-content',
  'popover-content',
  'hover-card-content',
  'dropdown-menu-content',
  'dropdown-menu-sub-content',
  'context-menu-content',
  'context-menu-sub-content',
  'select-content',
  'tooltip-content',
];
/**
 * These lie above the header, and a header of their own must not drag the window either.
 */
const OVERLAYS = [
  ...OVERLAY_SLOTS.map(slot => `[data-slot="${slot}"]`),
  '[data-slot="sidebar"][data-mobile="true"]',
];

/** Makes the page's own header the window's title bar, with room for the window buttons. */
export function buildDragRegionCss(platform: PlatformName): string {
  const mac = platform === 'darwin';
  const room = mac
    ? `padding-left: ${MAC_CONTROLS_WIDTH}px !important`
    : `padding-right: ${WIN_CONTROLS_WIDTH}px !important`;
  const controls = `:is(${CONTROLS.join(', ')})`;
  const sheet = '[data-slot="sheet-content"][data-side="right"]';
  // Dialogs lose twice the bar's height, 2 × 48 = 96 px, which leaves 48 px free above and below a
  // centred one. Right-hand sheets start under the bar only where the buttons are on the right.
  // The last two rules serve pages without a header: the whole body drags, except its controls.
  const rules = [
    `${TOP_BARS.join(', ')} { -webkit-app-region: drag; ${room}; }`,
    `:is(${TOP_BARS.join(', ')}) ${controls} { -webkit-app-region: no-drag; }`,
    `${OVERLAYS.join(', ')}, :is(${OVERLAYS.join(', ')}) header { -webkit-app-region: no-drag; }`,
    `[data-slot="dialog-content"] { max-height: calc(100vh - ${2 * TITLEBAR_HEIGHT}px); overflow-y: auto; }`,
    mac
      ? `[data-slot="sidebar"]:not([data-mobile="true"]) [data-slot="sidebar-header"], [data-slot="shell-rail-trigger"] { padding-top: ${MAC_SIDEBAR_TOP}px; }`
      : `${sheet} { top: ${TITLEBAR_HEIGHT}px !important; height: auto !important; }`,
    'body:not(:has(header)) { -webkit-app-region: drag; }',
    `body:not(:has(header)) ${controls} { -webkit-app-region: no-drag; }`,
  ];
  return rules.join('\n');
}

/** For pages that are not the app's own: nothing in them moves the window. */
export function buildUnownedPageResetCss(): string {
  return 'html, body { -webkit-app-region: no-drag !important; }';
}

export interface MeasuredHeader {
  color: string;
  symbolColor: string;
  height: number;
}

export function resolveOverlaySpec(
  usesPageHeader: boolean,
  measured: MeasuredHeader | null,
): TitleBarOverlay {
  if (!usesPageHeader || !measured) return STATIC_OVERLAY;
  const { color, symbolColor } = measured;
  return { color, symbolColor, height: resolveTitleBarHeight(measured.height, usesPageHeader) };
}

export function resolveTitleBarHeight(measured: number, usesPageHeader: boolean): number {
  // The limit itself does not count as a title bar: 56 stays 56 and 25 stays 25, but 24, or the 0
  // of a page without a header, becomes 48.
  return usesPageHeader && measured > LEAST_HEADER_HEIGHT ? measured : TITLEBAR_HEIGHT;
}
