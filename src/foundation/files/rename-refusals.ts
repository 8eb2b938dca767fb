import { type BackoffOptions, retryBackoffMs } from '../async/retry-with-backoff.ts';
import { errorCode } from '../text/failures.ts';

/** What Windows answers while another program holds the target open. */
const RENAME_REFUSALS = ['EPERM', 'EACCES', 'EBUSY'];
const RENAME_BACKOFF: BackoffOptions = { baseMs: 10, ceilingMs: 100 };

/** Whether a rename that failed may go through in a moment, as far as its error tells. */
export function mayPassSoon(failure: unknown, platform: NodeJS.Platform): boolean {
  return platform === 'win32' && RENAME_REFUSALS.includes(errorCode(failure) ?? '');
}

export function renameWaitMs(attempt: number): number {
  return retryBackoffMs(attempt, RENAME_BACKOFF);
}
