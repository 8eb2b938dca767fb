import { parseSetCookie, type Cookie as SetCookie } from 'set-cookie-parser';
import type { SessionRequest, WebSession } from '../contract.ts';
import type { CookieDetails, CookieJar } from './cookies.ts';

export interface SessionRequestDeps {
  jar: Pick<CookieJar, 'ofUrl' | 'set'>;
  /** As the pages' requests name the browser. */
  userAgent(): string;
  log(line: string): void;
}

const SAME_SITE: Record<string, CookieDetails['sameSite']> = {
  strict: 'strict',
  lax: 'lax',
  none: 'no_restriction',
};

/**
 * One request with the session's cookies. Whatever the answer sets is in the store before anybody hears of the
 * answer, also for a redirect, which is reported and never followed.
 */
export function createSessionRequest({ jar, userAgent, log }: SessionRequestDeps): WebSession['request'] {
  return async ({ url, method, headers = {}, body, signal }: SessionRequest) => {
    const { href } = new URL(url);
    const cookies = await jar.ofUrl(href);
    const response = await send(href, {
      method,
      headers: {
        'user-agent': userAgent(),
        ...headers,
        ...(cookies.length > 0 && {
          cookie: cookies.map(({ name, value }) => `${name}=${value}`).join('; '),
        }),
      },
      redirect: 'manual',
      ...(body !== undefined && { body }),
      ...(signal && { signal }),
    });
    const set = parseSetCookie(response.headers.getSetCookie(), { decodeValues: false, silent: true });
    for (const cookie of set) {
      await jar.set(detailsOf(cookie, href)).catch(error => {
        log(`the cookie "${cookie.name}" was not taken: ${error.message.split('\n')[0]}`);
      });
    }
    await drain(response);
    const location = response.headers.get('location');
    return { status: response.status, location: location && new URL(location, href).href };
  };
}

/** A network failure goes by the system's own name for it, not by "fetch failed". */
async function send(url: string, init: RequestInit): Promise<Response> {
  try {
    return await fetch(url, init);
  } catch (error) {
    const { cause } = error as { cause?: unknown };
    throw cause instanceof Error ? cause : error;
  }
}

async function drain({ body }: Response): Promise<void> {
  if (body) for await (const _ of body);
}

function detailsOf(cookie: SetCookie, url: string): Partial<CookieDetails> & { url: string } {
  const { name, value, domain, path, secure = false, httpOnly = false, sameSite, expires, maxAge } = cookie;
  const ends = maxAge !== undefined ? Date.now() + maxAge * 1000 : expires?.getTime();
  return {
    url,
    name,
    value,
    secure,
    httpOnly,
    sameSite: SAME_SITE[sameSite?.toLowerCase() ?? ''] ?? 'unspecified',
    ...(domain && { domain }),
    ...(path?.startsWith('/') && { path }),
    ...(ends !== undefined && { expirationDate: Math.max(0, ends / 1000) }),
  };
}
