import type { AppWindow, Cancellable, CrashReporter } from '../../platform/contract.ts';
import { type DesktopOrigins, isAuthInitiationOrigin, isInWindowNavigation } from '../../policy/origins.ts';
import type { BrowserSignIn } from './browser-sign-in-handoff.ts';
import { RETRY_URL } from './error-surface-page.ts';
import { isExpectedNavigationCancellation } from './load-failure-texts.ts';

export interface WindowNavigationDeps {
  window: AppWindow;
  origins: DesktopOrigins;
  signIn: ReturnType<BrowserSignIn['forWindow']>;
  isErrorSurfaceOnScreen(): boolean;
  loadTarget(): void;
  openExternalIfSafe(url: string): void;
  crashReporter: Pick<CrashReporter, 'captureException'>;
}

type Navigation = Cancellable & { url: string };

/**
 * Where the page may take its window: to the app's own origins. Sign-ins with other providers and all other
 * addresses go to the system's browser, and no page opens a window of its own.
 */
export function guardNavigation({
  window,
  origins,
  signIn,
  isErrorSurfaceOnScreen,
  loadTarget,
  openExternalIfSafe,
  crashReporter,
}: WindowNavigationDeps): void {
  const { contents } = window;

  contents.onWindowRequest(url => {
    if (!isInWindowNavigation(url, origins.authPopupOrigins)) return openExternalIfSafe(url);
    contents.load(url).catch(error => {
      if (isExpectedNavigationCancellation(error)) return;
      crashReporter.captureException(error, { tags: { area: 'desktop.authPopup.loadURL' } });
    });
  });

  contents.onWillNavigate(event => {
    if (event.url === RETRY_URL && isErrorSurfaceOnScreen()) {
      event.preventDefault();
      loadTarget();
      return;
    }
    if (takeSignInToBrowser(event)) return;
    if (isInWindowNavigation(event.url, origins.inWindowOrigins)) signIn.abandon();
    else sendElsewhere(event);
  });

  contents.onWillRedirect(event => {
    if (takeSignInToBrowser(event)) return;
    if (!isInWindowNavigation(event.url, origins.inWindowOrigins)) sendElsewhere(event);
  });

  function takeSignInToBrowser(event: Navigation): boolean {
    const challenge = signIn.parseChallenge(event.url);
    if (!challenge) return false;
    event.preventDefault();
    // Only a sign-in page may start one: any other could send the person to a provider of its choice.
    if (isAuthInitiationOrigin(contents.url(), origins)) signIn.run(challenge);
    return true;
  }

  function sendElsewhere(event: Navigation): void {
    event.preventDefault();
    openExternalIfSafe(event.url);
  }
}
