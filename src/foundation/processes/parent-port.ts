/** A helper process's line to the app that started it. */
export interface ParentPort {
  /** Structured copy, in order; does nothing once the app has gone. */
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
}

/**
 * Opens the line. From now on the process ends with the app, through its ordinary exit, so that its exit hooks
 * run: a helper without its app would go on for ever with nobody to ask.
 */
export function openParentPort(): ParentPort {
  const leave = () => process.exit();
  process.once('disconnect', leave);
  // The app may have gone while this process was starting.
  if (process.send !== undefined && !process.connected) leave();
  return {
    post(message) {
      if (process.connected) process.send?.(message, undefined, undefined, () => {});
    },
    onMessage(listener) {
      process.on('message', listener);
    },
  };
}
