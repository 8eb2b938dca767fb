import { abortableDelay, retryBackoffMs } from '../../foundation/async/retry-with-backoff.ts';
import { isRetryable } from '../../foundation/http/http-error.ts';
import { failureMessage } from '../../foundation/text/failures.ts';
import { type ManagedSettingsReport, managedSettingsBody } from '../../policy/managed-settings-report.ts';
import type { ConnectionToken } from './connection-token.ts';
import { inTime, RETRY_BACKOFF, type ServiceRequests, statusOf } from './service-requests.ts';

const REPORT_TRIES = 6;
const REPORT_TIMEOUT_MS = 15_000;

export interface SettingsReportDeps {
  token: ConnectionToken;
  requests: ServiceRequests;
  managedSettings?(): ManagedSettingsReport | null;
  log(line: string): void;
  sleep?: ((ms: number, signal: AbortSignal) => Promise<void>) | undefined;
}

/** Tells the service the organization's rules in force: each report ends the ones before it. */
export function createSettingsReport(deps: SettingsReportDeps) {
  const { token, requests, managedSettings, log, sleep = abortableDelay } = deps;
  let lastNumber = 0;
  let newerAsked = new AbortController();
  let sent: Promise<void> = Promise.resolve();

  function reportSettings(): void {
    const number = ++lastNumber;
    newerAsked.abort();
    newerAsked = new AbortController();
    const { signal } = newerAsked;
    sent = sent
      .then(() => report(number, signal))
      .catch(failure => log(`managed settings were not reported (${failureMessage(failure)})`));
  }

  async function report(number: number, newer: AbortSignal): Promise<void> {
    const connection = token.current();
    const settings = managedSettings?.();
    if (connection === null || !settings) return;
    const body = managedSettingsBody(settings);
    const headers = {
      'X-Larkpin-Connection': connection,
      'X-Larkpin-Report-Sequence': String(number),
      'Content-Type': 'application/json',
    };
    for (let attempt = 1; !newer.aborted && token.current() === connection; attempt++) {
      const put = (signal: AbortSignal) =>
        requests.send('/managed-settings', { method: 'PUT', headers, body, signal });
      const { status } = await statusOf(inTime(REPORT_TIMEOUT_MS, put));
      if (status === 204) return;
      if (!isRetryable({ status }) || attempt >= REPORT_TRIES) {
        return log(`managed settings were not reported (${status})`);
      }
      const waitMs = retryBackoffMs(attempt, { ...RETRY_BACKOFF, baseMs: 250, jitter: true });
      await sleep(waitMs, newer).catch(() => {});
    }
  }

  return reportSettings;
}
