import { boundedCall } from '../../foundation/async/bounded-call.ts';
import type {
  Cancellable,
  ContextMenuParams,
  PageContents,
  PageGoneReason,
  StyleSheetHandle,
} from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';
import type { OpenedPage, RefusedWindow } from './browser.ts';
import { type DevtoolsSession, unlessCrashed } from './devtools-connection.ts';
import type { PageGuard } from './page-guard.ts';
import { createPageLink } from './page-link.ts';
import { createPageNavigation } from './page-navigation.ts';

const PING_MS = 5_000;
/** Counted in pings, so that a computer that slept finds its pages alive. */
const MISSED_PINGS = 3;
/** How long the browser's question about leaving waits for what the page itself says to it. */
const PAGE_SAYS_MS = 1_000;
const PROCESS_END_MS = 3_000;
/** Longer than ordinary work of a page, shorter than a person's patience. */
const ANSWERS_MS = 2_000;

export interface PageDeps {
  id: number;
  title: string;
  /** The text of the built bridge script. */
  bridgeScript: string;
  opened: Promise<OpenedPage>;
  guard: PageGuard;
  answer(contents: PageContents, channel: string, values: unknown[]): unknown;
  /** The window closes, by its own control or by the app: whether it may. */
  mayClose(): boolean;
  /** The page kept its document, and with it the window. */
  onCloseRefused(): void;
  log(line: string): void;
}

export type ShellPage = ReturnType<typeof createPage>;

