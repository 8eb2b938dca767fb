import { readFile, rm } from 'node:fs/promises';
import { replaceAtomically } from '../../foundation/files/atomic-write.ts';
import { errorCode } from '../../foundation/text/failures.ts';
import type { Sealing } from '../contract.ts';
import type { CookieDetails, CookieJar } from './cookies.ts';

/** Soon after a change, but once for a page that sets many. */
const WRITE_AFTER_MS = 500;

export interface CookieJournalDeps {
  file: string;
  jar: CookieJar;
  sealing: Sealing;
  log(line: string): void;
}

export type CookieJournal = ReturnType<typeof createCookieJournal>;

/**
 * Keeps the lasting cookies safe while the browser's own store lags behind: it writes only every half a minute,
 * and at its orderly end. The journal exists only in between, so one that is found at a start was left by a
 * crash and holds the truth. Whatever cannot be recorded takes the journal away: an old one would bring back
 * what is over.
 */
export function createCookieJournal({ file, jar, sealing, log }: CookieJournalDeps) {
  let timer: NodeJS.Timeout | null = null;
  let writing: Promise<void> = Promise.resolve();

  function write(): Promise<void> {
    if (timer) clearTimeout(timer);
    timer = null;
    const written = writing.catch(() => {}).then(record);
    writing = written;
    return written;
  }

  async function record() {
    // A browser that has gone has no newer cookies either: the journal stands.
    const cookies = await jar.lasting();
    try {
      if (!sealing.available()) throw new Error('There is no keychain to seal the cookies under.');
      await replaceAtomically(file, sealing.seal(JSON.stringify(cookies)));
    } catch (error) {
      await rm(file, { force: true });
      throw error;
    }
  }

  async function readBack(): Promise<CookieDetails[] | null> {
    try {
      return JSON.parse(sealing.unseal(await readFile(file)));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') {
        log(`the cookies of the last run cannot be read: ${error}`);
      }
      return null;
    }
  }

  return {
    /** Before the first page: gives the browser's store what a crash took from it. */
    async restore() {
      const kept = await readBack();
      if (!kept) return;
      const keys = new Set(kept.map(keyOf));
      const over = (await jar.lasting()).filter(cookie => !keys.has(keyOf(cookie)));
      const now = Date.now() / 1000;
      const valid = kept.filter(({ expirationDate }) => expirationDate === undefined || expirationDate > now);
      const steps = await Promise.allSettled([...over.map(jar.remove), ...valid.map(jar.set)]);
      const failed = steps.filter(({ status }) => status === 'rejected').length;
      log(`cookies of a run that ended early restored: ${valid.length}, failed: ${failed}`);
    },
    follow() {
      jar.onChanged(cookie => {
        if (cookie.session) return;
        timer ??= setTimeout(() => void write().catch(() => {}), WRITE_AFTER_MS);
      });
    },
    flush: write,
    /** The browser has ended in order: its own store is complete. */
    async close() {
      if (timer) clearTimeout(timer);
      await writing.catch(() => {});
      await rm(file, { force: true });
    },
  };
}

function keyOf({ url, name, domain }: CookieDetails): string {
  const { hostname, pathname } = new URL(url);
  return [domain ?? hostname, pathname, name].join('\n');
}
