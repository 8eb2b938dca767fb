import type { AppWindow } from '../../platform/contract.ts';

export type BrowserSignInResult = { ok: true } | { ok: false; reason: string; cancelled?: true };

export interface BrowserSignInDeps {
  parseChallenge(url: string): URL | null;
  /** Runs the challenge in the system's browser. Never throws. */
  signIn(challenge: URL, signal: AbortSignal): Promise<BrowserSignInResult>;
}

/** One sign-in in the system's browser at a time, across all windows: a newer one ends the older. */
export function createBrowserSignIn({ parseChallenge, signIn }: BrowserSignInDeps) {
  let pending: AbortController | null = null;

  function forWindow(window: AppWindow, finish: (result: BrowserSignInResult) => void) {
    let own: AbortController | null = null;

    async function run(challenge: URL): Promise<void> {
      pending?.abort();
      const attempt = new AbortController();
      pending = attempt;
      own = attempt;
      const result = await signIn(challenge, attempt.signal);
      if (pending === attempt) pending = null;
      const replaced = attempt.signal.aborted || (!result.ok && result.cancelled);
      if (!replaced && !window.isDestroyed()) finish(result);
    }

    return {
      parseChallenge,
      run: (challenge: URL) => void run(challenge),
      /** The window went on by itself. */
      abandon: () => own?.abort(),
    };
  }

  return { forWindow };
}

export type BrowserSignIn = ReturnType<typeof createBrowserSignIn>;
