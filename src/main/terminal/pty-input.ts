import { writeSync } from 'node:fs';
import { errorCode } from '../../foundation/text/failures.ts';

/** How long a terminal that takes no more is left alone. */
const TRY_AGAIN_MS = 10;

export interface PtyMaster {
  /** Does not block. */
  readonly fd: number;
  /** From then on the number may name another open file. */
  isClosed(): boolean;
}

/**
 * What the person types, on its way to the shell. The library's own write waits until the program has read
 * everything, and the whole app with it: for good, when the program reads nothing.
 */
export function createPtyInput(master: PtyMaster) {
  const waiting: Buffer[] = [];
  let again: NodeJS.Timeout | null = null;

  function writeWaiting(): void {
    again = null;
    while (waiting.length > 0) {
      const next = waiting[0]!;
      const written = master.isClosed() ? null : writeNow(master.fd, next);
      if (written === null) {
        waiting.length = 0;
      } else if (written === next.length) {
        waiting.shift();
      } else {
        waiting[0] = next.subarray(written);
        again = setTimeout(writeWaiting, TRY_AGAIN_MS);
        return;
      }
    }
  }

  return {
    write(text: string): void {
      waiting.push(Buffer.from(text));
      if (again === null) writeWaiting();
    },
  };
}

/** The bytes taken, or null when the terminal is gone. */
function writeNow(fd: number, bytes: Buffer): number | null {
  try {
    return writeSync(fd, bytes);
  } catch (failure) {
    return errorCode(failure) === 'EAGAIN' ? 0 : null;
  }
}
