import type {
  Cancellable,
  ContextMenuParams,
  LoadFailure,
  NavigationStart,
  PageContents,
  PageGoneReason,
  StyleSheetHandle,
} from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';

/** The stand-in for a window's page: a test reads what was done to it and says what happens in it. */
export type RecordedPage = ReturnType<typeof createRecordedPage>;

export function createRecordedPage(id: number) {
  let url = '';
  let destroyed = false;
  let crashed = false;
  let loading = false;
  let nextFailure: { code: number; name: string } | null = null;
  let sheets = 0;

  const navigationStarted = createSignal<[NavigationStart]>();
  const navigated = createSignal<[{ url: string; status: number }]>();
  const willNavigate = createSignal<[Cancellable & { url: string }]>();
  const willRedirect = createSignal<[Cancellable & { url: string }]>();
  const windowRequest = createSignal<[string]>();
  const unloadRefused = createSignal<[Cancellable]>();
  const finishedLoad = createSignal();
  const stoppedLoading = createSignal();
  const loadFailed = createSignal<[LoadFailure]>();
  const processGone = createSignal<[{ reason: PageGoneReason; exitCode: number }]>();
  const gone = createSignal();
  const input = createSignal<[{ type: string }]>();
  const contextMenu = createSignal<[ContextMenuParams]>();

  const pushes: { channel: string; values: unknown[] }[] = [];
  const loads: string[] = [];
  const styleSheets = new Map<StyleSheetHandle, string>();
  const done: string[] = [];

  /** The document of `to` takes the old one's place, as a load or a link does it. */
  function commit(to: string, status = 200) {
    navigationStarted.emit({ url: to, sameDocument: false, mainFrame: true });
    url = to;
    crashed = false;
    styleSheets.clear();
    navigated.emit({ url: to, status });
  }

  function finish() {
    loading = false;
    finishedLoad.emit();
    stoppedLoading.emit();
  }

  async function load(to: string) {
    loads.push(to);
    loading = true;
    const failure = nextFailure;
    nextFailure = null;
    if (!failure) {
      commit(to);
      finish();
      return;
    }
    navigationStarted.emit({ url: to, sameDocument: false, mainFrame: true });
    loading = false;
    loadFailed.emit({ code: failure.code, description: failure.name, url: to, mainFrame: true });
    stoppedLoading.emit();
    const message = `${failure.name} (${failure.code}) loading '${to}'`;
    throw Object.assign(new Error(message), { errno: failure.code, code: failure.name });
  }

  const contents: PageContents = {
    id,
    url: () => url,
    isDestroyed: () => destroyed,
    isCrashed: () => crashed,
    isLoading: () => loading,
    load,
    stop: () => void done.push('stop'),
    reload() {
      done.push('reload');
      commit(url);
      finish();
    },
    send(channel, ...values) {
      if (destroyed) throw new Error('The page has gone.');
      pushes.push({ channel, values: structuredClone(values) });
    },
    async insertStyleSheet(css) {
      const handle = `sheet-${++sheets}` as StyleSheetHandle;
      styleSheets.set(handle, css);
      return handle;
    },
    async removeStyleSheet(handle) {
      styleSheets.delete(handle);
    },
    runScript: async code => page.answerScript(code),
    replaceMisspelling: word => void done.push(`replace ${word}`),
    edit: command => void done.push(command),
    onNavigationStarted: navigationStarted.on,
    onNavigated: navigated.on,
    onWillNavigate: willNavigate.on,
    onWillRedirect: willRedirect.on,
    onWindowRequest: windowRequest.on,
    onUnloadRefused: unloadRefused.on,
    onFinishedLoad: finishedLoad.on,
    onStoppedLoading: stoppedLoading.on,
    onLoadFailed: loadFailed.on,
    onProcessGone: processGone.on,
    onDestroyed: gone.on,
    onInput: input.on,
    onContextMenu: contextMenu.on,
  };

  const page = {
    contents,
    /** What was pushed, loaded, inserted and asked of the page, in order. */
    pushes,
    loads,
    styleSheets,
    done,
    /** What a script run in the page answers. */
    answerScript: (_code: string): unknown => undefined,
    failNextLoad(code: number, name: string) {
      nextFailure = { code, name };
    },
    commit,
    finish,
    /** A link, form or script of the page: true when the navigation went through. */
    navigate(to: string): boolean {
      if (emitCancellable(willNavigate, { url: to })) return false;
      commit(to);
      finish();
      return true;
    },
    /** A server's redirect: true when it may be followed. */
    redirect: (to: string): boolean => !emitCancellable(willRedirect, { url: to }),
    startNavigation: navigationStarted.emit,
    askForWindow: windowRequest.emit,
    /** The page's guard holds its document: true when it had to let go all the same. */
    refuseUnload: (): boolean => emitCancellable(unloadRefused, {}),
    crash(reason: PageGoneReason, exitCode = 1) {
      crashed = true;
      processGone.emit({ reason, exitCode });
    },
    input: (type: string) => input.emit({ type }),
    openContextMenu: contextMenu.emit,
    destroy() {
      if (destroyed) return;
      destroyed = true;
      gone.emit();
    },
  };
  return page;
}
