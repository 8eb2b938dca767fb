/*
 * Drives the real window wiring against a recorded platform: the tests navigate, crash, hang or
 * close the fake window and then read which loads, reloads, dialogs and outside links came of it.
 * openWindow builds everything from the state that beforeEach renews, so a test that changes that
 * state, such as the hidden start, must do so before it opens the window. Time is faked, and
 * settle lets pending promises run before anything is checked.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createRecordedPlatform, type RecordedPlatform } from '../../platform/testing/recorded-platform.ts';
import { resolveDesktopOrigins } from '../../policy/origins.ts';
import { createShellState, type ShellState } from '../start/shell-state.ts';
import { type BrowserSignInResult, createBrowserSignIn } from './browser-sign-in-handoff.ts';
import { isErrorSurfaceUrl, RETRY_URL } from './error-surface-page.ts';
import { createMainWindows } from './main-window.ts';
import { createNativeDialogs } from './native-dialogs.ts';
import { createRevealHold, type RevealHold } from './reveal-hold.ts';
import { createSleepWatch } from './sleep-watch.ts';

const WORKSPACE = 'https://vell.test/';
const LOGIN = 'https://login.test/start';
const CHALLENGE = 'https://auth.test/connect/external/google';
const origins = resolveDesktopOrigins({
  authServerUrl: 'https://auth.test',
  loginAppUrl: 'https://login.test',
  desktopTargetUrl: WORKSPACE,
});

let recorded: RecordedPlatform;
let state: ShellState;
let revealHold: RevealHold;
let external: string[];
/**
 * Sign-ins stay open until a test calls finish, which lets one be overtaken by the next.
 */
