import { arch, release as osRelease, type as osType } from 'node:os';
import { boundedCall } from '../../foundation/async/bounded-call.ts';
import { parsedUrl } from '../../foundation/http/parsed-url.ts';
import { randomHex } from '../../foundation/text/random-hex.ts';
import type { CrashReporter, CrashReporterOptions, ReportLevel } from '../contract.ts';
import { describeException } from './exception-record.ts';

export interface CrashReporterDeps {
  fetch: typeof fetch;
  now(): number;
}

type Fields = Record<string, unknown>;

interface Destination {
  url: string;
  key: string;
}

const MAX_BREADCRUMBS = 100;
/** Above this many reports on their way, something repeats itself: more of them tell nothing new. */
const MAX_PENDING = 30;
const SEND_MS = 30_000;
/** The service's usual pause, for an answer that asks for one without saying how long. */
const PAUSE_MS = 60_000;

/** Sends what goes wrong to the reporting service that the build names. A failed report is dropped. */
export function createCrashReporter({ fetch, now }: CrashReporterDeps): CrashReporter {
  let options: CrashReporterOptions | null = null;
  let destination: Destination | null = null;
  let breadcrumbs: Fields[] = [];
  let pausedUntil = 0;
  const pending = new Set<Promise<void>>();

  function capture(level: ReportLevel, details: () => Fields, hint?: unknown): void {
    if (!options || !destination || pending.size >= MAX_PENDING || now() < pausedUntil) return;
    quietly(() => {
      const { release, environment, beforeSend } = options!;
      const event = beforeSend(
        {
          event_id: randomHex(16),
          timestamp: now() / 1000,
          platform: 'node',
          level,
          release,
          environment,
          contexts: {
            os: { name: osType(), version: osRelease() },
            runtime: { name: 'node', version: process.version },
            device: { arch: arch() },
          },
          breadcrumbs: [...breadcrumbs],
          ...details(),
        },
        hint,
      );
      if (event) track(send(destination!, event));
    });
  }

  async function send({ url, key }: Destination, event: Fields): Promise<void> {
    const payload = toJson(event);
    const header = toJson({ event_id: event.event_id, sent_at: new Date(now()).toISOString() });
    const itemHeader = toJson({ type: 'event', length: Buffer.byteLength(payload) });
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        'Content-Type': 'application/x-sentry-envelope',
        'X-Sentry-Auth': `Sentry sentry_version=7, sentry_key=${key}`,
      },
      body: `${header}\n${itemHeader}\n${payload}\n`,
      redirect: 'error',
      signal: AbortSignal.timeout(SEND_MS),
    });
    await response.body?.cancel();
    if (response.status !== 429) return;
    const seconds = Number(response.headers.get('Retry-After'));
    pausedUntil = now() + (seconds > 0 ? seconds * 1000 : PAUSE_MS);
  }

  function track(sent: Promise<void>) {
    const settled = sent.catch(() => {}).finally(() => pending.delete(settled));
    pending.add(settled);
  }

  return {
    start(given) {
      destination = destinationOf(given.dsn);
      options = given;
    },
    captureException(error, { tags, extra } = {}) {
      capture('error', () => ({ exception: { values: describeException(error) }, tags, extra }), {
        originalException: error,
      });
    },
    captureMessage(message, { level, fingerprint, tags, extra }) {
      capture(level, () => ({ message, fingerprint, tags, extra }));
    },
    addBreadcrumb(breadcrumb) {
      if (!options || !destination) return;
      quietly(() => {
        const kept = options!.beforeBreadcrumb({ timestamp: now() / 1000, ...breadcrumb });
        if (kept) breadcrumbs = [...breadcrumbs, kept].slice(-MAX_BREADCRUMBS);
      });
    },
    async flush(timeoutMs) {
      if (pending.size === 0) return true;
      return boundedCall(() => Promise.all(pending), timeoutMs, 'sending the reports').then(
        () => true,
        () => false,
      );
    },
  };
}

/**
 * "https://KEY@HOST/…/PROJECT". Reports are not sent in the clear: plain HTTP is for a service on this computer.
 * Null for anything else, an empty text above all.
 */
function destinationOf(dsn: string): Destination | null {
  const address = parsedUrl(dsn);
  if (!address) return null;
  const { protocol, hostname, host, username, pathname } = address;
  const [, folder, project] = /^(.*)\/(\d+)$/.exec(pathname) ?? [];
  const safe =
    protocol === 'https:' || (protocol === 'http:' && ['localhost', '127.0.0.1'].includes(hostname));
  if (!safe || !username || project === undefined) return null;
  return { url: `${protocol}//${host}${folder}/api/${project}/envelope/`, key: username };
}

/** Reporting a fault must not be one. */
function quietly(run: () => void): void {
  try {
    run();
  } catch {
    // A report that could not be scrubbed is not sent.
  }
}

/** What callers attach may hold what JSON cannot: circles, large integers, getters that throw. */
function toJson(value: unknown): string {
  const open: unknown[] = [];
  return JSON.stringify(value, function (this: unknown, _key, entry: unknown) {
    if (typeof entry === 'bigint') return String(entry);
    if (typeof entry !== 'object' || entry === null) return entry;
    while (open.length > 0 && open.at(-1) !== this) open.pop();
    if (open.includes(entry)) return '[circular]';
    open.push(entry);
    return entry;
  });
}
