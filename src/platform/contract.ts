/**
 * What the app expects of the desktop around it: windows that show web pages, the browser session behind
 * them, dialogs, tray, keychain, power and helper processes. One implementation drives an installed browser
 * (`chromium/`), one answers in unit tests (`testing/`). Everything runs on the main process's event loop.
 */
export interface Platform {
  app: AppProcess;
  windows: Windows;
  session: WebSession;
  requests: PageRequests;
  dialogs: Dialogs;
  tray: TrayMaker;
  notifications: { supported(): boolean; show(note: NotificationText): NotificationHandle | null };
  sealing: Sealing;
  power: Power;
  displays: Displays;
  loginItems: LoginItems;
  openExternal(url: string): Promise<void>;
  /** "" when the system's default app took the file, else the system's own words. */
  openPath(path: string): Promise<string>;
  writeClipboard(text: string): void;
  helpers: HelperProcesses;
  crashReporter: CrashReporter;
}

/** Ends a subscription. */
export type Unsubscribe = () => void;
export type PlatformName = 'win32' | 'darwin' | 'linux';

// ── The application process ─────────────────────────────────────────────────────────────────────────────

export interface AppProcess {
  readonly packaged: boolean;
  readonly version: string;
  readonly platform: PlatformName;
  readonly arch: string;
  readonly executablePath: string;
  readonly resourcesPath: string;
  readonly mainScriptFolder: string;
  readonly argv: readonly string[];
  readonly userDataDirGiven: boolean;

  name(): string;
  /** Unpackaged only, before any path is read: the data folder carries the app's name. */
  setName(name: string): void;
  path(which: 'userData' | 'logs' | 'temp' | 'home' | 'downloads' | 'resources'): string;
  setAppUserModelId(id: string): void;
  /** Only before ready. */
  disableHardwareAcceleration(): void;
  /** Only before ready: a standard, secure scheme of the app's own pages. */
  registerScheme(scheme: string): void;

  /** Starts what windows need; settles once. Rejects with a `PlatformUnavailable` when no browser can be had. */
  whenReady(): Promise<void>;
  /** False when another process of this account and data folder holds the lock; it then got our argv. */
  takeSingleInstanceLock(): Promise<boolean>;
  onSecondInstance(listener: (argv: readonly string[]) => void): Unsubscribe;

  /** Ends at once: no quit events, no page asked. */
  exit(code: number): void;
  /** Orderly: before-quit, every window's close, all closed, will-quit, exit 0. Any of them may end the quit. */
  quit(): void;
  onBeforeQuit(listener: (event: Cancellable) => void): Unsubscribe;
  onWillQuit(listener: () => void): Unsubscribe;
  /** A quit that a window or its page refused: the app goes on. */
  onQuitRefused(listener: () => void): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
  /** The person clicked the app in the macOS dock. */
  onActivate(listener: () => void): Unsubscribe;
  /** macOS: takes the keyboard from the app in front. */
  takeFocus(): void;
  /** The browser behind the windows ended and does not come back; a plain sentence for the person. */
  onShellLost(listener: (sentence: string) => void): Unsubscribe;

  inApplicationsFolder(): boolean;
  moveToApplicationsFolder(onConflict: (kind: 'exists' | 'existsAndRunning') => boolean): boolean;
}

