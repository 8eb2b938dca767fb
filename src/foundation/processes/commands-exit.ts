/** The exit code of an executor that saw every command it started stopped whole. */
export const COMMANDS_STOPPED_EXIT = 86;

/** What the hook uses of the running process. */
export interface ExitingProcess {
  exitCode?: number | string | null | undefined;
  on(event: 'exit' | 'SIGTERM', listener: () => void): unknown;
  exit(): unknown;
}

/** Stops the commands as the process exits, and tells by the exit code when all of them are confirmed gone. */
export function installCommandsExit(stopCommands: () => boolean, target: ExitingProcess = process): void {
  target.on('exit', () => {
    if (stopCommands()) target.exitCode = COMMANDS_STOPPED_EXIT;
  });
  // The default end by SIGTERM would skip the exit event.
  target.on('SIGTERM', () => target.exit());
}
