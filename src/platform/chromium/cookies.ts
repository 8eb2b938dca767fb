import type { Cookie, CookieChangeCause } from '../contract.ts';
import { createSignal } from '../signal.ts';
import type { Browser } from './browser.ts';

/** A cookie as the browser's extension interface has it. */
interface StoredCookie extends Omit<Cookie, 'sameSite'> {
  hostOnly: boolean;
  sameSite: 'unspecified' | 'no_restriction' | 'lax' | 'strict';
  storeId: string;
}

/** What it takes to set a cookie again. */
export interface CookieDetails {
  url: string;
  name: string;
  value: string;
  /** Left out for cookies of one host alone. */
  domain?: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  sameSite: NonNullable<Cookie['sameSite']>;
  expirationDate?: number;
}

const CAUSES: Record<string, CookieChangeCause> = {
  explicit: 'explicit',
  overwrite: 'overwrite',
  expired: 'expired',
  evicted: 'evicted',
  expired_overwrite: 'expired-overwrite',
};

export type CookieJar = ReturnType<typeof createCookieJar>;

/** The browser's cookies, read and written through the app's own extension: only there changes have events. */
export function createCookieJar(browser: () => Browser) {
  const changed = createSignal<[Cookie, CookieChangeCause, boolean]>();

  async function call(method: 'getAll' | 'set' | 'remove', details: object): Promise<unknown> {
    return browser().evaluate(`chrome.cookies.${method}(${JSON.stringify(details)})`);
  }

  return {
    onChanged: changed.on,
    follow({ onTold }: Browser) {
      onTold(text => {
        const { cookie, cause, removed } = JSON.parse(text);
        changed.emit(withoutStore(cookie), CAUSES[cause] ?? 'explicit', removed);
      });
    },
    async ofUrl(url: string): Promise<Cookie[]> {
      return ((await call('getAll', { url })) as StoredCookie[]).map(withoutStore);
    },
    /** All that outlive the browser's run, as they can be set again. */
    async lasting(): Promise<CookieDetails[]> {
      const all = (await call('getAll', {})) as StoredCookie[];
      return all.filter(cookie => !cookie.session).map(detailsOf);
    },
    /** Rejects for a cookie that the browser does not take. An expired one removes what it names. */
    set: (details: Partial<CookieDetails> & { url: string }) => call('set', details),
    remove: ({ url, name }: Pick<CookieDetails, 'url' | 'name'>) => call('remove', { url, name }),
  };
}

function withoutStore({ hostOnly: _, storeId: __, ...cookie }: StoredCookie): Cookie {
  return cookie;
}

function detailsOf({ hostOnly, session: _, storeId: __, domain, ...cookie }: StoredCookie): CookieDetails {
  const scheme = cookie.secure ? 'https' : 'http';
  return {
    ...cookie,
    url: `${scheme}://${domain.replace(/^\./, '')}${cookie.path}`,
    ...(hostOnly ? {} : { domain }),
  };
}
