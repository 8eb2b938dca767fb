/*
 * Keeps the open windows in one map by id and answers for them: opening, showing, closing, and the
 * requests their pages send. A window is handed out at once while the browser is still opening it,
 * so work that needs its surface waits until there is one. Events of the browser are matched to a
 * window by its target, which is unknown until then. However a window ends, the same function runs
 * once for it, takes it out of the map and emits the closed signals.
 */
import { readFileSync } from 'node:fs';
import type {
  AppWindow,
  Bounds,
  Cancellable,
  PageContents,
  PageRequestHandler,
  PageRequests,
  SenderFrame,
  Windows,
} from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';
import type { Browser } from './browser.ts';
import { createPage, type ShellPage } from './page-contents.ts';
import type { PageGuard } from './page-guard.ts';
import type { Surface } from './surfaces.ts';

export interface WindowsDeps {
  /** The title of a window whose page has none yet. */
  appName: string;
  /** The browser once it runs. */
  browser(): Browser;
  guard: PageGuard;
  log(line: string): void;
}

/**
 * One window of the map. The target and the surface stay null until the browser has opened the
 * window, so whoever reads them must allow for that.
 */
interface Open {
  window: AppWindow;
  page: ShellPage;
  targetId: string | null;
  surface: Surface | null;
  end(): void;
}

export type ShellWindows = ReturnType<typeof createWindows>;

