/** A helper process's line to the app that started it. */
export interface ParentPort {
  /** Structured copy, in order; does nothing once the app has gone. */
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
  /** Exits once everything posted is on its way: a bare `process.exit` drops what the app has not yet taken. */
  exit(code: number): void;
}

/** An app that has not taken our last words by then hangs, and waits for none. */
const LAST_WORDS_MS = 2_000;

/**
 * Opens the line. From now on the process ends with the app, through its ordinary exit, so that its exit hooks
 * run: a helper without its app would go on for ever with nobody to ask.
 */
export function openParentPort(): ParentPort {
  let unsent = 0;
  let exitCode: number | null = null;

  function exitWhenSent() {
    if (exitCode !== null && unsent === 0) process.exit(exitCode);
  }

  process.once('disconnect', () => process.exit());
  // The app may have gone while this process was starting.
  if (process.send !== undefined && !process.connected) process.exit();
  return {
    post(message) {
      if (!process.send || !process.connected) return;
      unsent++;
      process.send(message, undefined, undefined, () => {
        unsent--;
        exitWhenSent();
      });
    },
    onMessage(listener) {
      process.on('message', listener);
    },
    exit(code) {
      exitCode = code;
      setTimeout(() => process.exit(code), LAST_WORDS_MS);
      exitWhenSent();
    },
  };
}
