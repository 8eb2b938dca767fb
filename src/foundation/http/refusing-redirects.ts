/** The same HTTP client, for requests that carry what only their first receiver may see: a redirect fails them. */
export function refusingRedirects<Options extends object, Answer>(
  fetch: (url: string, options: Options & { redirect: 'error' }) => Promise<Answer>,
) {
  return (url: string, options: Options): Promise<Answer> => fetch(url, { ...options, redirect: 'error' });
}