/** The app's windows, each with one page, and the requests that come from them. */
export function createWindows({ appName, browser, guard, log }: WindowsDeps) {
  const open = new Map<number, Open>();
  const handlers = new Map<string, PageRequestHandler>();
  const created = createSignal<[AppWindow]>();
  const focused = createSignal<[AppWindow]>();
  const allClosed = createSignal();
  const closeRefused = createSignal();
  // Ids start at 1 and are not used again, so one kept after its window has ended finds nothing in
  // the map.
  let lastId = 0;

  // Finds nothing while a window is still being opened, or when the target belongs to no window
  // here.
  const ofTarget = (targetId: string) => [...open.values()].find(entry => entry.targetId === targetId);

  function answer(sender: PageContents, channel: string, values: unknown[]): unknown {
    const handler = handlers.get(channel);
    if (!handler) throw new Error('nobody handles it');
    return handler({ sender, senderFrame: mainFrameOf(sender) }, ...values);
  }

  function create(options: Parameters<Windows['create']>[0]): AppWindow {
    const { width, height } = options;
    const id = ++lastId;
    // A script that cannot be read throws here, before the browser is asked for a window and
    // before anything enters the map.
    const bridgeScript = readFileSync(options.bridgeScript, 'utf8');
    const opened = browser().openWindow({ bounds: { width, height }, icon: options.icon });
    const close = createSignal<[Cancellable]>();
    const closed = createSignal();
    let visible = false;
    let ended = false;
    // Set by a close() that the listeners have let through, until mayClose uses it up.
    let closing = false;

    const page = createPage({
      id,
      title: options.title ?? appName,
      bridgeScript,
      opened,
      guard,
      answer,
      mayClose() {
        // After close() the listeners have been asked already and are not asked twice. The mark is
        // cleared here, so that the next closing, if the page starts it, asks them again.
        const may = closing || !emitCancellable(close, {});
        closing = false;
        if (!may) closeRefused.emit();
        return may;
      },
      onCloseRefused: closeRefused.emit,
      log,
    });

    // Several paths lead here, so a second call does nothing. The entry leaves the map before the
    // signals go out: listeners no longer find the window, and the size tells whether it was the
    // last. A listener of closed that creates another window thereby keeps allClosed from being
    // emitted.
    function end() {
      if (ended) return;
      ended = true;
      visible = false;
      open.delete(id);
      page.destroy();
      closed.emit();
      if (open.size === 0) allClosed.emit();
    }
    opened.then(
      ({ targetId, surface }) => {
        // The window was destroyed while the browser was still opening it. Its target is known
        // only now, so it is closed only now.
        if (ended) return closeTarget(targetId);
        entry.targetId = targetId;
        entry.surface = surface;
        surface.onFocused(() => focused.emit(window));
        page.onFocus(has => surface.pageHasFocus?.(has));
      },
      () => {},
    );
    page.ready.catch(error => {
      if (ended) return;
      log(`a window could not be opened: ${error}`);
      // The app would end without a word when its only window is gone.
      if (open.size === 1) browser().giveUp(`No window of ${appName} could be opened.`);
      else if (entry.targetId) closeTarget(entry.targetId);
      // The page hears of the crash first, because end() destroys it.
      page.crash('failed to launch', 0);
      end();
    });

    /** Runs at once, or as soon as the window is there: in the order of the calls. */
    function act(work: (surface: Surface) => void) {
      // The handler that stores the surface was attached to the promise earlier, so it runs before
      // any work that waits here. Waiting work is dropped when the window has ended by then or
      // never opened.
      assertOpen();
      if (entry.surface) work(entry.surface);
      else void opened.then(({ surface }) => ended || work(surface)).catch(() => {});
    }
    function assertOpen() {
      if (ended) throw new Error('The window was destroyed.');
    }
    function read<T>(value: () => T): () => T {
      return () => {
        assertOpen();
        return value();
      };
    }
    function show(activate: boolean) {
      act(surface => surface.show(activate));
      visible = true;
    }
    // Answers for the bounds until there is a surface, so that what setBounds was given can be
    // read back at once.
    let wanted: Bounds = { x: 0, y: 0, width, height };

    const window: AppWindow = {
      id,
      contents: page.contents,
      show: () => show(true),
      showInactive: () => show(false),
      hide() {
        act(surface => surface.hide());
        visible = false;
      },
      // Visibility is read when the work runs, not when focus() is called. After show(), focus()
      // and hide() in a row before the surface is there, it is false by the time all three run,
      // and the window is not activated.
      focus: () => act(surface => visible && surface.activate()),
      restore: () => act(surface => surface.restore()),
      close() {
        assertOpen();
        if (emitCancellable(close, {})) return closeRefused.emit();
        // Has to be set before the page is told to close, since mayClose takes it as leave already
        // given.
        closing = true;
        page.close();
      },
      // Unlike close(), this asks no listener. Without a target yet, the handler of the opening
      // closes it later.
      destroy() {
        assertOpen();
        if (entry.targetId) closeTarget(entry.targetId);
        end();
      },
      isVisible: read(() => visible),
      isMinimized: read(() => entry.surface?.isMinimized() ?? false),
      isFocused: read(() => entry.surface?.isFocused() ?? false),
      // Not wrapped in read, because it has to answer after the end too, where the others throw.
      isDestroyed: () => ended,
      bounds: read(() => entry.surface?.bounds() ?? wanted),
      setBounds(bounds) {
        wanted = bounds;
        act(surface => surface.place(bounds));
      },
      setTitleBarOverlay() {
        assertOpen();
        throw new Error('The title bars of this desktop draw themselves.');
      },
      onClose: close.on,
      onClosed: closed.on,
      onUnresponsive: page.onUnresponsive,
      onResponsive: page.onResponsive,
      onSessionEnd: () => () => {},
    };
    const entry: Open = { window, page, targetId: null, surface: null, end };
    // In the map before the signal goes out, so a listener of onCreated already finds the window
    // in all().
    open.set(id, entry);
    created.emit(window);
    return window;
  }

  // Nobody waits for the answer, and a failure, such as a target that is gone already, is dropped.
  function closeTarget(targetId: string) {
    void browser()
      .connection.send('Target.closeTarget', { targetId })
      .catch(() => {});
  }

  const windows: Windows = {
    haveTitleBars: true,
    create,
    all: () => [...open.values()].map(({ window }) => window),
    onCreated: created.on,
    onFocused: focused.on,
    contents: id => open.get(id)?.page.contents ?? null,
    windowOf: contents => open.get(contents.id)?.window ?? null,
  };
  const requests: PageRequests = {
    handle(channel, handler) {
      // A second handler for a channel is refused rather than put in place of the first.
      if (handlers.has(channel)) throw new Error(`A handler for "${channel}" is registered already.`);
      handlers.set(channel, handler);
    },
  };

  return {
    windows,
    requests,
    onAllClosed: allClosed.on,
    /** A window or its page kept itself open. */
    onCloseRefused: closeRefused.on,
    /** The page that this frame is part of, or null. */
    pageOfFrame: (frameId: string) =>
      [...open.values()].find(({ page }) => page.hasFrame(frameId))?.page.contents ?? null,
    // Undefined for null, for a window that has ended, and for one whose surface is not there yet.
    surfaceOf: (window: AppWindow | null) => (window && open.get(window.id)?.surface) ?? undefined,
    /** Any page will do: the browser holds the clipboard's text from then on. */
    writeClipboard(text: string) {
      const entries = [...open.values()];
      // Without a focused window the first entry serves, which is the oldest window still open, as
      // a Map keeps the order of insertion.
      const entry = entries.find(({ surface }) => surface?.isFocused()) ?? entries[0];
      if (!entry) return log('nothing was copied: no window is open');
      entry.page.copy(text).catch(error => log(`nothing was copied: ${error}`));
    },
    /** To be called once for each browser that runs. */
    follow({ onPageClosed, onPageCrashed, onWindowRefused }: Browser) {
      onWindowRefused(event => ofTarget(event.openerId)?.page.windowRefused(event));
      onPageClosed(targetId => ofTarget(targetId)?.end());
      onPageCrashed(({ targetId, status, code }) => ofTarget(targetId)?.page.crash(status, code));
    },
    endAll() {
      // Goes over a copy, as each end() takes its entry out of the map. A window that a listener
      // opens meanwhile is not ended in this round.
      for (const { end } of [...open.values()]) end();
    },
  };
}

/** The bridge lives in the main frame alone, so every request comes from there. */
function mainFrameOf(contents: PageContents): SenderFrame {
  // Getters, so that a handler that keeps the frame sees the page's address and state as they are
  // when it looks, not as they were when the request came.
  return {
    get url() {
      return contents.url();
    },
    get detached() {
      return contents.isDestroyed();
    },
    isDestroyed: () => contents.isDestroyed(),
  };
}