/** The page of one window, from before its first document to its end. */
export function createPage(deps: PageDeps) {
  const { id, bridgeScript, opened, log } = deps;
  const navigation = createPageNavigation({ onDocument: url => deps.guard.onDocument(contents, url) });
  const unloadRefused = createSignal<[Cancellable]>();
  const processGone = createSignal<[{ reason: PageGoneReason; exitCode: number }]>();
  const destroyed = createSignal();
  const input = createSignal<[{ type: string }]>();
  const contextMenu = createSignal<[ContextMenuParams]>();
  const focus = createSignal<[boolean]>();
  const unresponsive = createSignal();
  const responsive = createSignal();
  let gone = false;
  let crashed = false;
  let hangs = false;
  let dialogOpen = false;
  let sheets = 0;
  /** What the page said to the question about leaving, and the question itself: they come in any order. */
  let unloadSaid: { held: boolean; pageStarted: boolean } | null = null;
  let unloadAsked = false;
  let page: DevtoolsSession | null = null;

  const link = createPageLink({
    answer: (channel, values) => deps.answer(contents, channel, values),
    onInput: type => input.emit({ type }),
    onContextMenu: contextMenu.emit,
    onWindowRequest: navigation.windowRequest.emit,
    onFocus: focus.emit,
    onUnload(event) {
      unloadSaid = event;
      if (unloadAsked) answerUnload();
    },
    log,
  });
  const ready = opened.then(async ({ connection, session, targetId }) => {
    navigation.attach(session, targetId);
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') dialogOpen = true;
      else if (gone) letGo(true);
      else if (unloadSaid) answerUnload();
      else {
        unloadAsked = true;
        setTimeout(() => unloadAsked && answerUnload(), PAGE_SAYS_MS);
      }
    });
    session.on('Page.javascriptDialogClosed', () => {
      dialogOpen = false;
    });
    const prepared = Promise.all([
      session.send('Page.enable', {}),
      session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
      link.attach(session, targetId, bridgeScript),
      link.followFrames(session, connection),
      deps.guard.watchCertificates(session, navigation.refuseCertificate),
      session.send('Runtime.runIfWaitingForDebugger'),
      // The window's name until its page has one. As touched, the empty document is asked before it closes, too.
      session.send('Runtime.evaluate', {
        expression: `document.title = ${JSON.stringify(deps.title)}`,
        userGesture: true,
      }),
    ]);
    await unlessCrashed(session, prepared);
    page = session;
    return session;
  });
  ready.catch(() => {});

  /** Every document asks before it goes. Only its own guard, or the app, may keep it. */
  function answerUnload() {
    const { held, pageStarted } = unloadSaid ?? { held: true, pageStarted: false };
    unloadSaid = null;
    unloadAsked = false;
    const leaving = navigation.leaving(pageStarted);
    const refused = leaving ? leaving.refused : !deps.mayClose();
    const kept = !refused && held && !emitCancellable(unloadRefused, {});
    if (kept && !leaving) deps.onCloseRefused();
    // Nothing is asked of the server before this is answered.
    if (leaving && !refused && !kept) navigation.followRequests();
    letGo(!refused && !kept);
  }
  const letGo = (accept: boolean) =>
    void page?.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});

  /** For a good reason: nothing of it says that the page hangs. */
  const cannotAnswer = () => crashed || dialogOpen || navigation.url() === '' || navigation.isUnderway();

  const watch = watchForHang();
  function watchForHang(): NodeJS.Timeout {
    let missed = 0;
    let waiting = false;
    return setInterval(() => {
      if (!page || cannotAnswer()) return;
      if (waiting) {
        if (++missed !== MISSED_PINGS) return;
        hangs = true;
        unresponsive.emit();
        return;
      }
      missed = 0;
      waiting = true;
      const answered = () => {
        waiting = false;
        if (!hangs) return;
        hangs = false;
        if (!gone) responsive.emit();
      };
      link.forgetConsole().then(answered, answered);
    }, PING_MS);
  }

  /**
   * A page that hangs would be asked in vain whether it may go, and would hold up its successor and the end of
   * the app: its process ends first. That end is then no news to anybody.
   */
  async function replaceable(): Promise<DevtoolsSession> {
    const session = await ready;
    if (cannotAnswer()) return session;
    const answers = () => session.send('Runtime.evaluate', { expression: '0' });
    try {
      await boundedCall(answers, ANSWERS_MS, 'asking the page whether it runs');
    } catch (error) {
      log(`a page that hangs is replaced: ${error}`);
      crashed = true;
      const ended = new Promise<void>(resolve => session.on('Inspector.targetCrashed', () => resolve()));
      // It answers only once the page has a new process.
      session.send('Page.crash').catch(() => {});
      await boundedCall(() => ended, PROCESS_END_MS, 'ending the process of a page').catch(() => {});
    }
    return session;
  }

  /** In the shell's world of the present document, which page scripts cannot change. */
  async function inShellWorld(expression: string) {
    await ready;
    await link.evaluate(expression);
  }

  const act = (work: (session: DevtoolsSession) => Promise<unknown>) =>
    void ready.then(work).catch(error => gone || log(`the page did not take a command: ${error}`));

  const contents: PageContents = {
    id,
    url: navigation.url,
    isDestroyed: () => gone,
    isCrashed: () => crashed,
    isLoading: navigation.isLoading,
    load: url => navigation.load(url, replaceable()),
    stop: navigation.stop,
    reload: () => act(async () => (await replaceable()).send('Page.reload', {})),
    send(channel, ...values) {
      if (gone) throw new Error('The page has gone.');
      link.push(channel, values);
    },
    async insertStyleSheet(css) {
      const handle = `sheet${++sheets}` as StyleSheetHandle;
      await inShellWorld(`{
        const sheet = new CSSStyleSheet();
        sheet.replaceSync(${JSON.stringify(css)});
        document.adoptedStyleSheets.push(sheet);
        globalThis.${handle} = sheet;
      }`);
      return handle;
    },
    removeStyleSheet: handle =>
      inShellWorld(
        `document.adoptedStyleSheets = document.adoptedStyleSheets.filter(sheet => sheet !== globalThis.${handle})`,
      ),
    async runScript(expression) {
      const session = await ready;
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value;
    },
    replaceMisspelling: text => act(session => session.send('Input.insertText', { text })),
    edit: command =>
      act(session => session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })),
    onNavigationStarted: navigation.started.on,
    onNavigated: navigation.navigated.on,
    onWillNavigate: navigation.willNavigate.on,
    onWillRedirect: navigation.willRedirect.on,
    onWindowRequest: navigation.windowRequest.on,
    onUnloadRefused: unloadRefused.on,
    onFinishedLoad: navigation.finishedLoad.on,
    onStoppedLoading: navigation.stoppedLoading.on,
    onLoadFailed: navigation.loadFailed.on,
    onProcessGone: processGone.on,
    onDestroyed: destroyed.on,
    onInput: input.on,
    onContextMenu: contextMenu.on,
  };

  navigation.navigated.on(() => {
    crashed = false;
  });

  return {
    contents,
    ready,
    hasFrame: link.hasFrame,
    /** What scripts in frames of other sites open is heard only when the browser makes a window of it. */
    windowRefused({ openerFrameId = '', url }: RefusedWindow) {
      if (!link.hasFrame(openerFrameId)) navigation.windowRequest.emit(url);
    },
    onFocus: focus.on,
    onUnresponsive: unresponsive.on,
    onResponsive: responsive.on,
    /** The page's own scripts neither see the text nor can change it. */
    copy: (text: string) =>
      inShellWorld(`{
        const fill = event => {
          event.clipboardData.setData('text/plain', ${JSON.stringify(text)});
          event.preventDefault();
          event.stopImmediatePropagation();
        };
        addEventListener('copy', fill, { capture: true, once: true });
        document.execCommand('copy');
      }`),
    /** Asks the page first; it may keep its document. */
    close: () => act(async () => (await replaceable()).send('Page.close')),
    crash(status: string, code: number) {
      if (gone || crashed) return;
      crashed = true;
      link.forgetWorlds();
      navigation.interrupt();
      processGone.emit({ reason: GONE_REASONS[status] ?? 'crashed', exitCode: code });
    },
    destroy() {
      if (gone) return;
      gone = true;
      clearInterval(watch);
      link.forgetWorlds();
      navigation.interrupt();
      destroyed.emit();
    },
  };
}

const GONE_REASONS: Record<string, PageGoneReason> = {
  'normal termination': 'clean-exit',
  'abnormal termination': 'abnormal-exit',
  'was killed': 'killed',
  killed: 'killed',
  crashed: 'crashed',
  'out of memory': 'oom',
  oom: 'oom',
  'failed to launch': 'launch-failed',
  'integrity failure': 'integrity-failure',
};
