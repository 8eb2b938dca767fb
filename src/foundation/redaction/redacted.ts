/** What stands in place of everything that a log line or a crash report must not show. */
export const REDACTED = '[redacted]';
