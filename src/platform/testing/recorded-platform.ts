/*
 * Builds an in-memory platform for tests from recorded parts: app, windows, session, dialogs,
 * trays and helper processes. Code under test calls `platform`, and its calls land in arrays and
 * fields that the test reads from the returned controls. The other way round, the test emits
 * signals or replaces answers on those controls. Switches and answers are looked up at the time of
 * a call, so a test may change them after the platform was handed over.
 */
import type {
  AppProcess,
  Cancellable,
  Cookie,
  CookieChangeCause,
  Download,
  FileDialog,
  HelperProcess,
  HelperProcessOptions,
  LoginItemState,
  MenuItem,
  MessageBox,
  PageContents,
  PageRequestHandler,
  PermissionAsk,
  Platform,
  SenderFrame,
  SessionRequest,
  Tray,
  WebSession,
} from '../contract.ts';
import { createSignal, emitCancellable } from '../signal.ts';
import { createRecordedWindows } from './recorded-windows.ts';

export type RecordedPlatform = ReturnType<typeof createRecordedPlatform>;

/**
 * The desktop as unit tests see it: `platform` goes to the code under test, the rest says what happens around
 * it and tells what was done. `facts` replaces what the app knows of itself.
 */
export function createRecordedPlatform(facts: Partial<AppProcess> = {}) {
  const recordedWindows = createRecordedWindows();
  // `app` is held apart because it belongs on `platform`; what remains, such as `exits`, is spread
  // into the controls.
  const { app, ...appControls } = createRecordedApp(recordedWindows, facts);
  const session = createRecordedSession();
  const handlers = new Map<string, PageRequestHandler>();
  const dialogs = createRecordedDialogs();
  const trays: ReturnType<typeof createRecordedTray>[] = [];
  const helpers: ReturnType<typeof createRecordedHelper>[] = [];
  const suspend = createSignal();
  const resume = createSignal();
  const displaysChanged = createSignal();
  const blockers = new Set<number>();
  const opened: string[] = [];
  const reports: { kind: string; values: unknown[] }[] = [];
  // Gives a recorder for one kind of report; the kinds share a single list, so their order among
  // each other is kept.
  const report =
    (kind: string) =>
    (...values: unknown[]) =>
      void reports.push({ kind, values });
  const loginItem: LoginItemState = {
    openAtLogin: false,
    executableWillLaunchAtLogin: false,
    launchItems: [],
  };
  let lastBlocker = 0;

  const platform: Platform = {
    app,
    windows: recordedWindows.windows,
    session: session.session,
    requests: {
      handle(channel, handler) {
        // A channel takes one handler; a second registration throws instead of replacing the
        // first.
        if (handlers.has(channel)) throw new Error(`A handler for "${channel}" is registered already.`);
        handlers.set(channel, handler);
      },
    },
    dialogs: dialogs.dialogs,
    tray: {
      async create(iconPath) {
        // Read from `controls` on each call, so a test can set `trayOffered` to false at any time
        // before the icon is made.
        if (!controls.trayOffered) throw new Error('This desktop has no place for an icon.');
        const recorded = createRecordedTray(iconPath);
        trays.push(recorded);
        return recorded.tray;
      },
    },
    notifications: { supported: () => false, show: () => null },
    sealing: {
      available: () => controls.sealingAvailable,
      backend: () => (controls.sealingAvailable ? 'recorded' : 'basic_text'),
      // A readable mark instead of encryption: `abc` becomes the bytes of `sealed:abc`, and
      // `unseal` throws on bytes that lack the mark.
      seal: text => Buffer.from(`sealed:${text}`),
      unseal(bytes) {
        const text = Buffer.from(bytes).toString();
        if (!text.startsWith('sealed:')) throw new Error('These bytes were not sealed here.');
        return text.slice('sealed:'.length);
      },
    },
    power: {
      onSuspend: suspend.on,
      onResume: resume.on,
      startBlocker() {
        // Numbers start at 1 and are not used again, so stopping a blocker twice cannot end a
        // later one.
        blockers.add(++lastBlocker);
        return lastBlocker;
      },
      stopBlocker: id => void blockers.delete(id),
    },
    displays: { onChanged: displaysChanged.on },
    loginItems: {
      // The copy is shallow, which is enough because `write` puts a new `launchItems` array in
      // place and leaves the old one as it was.
      read: () => ({ ...loginItem }),
      write({ openAtLogin, name }) {
        if (name === undefined) {
          loginItem.openAtLogin = loginItem.executableWillLaunchAtLogin = openAtLogin;
          return;
        }
        // The entry of that name is dropped first in both cases, so writing the same name twice
        // leaves one entry, and `openAtLogin: false` leaves none.
        const others = loginItem.launchItems.filter(item => item.name !== name);
        loginItem.launchItems = openAtLogin ? [...others, { name, scope: 'user', enabled: true }] : others;
      },
    },
    openExternal: async url => void opened.push(url),
    async openPath(path) {
      opened.push(path);
      return '';
    },
    writeClipboard: text => void (controls.clipboard = text),
    helpers: {
      fork(options) {
        // Helpers get the process ids 1000, 1001 and so on, in the order they were forked.
        const recorded = createRecordedHelper(options, 1000 + helpers.length);
        helpers.push(recorded);
        return recorded.helper;
      },
    },
    crashReporter: {
      start: report('start'),
      captureException: report('exception'),
      captureMessage: report('message'),
      addBreadcrumb: report('breadcrumb'),
      flush: async () => true,
    },
  };

  // The platform's methods above refer to this object before it is set up; that works because they
  // read it only when called. `trayOffered`, `sealingAvailable` and `clipboard` have to be changed
  // on this very object, as a spread copy would not be looked at.
  const controls = {
    platform,
    ...recordedWindows,
    ...appControls,
    session,
    dialogs,
    trays,
    helpers,
    blockers,
    /** URLs and paths given to the system, in order. */
    opened,
    /** What the crash reporter got, in order. */
    reports,
    loginItem,
    trayOffered: true,
    sealingAvailable: true,
    clipboard: '',
    suspend: suspend.emit,
    resume: resume.emit,
    changeDisplays: displaysChanged.emit,
    /** Asks as the page does; the frame is the page's main frame unless another is given. */
    async ask(contents: PageContents, channel: string, ...values: unknown[]): Promise<unknown> {
      return controls.askFrom(mainFrame(contents), contents, channel, ...values);
    },
    // Being async, it reports a missing handler or one that throws as a rejected promise, not as
    // an exception at the call. A null `frame` is handed on to the handler as it is.
    async askFrom(frame: SenderFrame | null, sender: PageContents, channel: string, ...values: unknown[]) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No handler for "${channel}".`);
      return handler({ sender, senderFrame: frame }, ...values);
    },
    handledChannels: () => [...handlers.keys()],
  };
  return controls;
}

function mainFrame(contents: PageContents): SenderFrame {
  return {
    // Getters keep the frame in step with its page: after a navigation the same frame object gives
    // the new URL, and after the page's end it is detached.
    get url() {
      return contents.url();
    },
    get detached() {
      return contents.isDestroyed();
    },
    isDestroyed: () => contents.isDestroyed(),
  };
}

/**
 * Plays the app's life cycle over the recorded windows. `facts` is spread last into `app`, so it
 * can replace a method as well as a plain value.
 */
function createRecordedApp(
  { windows, onAllClosed }: ReturnType<typeof createRecordedWindows>,
  facts: Partial<AppProcess>,
) {
  const beforeQuit = createSignal<[Cancellable]>();
  const willQuit = createSignal();
  const quitRefused = createSignal();
  const allWindowsClosed = createSignal();
  const secondInstance = createSignal<[readonly string[]]>();
  const activate = createSignal();
  const shellLost = createSignal<[string]>();
  const exits: number[] = [];
  let quitting = false;
  let name = 'larkpin';

  // Windows that close as part of a quit are not announced here; `quit` goes on by itself to
  // `willQuit`.
  onAllClosed(() => {
    if (!quitting) allWindowsClosed.emit();
  });

  // Runs the whole quit before it returns: ask the listeners, close the windows, then either
  // report a refusal or record exit code 0. A listener that prevents `beforeQuit` ends it at once,
  // with no window touched and no `quitRefused`.
  function quit() {
    if (emitCancellable(beforeQuit, {})) return;
    quitting = true;
    // `all` gives a fresh array, so windows that vanish during the loop do not make it skip
    // others.
    for (const window of windows.all()) window.close();
    quitting = false;
    // One window that stays open is enough to refuse the quit; those that did close stay closed.
    if (windows.all().length > 0) return quitRefused.emit();
    willQuit.emit();
    exits.push(0);
  }

  const app: AppProcess = {
    packaged: false,
    version: '0.1.0',
    platform: 'linux',
    arch: 'x64',
    executablePath: '/opt/larkpin/larkpin',
    resourcesPath: '/opt/larkpin/resources',
    mainScriptFolder: '/opt/larkpin/resources/app',
    argv: ['/opt/larkpin/larkpin'],
    userDataDirGiven: false,
    name: () => name,
    setName: to => void (name = to),
    path: which => `/home/ada/${which}`,
    setAppUserModelId() {},
    disableHardwareAcceleration() {},
    registerScheme() {},
    whenReady: async () => {},
    takeSingleInstanceLock: async () => true,
    onSecondInstance: secondInstance.on,
    // Only notes the code: the windows stay open, no quit signal is sent, and the caller runs on.
    exit: code => void exits.push(code),
    quit,
    onBeforeQuit: beforeQuit.on,
    onWillQuit: willQuit.on,
    onQuitRefused: quitRefused.on,
    onAllWindowsClosed: allWindowsClosed.on,
    onActivate: activate.on,
    takeFocus() {},
    onShellLost: shellLost.on,
    inApplicationsFolder: () => true,
    moveToApplicationsFolder: () => false,
    ...facts,
  };
  return {
    app,
    /** The codes the process would have ended with. */
    exits,
    startAgain: secondInstance.emit,
    activate: activate.emit,
    loseShell: shellLost.emit,
  };
}

function createRecordedSession() {
  const cookies: Cookie[] = [];
  const cookieChanged = createSignal<[Cookie, CookieChangeCause, boolean]>();
  const download = createSignal<[Download]>();
  const sessionRequests: SessionRequest[] = [];
  type Handlers = Parameters<WebSession['setPermissionHandlers']>[0];
  // Until the code under test sets its handlers, permissions, certificates and display media are
  // all answered with false.
  let permissions: Handlers | null = null;
  let certificates: Parameters<WebSession['setCertificateHandler']>[0] = () => false;
  let displayMedia: Parameters<WebSession['setDisplayMediaHandler']>[0] = () => false;

  const session: WebSession = {
    cookiesFor: async url => {
      const { hostname } = new URL(url);
      // The dot put before the host lets a cookie for `.mail.example` match both `mail.example`
      // and `eu.mail.example`. Path and scheme of the URL play no part.
      return cookies.filter(({ domain }) => hostname === domain || `.${hostname}`.endsWith(domain));
    },
    onCookieChanged: cookieChanged.on,
    // Goes through `controls` at each call instead of handing over the function, so a test's
    // replacement for `flush` takes effect; `answerRequest` and `answerFetch` work the same way.
    flushCookies: () => controls.flush(),
    async request(request) {
      // Noted before it is answered, so a request whose answer rejects is on record too.
      sessionRequests.push(request);
      return controls.answerRequest(request);
    },
    fetch: (...args) => controls.answerFetch(...args),
    setPermissionHandlers: to => void (permissions = to),
    setDisplayMediaHandler: to => void (displayMedia = to),
    setCertificateHandler: to => void (certificates = to),
    onDownload: download.on,
    addWordToDictionary() {},
  };
  const controls = {
    session,
    cookies,
    sessionRequests,
    flush: async () => {},
    answerRequest: async (
      _request: SessionRequest,
    ): Promise<{ status: number; location: string | null }> => ({
      status: 200,
      location: null,
    }),
    answerFetch: (async () => new Response('')) as typeof fetch,
    changeCookie: cookieChanged.emit,
    startDownload: download.emit,
    askPermission: (contents: PageContents | null, ask: PermissionAsk) =>
      permissions?.request(contents, ask) ?? false,
    checkPermission: (contents: PageContents | null, ask: PermissionAsk) =>
      permissions?.check(contents, ask) ?? false,
    askCertificate: (url: string, certificatePem: string) => certificates({ url, certificatePem }),
    askDisplayMedia: (videoRequested: boolean, frame: SenderFrame | null) =>
      displayMedia({ videoRequested, frame }),
  };
  return controls;
}

/** Answers boxes from `press` and file dialogs from `choose`, and keeps what was shown. */
function createRecordedDialogs() {
  const shown: (MessageBox | FileDialog | { title: string; text: string } | readonly MenuItem[])[] = [];
  const answers = {
    // Unless a test replaces it, a box is answered with its cancel button, or with button 0 if it
    // names none.
    press: async (box: MessageBox): Promise<number> => box.cancelId ?? 0,
    choose: async (_dialog: FileDialog): Promise<string[]> => [],
  };
  // `Object.assign` returns `answers` itself with more fields. The dialogs read `answers.press`
  // and `answers.choose` from that same object, so a test replaces an answer by assigning to the
  // result.
  return Object.assign(answers, {
    shown,
    dialogs: {
      async messageBox(_parent, box) {
        shown.push(box);
        return answers.press(box);
      },
      async errorBox(title, text) {
        shown.push({ title, text });
      },
      async open(_parent, dialog) {
        shown.push(dialog);
        const filePaths = await answers.choose(dialog);
        // An empty list stands for a cancelled dialog, which is what the default `choose` gives.
        return { canceled: filePaths.length === 0, filePaths };
      },
      async save(_parent, dialog) {
        shown.push(dialog);
        // Saving uses the first path alone; with none, the default null marks the dialog as
        // cancelled.
        const [filePath = null] = await answers.choose(dialog);
        return { canceled: filePath === null, filePath };
      },
      async popUpMenu(_window, items) {
        shown.push(items);
      },
    } satisfies Platform['dialogs'],
  });
}

function createRecordedTray(iconPath: string) {
  const click = createSignal();
  const pointerEnter = createSignal();
  // The tray's setters write to this object, and it is also the one returned, so a test sees the
  // latest icon, tooltip and menu.
  const recorded = { iconPath, toolTip: '', menu: [] as readonly MenuItem[], balloons: [] as string[] };
  let destroyed = false;
  const tray: Tray = {
    setToolTip: text => void (recorded.toolTip = text),
    setContextMenu: items => void (recorded.menu = items),
    setIcon: path => void (recorded.iconPath = path),
    onClick: click.on,
    onPointerEnter: pointerEnter.on,
    displayBalloon: ({ title }) => void recorded.balloons.push(title),
    destroy: () => void (destroyed = true),
    isDestroyed: () => destroyed,
  };
  return Object.assign(recorded, { tray, click: click.emit, enterPointer: pointerEnter.emit });
}

/**
 * A helper that does nothing of its own accord: the test starts it, lets it speak and ends it.
 * `running` decides whether it has a process id, `ended` whether it still takes messages.
 */
function createRecordedHelper(options: HelperProcessOptions, pid: number) {
  const spawned = createSignal();
  const message = createSignal<[unknown]>();
  const exit = createSignal<[number | null]>();
  const stdout = createSignal<[Uint8Array]>();
  const stderr = createSignal<[Uint8Array]>();
  const posted: unknown[] = [];
  const kills: ('ask' | 'now')[] = [];
  let running = false;
  let ended = false;

  function end(code: number | null) {
    // The exit is told once, with the first code; later calls do nothing.
    if (ended) return;
    ended = true;
    running = false;
    exit.emit(code);
  }
  const helper: HelperProcess = {
    get pid() {
      return running ? pid : undefined;
    },
    post(value) {
      // The clone keeps the value as it was when posted, whatever the sender changes later. After
      // the end, a message is dropped without an error.
      if (!ended) posted.push(structuredClone(value));
    },
    // `push` returns the new length, at least 1, so the call is noted even after the end and the
    // answer comes down to `!ended`.
    kill: () => kills.push('ask') > 0 && !ended,
    killNow: () => kills.push('now') > 0 && !ended,
    onSpawn: spawned.on,
    onMessage: message.on,
    onExit: exit.on,
    onStdout: stdout.on,
    onStderr: stderr.on,
  };
  return {
    helper,
    options,
    posted,
    /** How it was asked to end; a test says with `end` when it does. */
    kills,
    start() {
      running = true;
      spawned.emit();
    },
    say: message.emit,
    // Text goes out on `stderr`, as bytes; nothing here emits on `stdout`.
    print: (text: string) => stderr.emit(Buffer.from(text)),
    end,
  };
}