let signIns: { signal: AbortSignal; finish: (result: BrowserSignInResult) => void }[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  recorded = createRecordedPlatform();
  external = [];
  signIns = [];
  revealHold = createRevealHold();
  state = createShellState({ platform: 'linux', argv: [], appWindows: recorded.platform.windows.all });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function openWindow(prepare: (page: ReturnType<typeof recorded.recordOf>['page']) => void = () => {}) {
  const { platform } = recorded;
  // Registered before the window is made, because createWindow starts the first load at once; a
  // failure queued after it would come too late.
  recorded.platform.windows.onCreated(window => prepare(recorded.recordOf(window).page));
  const createWindow = createMainWindows({
    platform,
    state,
    origins,
    revealHold,
    sleepWatch: createSleepWatch(),
    dialogs: createNativeDialogs({ title: 'Dovra', windows: state.appWindows, dialogs: platform.dialogs }),
    crashReporter: platform.crashReporter,
    browserSignIn: createBrowserSignIn({
      parseChallenge: url => (url.startsWith(CHALLENGE) ? new URL(url) : null),
      signIn: (_challenge, signal) => new Promise(finish => signIns.push({ signal, finish })),
    }),
    openExternalIfSafe: url => void external.push(url),
    paths: { icon: 'icon.png', bridgeScript: 'page-bridge.js' },
    supportAddress: 'help@vell.test',
  });
  const window = createWindow(WORKSPACE);
  return { window, page: recorded.recordOf(window).page };
}

/**
 * Advances by zero milliseconds: due timers and promise callbacks run, but the retry and reveal
 * delays do not pass.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

describe('where the page may take its window', () => {
  test.each([
    ['https://vell.test/c/12', true, []],
    ['https://api.elsewhere.test/', false, ['https://api.elsewhere.test/']],
    ['file:///etc/passwd', false, ['file:///etc/passwd']],
  ])('%s', async (url, stays, opened) => {
    const { page } = openWindow();
    await settle();
    expect(page.navigate(url)).toBe(stays);
    expect(page.redirect(url)).toBe(stays);
    // Navigation and redirect are guarded separately, so a refused address is handed over twice,
    // once for each.
    expect(external).toEqual([...opened, ...opened]);
  });

  test('a new window never opens: sign-in pages load here, others outside', async () => {
    const { page } = openWindow();
    await settle();
    page.askForWindow(LOGIN);
    page.askForWindow('https://news.test/');
    await settle();
    expect(page.contents.url()).toBe(LOGIN);
    expect(external).toEqual(['https://news.test/']);
  });

  test('a sign-in with another provider starts only from a sign-in page, and a newer one ends it', async () => {
    const { page } = openWindow();
    await settle();
    // The window still shows the workspace here, so the challenge is refused and no sign-in
    // begins.
    expect(page.navigate(CHALLENGE)).toBe(false);
    expect(signIns).toHaveLength(0);

    page.navigate(LOGIN);
    expect(page.navigate(CHALLENGE)).toBe(false);
    expect(page.redirect(CHALLENGE)).toBe(false);
    // The navigation started the first sign-in and the redirect the second, which aborted the
    // first.
    expect(signIns.map(({ signal }) => signal.aborted)).toEqual([true, false]);
    // The late failure of the aborted sign-in must neither show a warning nor disturb the result
    // of the second, which brings the workspace back.
    signIns[0]?.finish({ ok: false, reason: 'too late' });
    signIns[1]?.finish({ ok: true });
    await settle();
    expect(page.contents.url()).toBe(WORKSPACE);
    expect(recorded.dialogs.shown).toEqual([]);
  });
});

describe('when the workspace cannot be shown', () => {
  test('a dropped network: the error page, and the workspace again after the retry', async () => {
    // Code -106 is one of the transient ones, so a retry is scheduled alongside the error page.
    const { page, window } = openWindow(made => made.failNextLoad(-106, 'ERR_INTERNET_DISCONNECTED'));
    await settle();
    expect(isErrorSurfaceUrl(page.contents.url())).toBe(true);
    expect(decodeURIComponent(page.contents.url())).toContain(
      'No internet connection (ERR_INTERNET_DISCONNECTED)',
    );
    expect(window.isVisible()).toBe(true);
    // One second is the first retry delay.
    await vi.advanceTimersByTimeAsync(1_000);
    expect(page.contents.url()).toBe(WORKSPACE);
  });

  test('"Try again" loads the workspace and never the address it names', async () => {
    const { page } = openWindow(made => made.failNextLoad(-102, 'ERR_CONNECTION_REFUSED'));
    // Code -102 is not transient: a whole minute passes and the error page still stands, so the
    // later load can only come from the retry address.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(isErrorSurfaceUrl(page.contents.url())).toBe(true);
    // The navigation itself is refused; it serves as a signal, and the target is loaded in its
    // place.
    expect(page.navigate(RETRY_URL)).toBe(false);
    await settle();
    expect(page.contents.url()).toBe(WORKSPACE);
  });

  test('"Back" from the error page leads to a page that may fail like any other', async () => {
    const { page } = openWindow(made => made.failNextLoad(-102, 'ERR_CONNECTION_REFUSED'));
    await settle();
    page.failNextLoad(-102, 'ERR_CONNECTION_REFUSED');
    // The load rejects by design; what matters is that the error page is the last address loaded,
    // even though it was shown once before.
    await page.contents.load(WORKSPACE).catch(() => {});
    await settle();
    expect(isErrorSurfaceUrl(page.loads.at(-1)!)).toBe(true);
  });

  test('a page lost before its first document is loaded, not reloaded', async () => {
    const { page } = openWindow(made => {
      // This load records its address but never commits a document, so there is nothing that a
      // reload could bring back.
      made.contents.load = async url => void made.loads.push(url);
    });
    page.crash('oom');
    expect([page.loads, page.done]).toEqual([[WORKSPACE, WORKSPACE], []]);
  });

  test('a lost page: reloaded once, then the error page unless it stood for ten seconds', async () => {
    const { page } = openWindow();
    await settle();
    page.crash('crashed');
    // Ten seconds of standing earn a new reload, so the second crash is answered like the first.
    await vi.advanceTimersByTimeAsync(10_000);
    page.crash('crashed');
    await vi.advanceTimersByTimeAsync(9_000);
    expect(page.done.filter(step => step === 'reload')).toHaveLength(2);
    // This crash comes nine seconds after the last reload, one too few, so the error page follows
    // instead of a third reload.
    page.crash('oom');
    await settle();
    expect(decodeURIComponent(page.contents.url())).toContain('The app window stopped responding (oom).');
  });

  test('when not even the error page shows, closing the window and asking for it again starts anew', async () => {
    const { page, window } = openWindow(made => made.failNextLoad(-102, 'ERR_CONNECTION_REFUSED'));
    await settle();
    // The error page itself is lost here, which leaves a native box as the last way to tell the
    // person.
    page.crash('oom');
    expect(recorded.dialogs.shown).toMatchObject([{ title: "Dovra — can't display" }]);
    window.close();
    // Closing only hid the window; showing it again runs the recovery's return step, which loads
    // the workspace with a clean record.
    revealHold.release(window);
    await settle();
    expect(page.contents.url()).toBe(WORKSPACE);
    // A reload in answer to this crash proves that the earlier failures no longer count.
    page.crash('oom');
    expect(page.done).toContain('reload');
  });

  test('a page that hangs counts as lost after thirty seconds', async () => {
    const { page, window } = openWindow();
    await settle();
    const { becomeUnresponsive: hang, becomeResponsive: recover } = recorded.recordOf(window);
    hang();
    // One second short of the limit. Recovering must cancel the countdown, so the following minute
    // brings no reload.
    await vi.advanceTimersByTimeAsync(29_000);
    recover();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(page.done).not.toContain('reload');
    hang();
    await vi.advanceTimersByTimeAsync(30_000);
    expect(page.done).toContain('reload');
  });
});

describe('closing and hiding', () => {
  test.each([
    ['while the tray is still being made', 'pending', false, false],
    ['with no tray to come back from', 'none', false, true],
    ['during a quit', 'made', true, true],
  ] as const)('%s', async (_when, trayState, quitting, closes) => {
    const { window } = openWindow();
    await settle();
    Object.assign(state, { trayState, quitting });
    window.close();
    expect(window.isDestroyed()).toBe(closes);
    // The rest concerns a window that was hidden instead: once it is known that no tray will come,
    // it must reappear, or the person could not reach it.
    if (closes) return;
    expect(window.isVisible()).toBe(false);
    revealHold.trayUnavailable(state.appWindows());
    expect(window.isVisible()).toBe(true);
  });

  test('the first window of a hidden start stays out of sight, and its messages with it', async () => {
    // Creating the window uses up this flag, so it has to be set first.
    state.hiddenStartPending = true;
    const { window } = openWindow();
    // Longer than the four seconds after which a window is otherwise revealed, finished or not.
    await vi.advanceTimersByTimeAsync(5_000);
    expect(window.isVisible()).toBe(false);
    const told = vi.fn();
    revealHold.whenVisible(window, told);
    expect(told).not.toHaveBeenCalled();
    revealHold.release(window);
    expect(told).toHaveBeenCalledOnce();
  });
});
