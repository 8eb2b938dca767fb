/*
 * Makes windows that draw nothing and note each call made on them. `createRecordedWindows` keeps
 * the list and the signals about all of them, while `createRecordedWindow` holds one window's
 * state and its recorded page. A window's end flows upwards: it destroys its page, emits `closed`,
 * and the list then tells when no living window is left.
 */
import type { AppWindow, Bounds, Cancellable, PageContents, WindowOptions, Windows } from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';
import { createRecordedPage, type RecordedPage } from './recorded-page.ts';

export type RecordedWindow = ReturnType<typeof createRecordedWindow>;

/** Windows that exist only as a record of what was done to them. */
export function createRecordedWindows() {
  // Destroyed windows stay in this list, so a test can still read their records; what the code
  // under test sees goes through `living`.
  const made: RecordedWindow[] = [];
  const created = createSignal<[AppWindow]>();
  const focused = createSignal<[AppWindow]>();
  const allClosed = createSignal();
  let lastId = 0;

  const living = () => made.filter(({ window }) => !window.isDestroyed());

  const windows: Windows = {
    haveTitleBars: false,
    create(options) {
      // The callback names `recorded` before it is assigned, which holds because focus is reported
      // only by a later call on the window.
      const recorded = createRecordedWindow(++lastId, options, () => focused.emit(recorded.window));
      made.push(recorded);
      recorded.window.onClosed(() => {
        // The window counts as destroyed before `closed` is emitted, so closing the last one finds
        // 0 living here.
        if (living().length === 0) allClosed.emit();
      });
      created.emit(recorded.window);
      return recorded.window;
    },
    all: () => living().map(({ window }) => window),
    onCreated: created.on,
    onFocused: focused.on,
    // A destroyed window's page is no longer found and gives null, whereas `pageOf` below still
    // finds it.
    contents: id => living().find(({ page }) => page.contents.id === id)?.page.contents ?? null,
    windowOf: contents => living().find(({ page }) => page.contents === contents)?.window ?? null,
  };
  return {
    windows,
    onAllClosed: allClosed.on,
    /** The record behind a window, or behind the window made last. */
    recordOf(window?: AppWindow): RecordedWindow {
      // Without an argument this is the newest window, even if it has been closed.
      const found = window ? made.find(recorded => recorded.window === window) : made.at(-1);
      if (!found) throw new Error('No such window was made.');
      return found;
    },
    pageOf(contents: PageContents): RecordedPage | null {
      return made.find(({ page }) => page.contents === contents)?.page ?? null;
    },
  };
}

function createRecordedWindow(id: number, options: WindowOptions, onFocus: () => void) {
  const page = createRecordedPage(id);
  const close = createSignal<[Cancellable]>();
  const closed = createSignal();
  const unresponsive = createSignal();
  const responsive = createSignal();
  const sessionEnd = createSignal();
  const done: string[] = [];
  const state = { visible: false, minimized: false, focused: false, destroyed: false };
  let bounds: Bounds = { x: 0, y: 0, width: options.width, height: options.height };

  /** Notes the call; a destroyed window takes none. */
  function act(name: string, change: Partial<typeof state> = {}) {
    if (state.destroyed) throw new Error('The window was destroyed.');
    done.push(name);
    // The state changes before the focus is reported, so a listener already sees the window as
    // focused.
    Object.assign(state, change);
    if (change.focused) onFocus();
  }
  // Wraps a getter so that it throws once the window is destroyed.
  function read<T>(value: () => T) {
    return () => {
      if (state.destroyed) throw new Error('The window was destroyed.');
      return value();
    };
  }
  function end() {
    // The flag is set before anything is emitted, so a listener that gets here again cannot make
    // `closed` sound twice.
    if (state.destroyed) return;
    Object.assign(state, { destroyed: true, visible: false, focused: false });
    page.destroy();
    closed.emit();
  }

  const window: AppWindow = {
    id,
    contents: page.contents,
    show: () => act('show', { visible: true, focused: true }),
    showInactive: () => act('showInactive', { visible: true }),
    hide: () => act('hide', { visible: false, focused: false }),
    focus: () => act('focus', { focused: true }),
    restore: () => act('restore', { minimized: false }),
    close() {
      act('close');
      // A listener that calls `preventDefault` keeps the window open; the attempt stays in `done`
      // either way.
      if (!emitCancellable(close, {})) end();
    },
    destroy() {
      // Does not ask the `onClose` listeners. A second call throws in `act`.
      act('destroy');
      end();
    },
    isVisible: read(() => state.visible),
    isMinimized: read(() => state.minimized),
    isFocused: read(() => state.focused),
    // Left without `read`, since this question must have an answer after the end too.
    isDestroyed: () => state.destroyed,
    bounds: read(() => bounds),
    setBounds(to) {
      // Comes first so that a destroyed window throws before its bounds change.
      act('setBounds');
      bounds = to;
    },
    setTitleBarOverlay: ({ color, symbolColor, height }) => act(`overlay ${color} ${symbolColor} ${height}`),
    onClose: close.on,
    onClosed: closed.on,
    onUnresponsive: unresponsive.on,
    onResponsive: responsive.on,
    onSessionEnd: sessionEnd.on,
  };
  return {
    window,
    page,
    options,
    done,
    state,
    becomeUnresponsive: unresponsive.emit,
    becomeResponsive: responsive.emit,
    endSession: sessionEnd.emit,
  };
}
