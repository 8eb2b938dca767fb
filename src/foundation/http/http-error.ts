import { isPositiveSafeInteger, isRecord } from '../text/value-guards.ts';

/** What a failed call to the service may carry. Readers take any value and trust no field. */
export interface HttpFailure {
  status?: number;
  /** The decoded response body. */
  payload?: unknown;
  /** The service's Retry-After, in whole seconds. */
  retryAfterSeconds?: number;
}

export function httpStatus(error: unknown): number | null {
  const status = fieldOf(error, 'status');
  return Number.isInteger(status) && (status as number) >= 100 && (status as number) <= 599
    ? (status as number)
    : null;
}

/** The places where the service puts its error record, in the order in which they count. */
export function envelopeNodes(error: unknown): Record<string, unknown>[] {
  const payload = fieldOf(error, 'payload');
  return [fieldOf(payload, 'error'), fieldOf(fieldOf(payload, 'detail'), 'error')].filter(isRecord);
}

export function errorEnvelope(error: unknown): Record<string, unknown> | null {
  return envelopeNodes(error)[0] ?? null;
}

export function errorDetails(error: unknown): Record<string, unknown> | null {
  const details = errorEnvelope(error)?.details;
  return isRecord(details) ? details : null;
}

export function isNotFound(error: unknown): boolean {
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

/** The person or the address has used up the requests of a time window. */
export function isRequestBudgetSpent(error: unknown): boolean {
  const reason = errorDetails(error)?.reason;
  return (
    httpStatus(error) === 429 && typeof reason === 'string' && /^per_(?:user|ip)_[a-z_]+_window$/.test(reason)
  );
}

export function retryAfterSecondsOf(error: unknown): number | null {
  const seconds = fieldOf(error, 'retryAfterSeconds');
  return isPositiveSafeInteger(seconds) ? seconds : null;
}

export function isDeadlineFailure(error: unknown): boolean {
  return fieldOf(error, 'name') === 'TimeoutError';
}

function fieldOf(value: unknown, field: string): unknown {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[field] : undefined;
}
