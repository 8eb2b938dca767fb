function httpStatus(error: unknown): number | null {
  const status = fieldOf(error, 'status');
  return Number.isInteger(status) && (status as number) >= 100 && (status as number) <= 599
    ? (status as number)
    : null;
}

function isNotFound(error: unknown): boolean {
  const status = httpStatus(error);
  if (status !== null) return status === 404;
  const message = fieldOf(error, 'message');
  return typeof message === 'string' && /not found/i.test(message);
}

export function isRetryableStatus(status: number): boolean {
  return status === 408 || status === 429 || status >= 500;
}

/** Without a status the service was not reached, which may pass. */
export function isRetryable(error: unknown): boolean {
  const status = httpStatus(error);
  return status === null ? !isNotFound(error) : status < 400 || isRetryableStatus(status);
}

export function isDeadlineFailure(error: unknown): boolean {
  return fieldOf(error, 'name') === 'TimeoutError';
}

function fieldOf(value: unknown, field: string): unknown {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[field] : undefined;
}
