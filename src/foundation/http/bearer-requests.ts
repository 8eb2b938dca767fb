export type HttpFetch = (url: string, options?: RequestInit) => Promise<Response>;

export const REQUEST_TIMEOUT_MS = 15_000;

/** A request to the maker's API as a person. A redirect comes back as the answer: the token goes to nobody else. */
export function sendWithBearer(
  fetch: HttpFetch,
  method: string,
  url: string,
  accessToken: string,
  body?: unknown,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<Response> {
  return fetch(url, {
    method,
    headers: {
      ...bearerHeader(accessToken),
      ...(method === 'POST' && { 'Content-Type': 'application/json' }),
      Accept: 'application/json',
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    redirect: 'manual',
    signal: AbortSignal.timeout(timeoutMs),
  });
}

export function postJsonWithBearer(
  fetch: HttpFetch,
  url: string,
  accessToken: string,
  body?: unknown,
  timeoutMs?: number,
): Promise<Response> {
  return sendWithBearer(fetch, 'POST', url, accessToken, body, timeoutMs);
}

export const bearerHeader = (accessToken: string) => ({ Authorization: `Bearer ${accessToken}` });