export interface Cancellable {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

/** No usable browser on this computer, or one that does not start. The message is a sentence for the person. */
export class PlatformUnavailable extends Error {
  override readonly name = 'PlatformUnavailable';
}

// ── Windows and their pages ─────────────────────────────────────────────────────────────────────────────

export interface Windows {
  /** This desktop gives every window a title bar of its own, whatever the window asks for. */
  readonly haveTitleBars: boolean;
  /** Hidden until `show`. Throws when no window can be made. */
  create(options: WindowOptions): AppWindow;
  /** In creation order, hidden ones included, destroyed ones not. */
  all(): AppWindow[];
  onCreated(listener: (window: AppWindow) => void): Unsubscribe;
  onFocused(listener: (window: AppWindow) => void): Unsubscribe;
  /** The contents with this owner id, or null when it is gone. */
  contents(id: number): PageContents | null;
  /** The window that shows the contents, or null. */
  windowOf(contents: PageContents): AppWindow | null;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  icon?: string;
  titleBarStyle?: 'default' | 'hidden' | 'hiddenInset';
  titleBarOverlay?: TitleBarOverlay;
  trafficLightPosition?: { x: number; y: number };
  backgroundColor?: string;
  /** Path of the built script that places the page's object before the page's first script. */
  bridgeScript: string;
}

export interface TitleBarOverlay {
  color: string;
  symbolColor: string;
  height: number;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Every call but `isDestroyed` throws on a destroyed window. */
export interface AppWindow {
  readonly id: number;
  readonly contents: PageContents;
  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  close(): void;
  destroy(): void;
  isVisible(): boolean;
  isMinimized(): boolean;
  isFocused(): boolean;
  isDestroyed(): boolean;
  bounds(): Bounds;
  setBounds(bounds: Bounds): void;
  setTitleBarOverlay(overlay: TitleBarOverlay): void;
  /** The window's own close control, `close()`, and a quit; not `destroy()`. */
  onClose(listener: (event: Cancellable) => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
  onUnresponsive(listener: () => void): Unsubscribe;
  onResponsive(listener: () => void): Unsubscribe;
  /** Windows: the account logs off or the computer ends. */
  onSessionEnd(listener: () => void): Unsubscribe;
}

export type PageGoneReason =
  'clean-exit' | 'abnormal-exit' | 'killed' | 'crashed' | 'oom' | 'launch-failed' | 'integrity-failure';

export interface NavigationStart {
  url: string;
  sameDocument: boolean;
  mainFrame: boolean;
}

export interface LoadFailure {
  code: number;
  description: string;
  url: string;
  mainFrame: boolean;
}

/** The error that `PageContents.load` rejects with: `code` −3 and "ERR_ABORTED" when a newer navigation took over. */
export interface LoadError extends Error {
  errno: number;
  code: string;
}

export interface ContextMenuParams {
  x: number;
  y: number;
  editable: boolean;
  misspelledWord: string;
  suggestions: string[];
  linkUrl: string;
  selectionText: string;
  canCut: boolean;
  canCopy: boolean;
  canPaste: boolean;
  canSelectAll: boolean;
}

/** The page of one window. After `onDestroyed` only `id` and `isDestroyed` may be read. */
export interface PageContents {
  /** Positive, unique for the process's life, never given again. */
  readonly id: number;
  /** Of the committed main-frame document; "" before the first. */
  url(): string;
  isDestroyed(): boolean;
  isCrashed(): boolean;
  isLoading(): boolean;
  load(url: string): Promise<void>;
  stop(): void;
  /** Also for a page that hangs or whose process has gone: it gets a new one. */
  reload(): void;

  /** One way, in order, dropped when the page has no listener. May throw when the page is gone. */
  send(channel: string, ...values: unknown[]): void;
  insertStyleSheet(css: string): Promise<StyleSheetHandle>;
  removeStyleSheet(handle: StyleSheetHandle): Promise<void>;
  /** Runs in the page's own world; may hang or reject: the caller bounds it. */
  runScript(code: string): Promise<unknown>;
  replaceMisspelling(word: string): void;
  edit(command: 'cut' | 'copy' | 'paste' | 'selectAll'): void;

