import { parsedUrl } from '../../foundation/http/parsed-url.ts';
import type { Cancellable, LoadFailure, NavigationStart } from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';
import type { DevtoolsSession } from './devtools-connection.ts';
import { ABORTED, loadError, type NetError, netErrorOf } from './net-errors.ts';

/** How long a failed load waits for the browser's own error page, which ends it. */
const ERROR_PAGE_MS = 3_000;

/** A load that this app asked for, until its document has finished or failed. */
interface OwnLoad {
  url: string;
  loaderId: string | null;
  resolve(): void;
  reject(error: Error): void;
}

/** A main-frame navigation between its start and its document. */
interface Underway {
  loaderId: string;
  url: string;
  refused: boolean;
  /** The old document was asked whether it may go. */
  unloadAsked: boolean;
  status: number;
}

export interface PageNavigationDeps {
  /** Before the document at this address is asked for. */
  onDocument(url: string): Promise<unknown>;
}

export type PageNavigation = ReturnType<typeof createPageNavigation>;

/** Follows the documents of one page's main frame, and stops what the app does not want there. */
export function createPageNavigation({ onDocument }: PageNavigationDeps) {
  const started = createSignal<[NavigationStart]>();
  const navigated = createSignal<[{ url: string; status: number }]>();
  const willNavigate = createSignal<[Cancellable & { url: string }]>();
  const willRedirect = createSignal<[Cancellable & { url: string }]>();
  const windowRequest = createSignal<[string]>();
  const finishedLoad = createSignal();
  const stoppedLoading = createSignal();
  const loadFailed = createSignal<[LoadFailure]>();

  let session: DevtoolsSession | null = null;
  let url = '';
  /** The loader that brought the document on screen. */
  let shownLoader = '';
  let loading = false;
  /** Behind the first document lies the empty one that the window began with: "Back" must not lead there. */
  let beganEmpty = true;
  let showsError = false;
  let own: OwnLoad | null = null;
  let underway: Underway | null = null;
  /** What the page itself asked for and did not begin yet, and whether the app refused it. */
  let asked: { url: string; refused: boolean }[] = [];
  let reportedFailure = '';
  /** Their requests may be held only when the next load is under way already. */
  const refusedLoaders = new Set<string>();
  let refusedCertificate: { loaderId: string; error: string } | null = null;

  function attach(to: DevtoolsSession, mainFrame: string) {
    session = to;
    const isMain = (frameId: string) => frameId === mainFrame;

    to.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      if (disposition !== 'currentTab') windowRequest.emit(url);
      else if (isMain(frameId)) asked.push({ url, refused: emitCancellable(willNavigate, { url }) });
    });
    to.on('Page.windowOpen', ({ url }) => windowRequest.emit(url));

    to.on('Page.frameStartedNavigating', ({ frameId, url, loaderId, navigationType }) => {
      const sameDocument = /samedocument/i.test(navigationType);
      if (!isMain(frameId) || sameDocument) {
        if (!sameDocument) started.emit({ url, sameDocument, mainFrame: false });
        return;
      }
      const isOwn = own?.loaderId === null && sameUrl(own.url, url);
      if (isOwn) own!.loaderId = loaderId;
      const refused = !isOwn && navigationType === 'differentDocument' && refuses(url);
      underway = { loaderId, url, refused, unloadAsked: false, status: -1 };
      if (refused) {
        refusedLoaders.add(loaderId);
        return;
      }
      loading = true;
      followRequests();
      // A service worker may answer in place of the server, and no request is held then.
      onDocument(url).catch(() => {});
      started.emit({ url, sameDocument, mainFrame: true });
    });

    to.on('Fetch.requestPaused', ({ requestId, frameId, networkId, redirectedRequestId, request }) => {
      const target = request.url + (request.urlFragment ?? '');
      // A page's service worker may have followed a redirect up to here: then this is the first that is heard of it.
      const redirected = redirectedRequestId !== undefined || !sameUrl(underway?.url ?? '', target);
      const refused =
        isMain(frameId) &&
        (refusedLoaders.delete(networkId ?? '') ||
          (!redirected && underway?.refused === true) ||
          (redirected && emitCancellable(willRedirect, { url: target })));
      const answered = refused
        ? to.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : onDocument(target).then(() => to.send('Fetch.continueRequest', { requestId }));
      answered.catch(() => {});
    });
    // A service worker has followed a redirect within its site: too late to hold the request, but not the document.
    to.on('Network.requestWillBeSent', ({ requestId, request, redirectResponse: from }) => {
      if (underway?.loaderId !== requestId || !from?.fromServiceWorker) return;
      const target = request.url + (request.urlFragment ?? '');
      const isSameSite = new URL(target).origin === new URL(from.url).origin;
      if (isSameSite && emitCancellable(willRedirect, { url: target })) stopNow();
    });
    to.on('Network.responseReceived', ({ requestId, response }) => {
      if (underway?.loaderId === requestId) underway.status = response.status;
    });
    to.on('Network.loadingFailed', ({ requestId, errorText }) => {
      if (underway?.loaderId !== requestId) return;
      reportFailure(requestId, underway.url, errorOf(requestId, errorText));
    });

    to.on('Page.frameNavigated', ({ frame }) => {
      if (!isMain(frame.id)) return;
      ignoreRequests();
      const status = underway?.loaderId === frame.loaderId ? underway.status : -1;
      underway = null;
      asked = [];
      shownLoader = frame.loaderId;
      if (own && own.loaderId !== frame.loaderId) endOwn(ABORTED);
      showsError = frame.unreachableUrl !== undefined;
      url = frame.url + (frame.urlFragment ?? '');
      // A guard against leaving counts only in a page that the person has touched; the app must hear of every
      // closing window, so each document starts as touched.
      void to.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
      if (!showsError) navigated.emit({ url, status });
    });
    to.on('Page.navigatedWithinDocument', ({ frameId, url: to }) => {
      if (!isMain(frameId)) return;
      url = to;
      started.emit({ url, sameDocument: true, mainFrame: true });
    });
    to.on('Page.loadEventFired', () => {
      // The old document may still finish while the next load is under way.
      if (showsError || url === '' || (own && own.loaderId !== shownLoader)) return;
      if (beganEmpty) void to.send('Page.resetNavigationHistory').catch(() => {});
      beganEmpty = false;
      finishedLoad.emit();
      const load = own;
      own = null;
      load?.resolve();
    });
    to.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (!isMain(frameId)) return;
      stop();
      // Stopped before it had finished.
      if (!showsError && own?.loaderId === shownLoader) endOwn(ABORTED);
    });
  }

  /** Another site's frame may steer the whole page without a word from this page's scripts: then it is asked now. */
  function refuses(url: string): boolean {
    const at = asked.findIndex(other => other.url === url);
    return at < 0 ? emitCancellable(willNavigate, { url }) : asked.splice(at, 1)[0]!.refused;
  }

  /**
   * Their events tell of redirects, the answer's status and the exact name of a failure. With the page's own traffic
   * they would be a flood, so they end with the navigation.
   */
  function followRequests() {
    void session?.send('Network.enable', {}).catch(() => {});
  }

  function ignoreRequests() {
    void session?.send('Network.disable').catch(() => {});
  }

  function stopNow() {
    void session?.send('Page.stopLoading').catch(() => {});
  }

  function stop() {
    if (!loading) return;
    // The last document may stop only when the next load was asked for already.
    loading = own?.loaderId === null;
    underway = null;
    // It may have ended without a document, as a download does.
    if (!loading) ignoreRequests();
    stoppedLoading.emit();
  }

  /** The browser calls it an abort when the app refuses a certificate. */
  function errorOf(loaderId: string | undefined, text: string): NetError {
    const refused = refusedCertificate?.loaderId === (loaderId ?? '');
    return netErrorOf(refused ? refusedCertificate!.error : text);
  }

  function reportFailure(loaderId: string, url: string, { code, name }: NetError) {
    if (reportedFailure === loaderId) return;
    reportedFailure = loaderId;
    loadFailed.emit({ code, description: name, url, mainFrame: true });
  }

  function endOwn(error: NetError) {
    const load = own;
    own = null;
    load?.reject(loadError(error, load.url));
  }

  /** Settles when the document has finished; `ready` gives the page once its window is there. */
  async function load(target: string, ready: Promise<DevtoolsSession>): Promise<void> {
    endOwn(ABORTED);
    const finished = new Promise<void>((resolve, reject) => {
      own = { url: target, loaderId: null, resolve, reject };
    });
    finished.catch(() => {});
    const mine = own;
    loading = true;
    const page = await ready;
    if (own !== mine) return finished;
    const { loaderId, errorText } = await page.send('Page.navigate', { url: target }).catch(error => {
      if (error.name !== 'DevtoolsRefusal') throw error;
      return { loaderId: '', errorText: 'net::ERR_INVALID_URL' };
    });
    if (own !== mine) return finished;
    if (errorText) await fail(loaderId ?? '', target, errorOf(loaderId, errorText));
    // Only another place in the same document: there is nothing to wait for.
    else if (!loaderId) {
      own = null;
      mine!.resolve();
      stop();
    }
    return finished;
  }

  /** In the order that others rely on: failed, stopped, and then the load's promise. */
  async function fail(loaderId: string, url: string, error: NetError) {
    const mine = own;
    reportFailure(loaderId, url, error);
    if (underway && error.name !== ABORTED.name) {
      await new Promise<void>(resolve => {
        const timer = setTimeout(done, ERROR_PAGE_MS);
        const unsubscribe = stoppedLoading.on(done);
        function done() {
          clearTimeout(timer);
          unsubscribe();
          resolve();
        }
      });
    }
    if (own !== mine) return;
    own = null;
    stop();
    mine?.reject(loadError(error, url));
  }

  return {
    attach,
    load,
    url: () => url,
    isLoading: () => loading,
    followRequests,
    /** Until it ends, the browser holds back whatever is said to the old document. */
    isUnderway: () => underway?.refused === false,
    /**
     * Whether an unload that the browser asks about now belongs to a navigation, and whether that one was
     * refused; null when the window itself is closing.
     */
    leaving(pageStarted: boolean): { refused: boolean } | null {
      if (pageStarted) {
        const refused = asked.at(-1)?.refused === true;
        if (refused) asked.pop();
        return { refused };
      }
      if (!underway || underway.unloadAsked) return null;
      underway.unloadAsked = true;
      return { refused: underway.refused };
    },
    refuseCertificate(url: string, error: string) {
      if (underway && sameUrl(underway.url, url)) refusedCertificate = { loaderId: underway.loaderId, error };
    },
    /** The page's process has gone, or its window. */
    interrupt() {
      endOwn(ABORTED);
      stop();
    },
    stop: stopNow,
    started,
    navigated,
    willNavigate,
    willRedirect,
    windowRequest,
    finishedLoad,
    stoppedLoading,
    loadFailed,
  };
}

function sameUrl(one: string, other: string): boolean {
  return one === other || unescaped(one) === unescaped(other);
}

/** The browser escapes more characters than Node does, and keeps the line breaks of a `data:` address. */
function unescaped(url: string): string {
  const text = parsedUrl(url)?.href ?? url;
  return text
    .replace(/%([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/[\t\n\r]/g, '');
}
