/** A longer wait is no answer of a service in trouble, but of something broken on the way. */
const MAX_CREDIBLE_RETRY_AFTER_SECONDS = 86_400;

/** How long the service asks to be left alone, in whole seconds, or null when it does not say so credibly. */
export function readRetryAfterSeconds(answer: {
  headers: { get(name: string): string | null };
}): number | null {
  const text = answer.headers.get('Retry-After')?.trim() ?? '';
  const seconds = /^\d+$/.test(text) ? Number(text) : 0;
  return seconds > 0 && seconds <= MAX_CREDIBLE_RETRY_AFTER_SECONDS ? seconds : null;
}
