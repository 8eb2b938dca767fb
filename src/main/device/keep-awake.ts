export interface KeepAwakeDeps {
  /** Whether keep-awake is on now, by the organization or the person. */
  enabled(): boolean;
  /** Whether the organization decides it. */
  locked(): boolean;
  /** Keeps the system from sleeping while the display may. Both may throw. */
  blocker: { start(): number; stop(id: number): void };
  /** The person is asked once on this computer; `setOffered` answers whether that was saved. */
  offered(): boolean;
  setOffered(): boolean;
  /** Whether a window is shown that can carry the question. */
  canOffer?(): boolean;
  offer(): Promise<boolean>;
  /** Saves keep-awake on; answers whether it was saved. */
  turnOn(): boolean;
  log?(line: string): void;
}

/** Holds the computer awake while the assistant works on it, if the person or the organization wants that. */
export function createKeepAwake(deps: KeepAwakeDeps) {
  const { enabled, locked, blocker, offered, setOffered, canOffer, offer, turnOn, log } = deps;
  /** "commands", and "page:7" for the turn of a page. */
  const reasons = new Set<string>();
  let held: number | null = null;
  let stopped = false;
  /** The computer slept in the middle of work that keep-awake would have let go on. */
  let interrupted = false;

  function refresh(): void {
    const isNeeded = !stopped && reasons.size > 0 && enabled();
    if (isNeeded && held === null) start();
    else if (!isNeeded && held !== null) release(held);
  }

  function start(): void {
    try {
      held = blocker.start();
    } catch {
      log?.('the computer could not be kept awake');
    }
  }

  function release(id: number): void {
    try {
      blocker.stop(id);
      held = null;
    } catch {
      log?.('the keep-awake blocker could not be released');
    }
  }

  async function resumed(): Promise<void> {
    if (!interrupted || canOffer?.() === false) return;
    interrupted = false;
    // Recorded before the question: nobody is asked twice, whatever becomes of it.
    if (offered() || locked() || !setOffered()) return;
    if ((await isAccepted()) && !locked() && turnOn()) refresh();
  }

  async function isAccepted(): Promise<boolean> {
    try {
      return await offer();
    } catch {
      return false;
    }
  }

  return {
    hold(reason: string, on: boolean): void {
      if (on && !stopped) reasons.add(reason);
      else reasons.delete(reason);
      refresh();
    },

    /** The reason, and those below it: "page" lets "page:7" go too. */
    release(reason: string): void {
      for (const one of reasons) {
        if (one === reason || one.startsWith(`${reason}:`)) reasons.delete(one);
      }
      refresh();
    },

    refresh,

    suspended(): void {
      if (reasons.size > 0 && !enabled() && !locked() && !offered()) interrupted = true;
    },

    resumed,

    /** The app is quitting: nothing is held from now on. */
    stop(): void {
      stopped = true;
      reasons.clear();
      refresh();
    },

    active: () => held !== null,
  };
}

export type KeepAwake = ReturnType<typeof createKeepAwake>;
