import { visibleText } from '../bridge/visible-text.ts';
import { redactAddresses } from '../foundation/redaction/email-addresses.ts';
import {
  DIAGNOSTIC_MAX_LENGTH,
  scrubDiagnostic,
  truncateDiagnostic,
} from '../foundation/redaction/redact-diagnostic.ts';

export type Log = (text: string) => void;

/**
 * Writes one line of the main process's log. `wording` is the line's own and written as it is; everything from
 * outside (an error's message, a URL, a path, a program's output) goes into `outside`, raw: it is redacted here.
 */
export function logWarning(wording: string, outside = '', max = DIAGNOSTIC_MAX_LENGTH): void {
  console.warn(logLine(wording, outside, max));
}

export function logError(wording: string, outside = '', max = DIAGNOSTIC_MAX_LENGTH): void {
  console.error(logLine(wording, outside, max));
}

/**
 * The log of a component whose messages mix its wording with text from outside: each is redacted whole. `area`
 * is the word behind the prefix, as in "[desktop] kavro: …".
 */
export function createLog({ area, max }: { area?: string; max?: number } = {}): Log {
  return text => logWarning(area ? `${area}: ` : '', text, max);
}

export function logLine(wording: string, outside: string, max = DIAGNOSTIC_MAX_LENGTH): string {
  return `[desktop] ${wording}${redactForLog(outside, max)}`;
}

/**
 * Unlike a dialog, the log is read by others than the person it is about, so e-mail addresses go too (also with
 * their "@" encoded), and they go before the cut, which could halve one.
 */
function redactForLog(text: string, max: number): string {
  const scrubbed = scrubDiagnostic(text).replace(/%(?:25)*40/g, '@');
  return truncateDiagnostic(withinItsLine(redactAddresses(scrubbed)), max);
}

/** A file's name or a program's output must neither pass for a line of the log nor steer the terminal it shows in. */
function withinItsLine(text: string): string {
  return visibleText(text.replace(/\r\n?/g, '\n')).replaceAll('\n', '\n    ');
}