  onNavigationStarted(listener: (event: NavigationStart) => void): Unsubscribe;
  onNavigated(listener: (event: { url: string; status: number }) => void): Unsubscribe;
  /** Page-started main-frame navigations; the answer is taken synchronously, before anything is sent. */
  onWillNavigate(listener: (event: Cancellable & { url: string }) => void): Unsubscribe;
  onWillRedirect(listener: (event: Cancellable & { url: string }) => void): Unsubscribe;
  /** A page asked for another window. None ever opens. */
  onWindowRequest(listener: (url: string) => void): Unsubscribe;
  /** A beforeunload guard held a navigation or a close; `preventDefault` lets it go all the same. */
  onUnloadRefused(listener: (event: Cancellable) => void): Unsubscribe;
  onFinishedLoad(listener: () => void): Unsubscribe;
  onStoppedLoading(listener: () => void): Unsubscribe;
  onLoadFailed(listener: (failure: LoadFailure) => void): Unsubscribe;
  onProcessGone(listener: (event: { reason: PageGoneReason; exitCode: number }) => void): Unsubscribe;
  onDestroyed(listener: () => void): Unsubscribe;
  /** Real input only: "mouseDown", "keyDown", "rawKeyDown", "touchStart", "gestureTap", "pointerDown". */
  onInput(listener: (event: { type: string }) => void): Unsubscribe;
  onContextMenu(listener: (params: ContextMenuParams) => void): Unsubscribe;
}

export type StyleSheetHandle = string & { readonly __styleSheet: unique symbol };

// ── Requests of pages ───────────────────────────────────────────────────────────────────────────────────

/** The frame that sent a request, as the browser knows it; `url` is its present address. */
export interface SenderFrame {
  readonly url: string;
  readonly detached: boolean;
  isDestroyed(): boolean;
}

export interface PageRequest {
  readonly sender: PageContents;
  readonly senderFrame: SenderFrame | null;
}

export type PageRequestHandler = (request: PageRequest, ...values: unknown[]) => unknown;

export interface PageRequests {
  /** One handler per channel: a second registration throws. */
  handle(channel: string, handler: PageRequestHandler): void;
}

// ── The browser session ─────────────────────────────────────────────────────────────────────────────────

export interface Cookie {
  name: string;
  value: string;
  /** With a leading "." for domain cookies. */
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  session: boolean;
  /** Seconds since the epoch, absent for session cookies. */
  expirationDate?: number;
  sameSite?: 'unspecified' | 'no_restriction' | 'lax' | 'strict';
}

export type CookieChangeCause = 'explicit' | 'overwrite' | 'expired' | 'evicted' | 'expired-overwrite';

export interface SessionRequest {
  url: string;
  method: string;
  headers?: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
}

export type PagePermission = string;

export interface PermissionAsk {
  permission: PagePermission;
  requestingUrl: string;
  securityOrigin: string;
  requestingOrigin: string;
  mediaTypes: readonly ('audio' | 'video')[];
}

export interface Download {
  suggestedName: string;
  url: string;
  source: PageContents | null;
  /** Where the save dialog starts. The dialog always shows. */
  setDefaultPath(path: string): void;
}

export interface WebSession {
  cookiesFor(url: string): Promise<Cookie[]>;
  /** A replacement gives the removal ("overwrite") first, then the new cookie. */
  onCookieChanged(
    listener: (cookie: Cookie, cause: CookieChangeCause, removed: boolean) => void,
  ): Unsubscribe;
  /** Settles when what the store holds now survives a crash; rejects when it could not be written. */
  flushCookies(): Promise<void>;
  /** Sends and stores the session's cookies; never follows a redirect; network failures reject by name. */
  request(request: SessionRequest): Promise<{ status: number; location: string | null }>;
  fetch: typeof fetch;
  setPermissionHandlers(handlers: {
    request(contents: PageContents | null, ask: PermissionAsk): boolean;
    check(contents: PageContents | null, ask: PermissionAsk): boolean;
  }): void;
  /** Answers whether the asking frame itself may be shown to it. */
  setDisplayMediaHandler(
    handler: (ask: { videoRequested: boolean; frame: SenderFrame | null }) => boolean,
  ): void;
  setCertificateHandler(accept: (ask: { url: string; certificatePem: string }) => boolean): void;
  onDownload(listener: (download: Download) => void): Unsubscribe;
  addWordToDictionary(word: string): void;
}

// ── Dialogs, menus, tray ────────────────────────────────────────────────────────────────────────────────

export interface MessageBox {
  type: 'none' | 'info' | 'question' | 'warning' | 'error';
  title?: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  defaultId?: number;
  cancelId?: number;
}

export interface FileDialog {
  title?: string;
  buttonLabel?: string;
  defaultPath?: string;
  properties?: readonly (
    | 'openFile'
    | 'openDirectory'
    | 'multiSelections'
    | 'dontAddToRecent'
    | 'createDirectory'
  )[];
  filters?: readonly { name: string; extensions: readonly string[] }[];
}

export interface Dialogs {
  /** The pressed button's index; closing the box is the cancel index. No page can reach, cover or answer it. */
  messageBox(parent: AppWindow | null, box: MessageBox): Promise<number>;
  /** Works before ready and with no window; settles when closed. */
  errorBox(title: string, text: string): Promise<void>;
  open(parent: AppWindow | null, dialog: FileDialog): Promise<{ canceled: boolean; filePaths: string[] }>;
  save(parent: AppWindow | null, dialog: FileDialog): Promise<{ canceled: boolean; filePath: string | null }>;
  /** Shows a menu over a window; settles when it is gone. */
  popUpMenu(window: AppWindow, items: readonly MenuItem[]): Promise<void>;
}

export interface MenuItem {
  id?: string;
  label?: string;
  type?: 'normal' | 'separator' | 'checkbox' | 'submenu';
  role?: 'cut' | 'copy' | 'paste' | 'selectAll';
  checked?: boolean;
  enabled?: boolean;
  toolTip?: string;
  click?(): void;
  submenu?: readonly MenuItem[];
}

export interface TrayMaker {
  /** Throws when this desktop offers no place for an icon: an ordinary answer, the window then stays open. */
  create(iconPath: string): Promise<Tray>;
}

export interface Tray {
  setToolTip(text: string): void;
  setContextMenu(items: readonly MenuItem[]): void;
  setIcon(iconPath: string): void;
  onClick(listener: () => void): Unsubscribe;
  onPointerEnter(listener: () => void): Unsubscribe;
  /** Windows. */
  displayBalloon(balloon: { title: string; content: string }): void;
  destroy(): void;
  isDestroyed(): boolean;
}

export interface NotificationText {
  title: string;
  body: string;
  silent?: boolean;
}

export interface NotificationHandle {
  onClick(listener: () => void): Unsubscribe;
  onClose(listener: () => void): Unsubscribe;
  close(): void;
}

// ── Services of the operating system ────────────────────────────────────────────────────────────────────

/** Seals texts under the keychain of the operating system. Synchronous: its secret is read before ready. */
export interface Sealing {
  available(): boolean;
  /** Linux: the chosen store, "basic_text" when it is none. */
  backend(): string;
  seal(text: string): Uint8Array;
  unseal(bytes: Uint8Array): string;
}

export interface Power {
  onSuspend(listener: () => void): Unsubscribe;
  onResume(listener: () => void): Unsubscribe;
  /** Keeps the system awake while the display may sleep; ends with the process. Both may throw. */
  startBlocker(): number;
  stopBlocker(id: number): void;
}

export interface Displays {
  onChanged(listener: () => void): Unsubscribe;
}

export interface LoginItemState {
  openAtLogin: boolean;
  executableWillLaunchAtLogin: boolean;
  launchItems: readonly { name: string; scope: 'user' | 'machine'; enabled: boolean }[];
  /** macOS. */
  status?: 'not-registered' | 'enabled' | 'requires-approval' | 'not-found';
}

/** Both may throw. */
export interface LoginItems {
  read(options?: { path?: string; args?: readonly string[] }): LoginItemState;
  write(item: {
    openAtLogin: boolean;
    path?: string;
    args?: readonly string[];
    name?: string;
    enabled?: boolean;
  }): void;
}

// ── Helper processes ────────────────────────────────────────────────────────────────────────────────────

export interface HelperProcessOptions {
  script: string;
  args?: readonly string[];
  serviceName: string;
  env: Record<string, string>;
  stdout: 'ignore' | 'pipe';
  stderr: 'ignore' | 'pipe';
}

export interface HelperProcesses {
  /** The child's parent is this process, and it ends with it. May throw. */
  fork(options: HelperProcessOptions): HelperProcess;
}

export interface HelperProcess {
  /** Undefined until spawned. */
  readonly pid: number | undefined;
  /** Structured copy, in order; does nothing once the process has gone. */
  post(message: unknown): void;
  /** Asks it to end (SIGTERM on POSIX). */
  kill(): boolean;
  /** Ends it at once: its exit hook does not run. */
  killNow(): boolean;
  onSpawn(listener: () => void): Unsubscribe;
  onMessage(listener: (message: unknown) => void): Unsubscribe;
  /** Exactly once, after the last message, also for a kill and for a process that never started. */
  onExit(listener: (code: number | null) => void): Unsubscribe;
  onStdout(listener: (chunk: Uint8Array) => void): Unsubscribe;
  onStderr(listener: (chunk: Uint8Array) => void): Unsubscribe;
}

// ── Crash and error reports ─────────────────────────────────────────────────────────────────────────────

export type ReportLevel = 'fatal' | 'error' | 'warning' | 'info' | 'debug';

export interface CrashReporterOptions {
  dsn: string;
  release: string;
  environment: string;
  beforeSend(event: Record<string, unknown>, hint?: unknown): Record<string, unknown> | null;
  beforeSendTransaction(event: Record<string, unknown>, hint?: unknown): Record<string, unknown> | null;
  beforeBreadcrumb(breadcrumb: Record<string, unknown>, hint?: unknown): Record<string, unknown> | null;
  beforeSendLog(log: Record<string, unknown>): Record<string, unknown> | null;
}

/** Until started (an empty DSN never starts it) every call is a no-op. None of them throws. */
export interface CrashReporter {
  start(options: CrashReporterOptions): void;
  captureException(
    error: unknown,
    context?: { tags?: Record<string, string>; extra?: Record<string, unknown> },
  ): void;
  captureMessage(
    message: string,
    context: {
      level: ReportLevel;
      fingerprint?: readonly string[];
      tags?: Record<string, string>;
      extra?: Record<string, unknown>;
    },
  ): void;
  addBreadcrumb(breadcrumb: {
    category: string;
    level: ReportLevel;
    message: string;
    data?: Record<string, unknown>;
  }): void;
  /** May hang: the caller bounds it. */
  flush(timeoutMs: number): Promise<boolean>;
}
