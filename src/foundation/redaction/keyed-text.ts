import {
  BODY_KEYED_TEXT_RE,
  ENTRY_PAIR_NAME_TRAILER_RE,
  ENTRY_PAIR_TEXT_RE,
  ENTRY_PAIR_VALUE_FIRST_LEAD,
  ENTRY_TUPLE_TEXT_RE,
  HEADER_KEYED_TEXT_RE,
  SENSITIVE_KEYED_TEXT_RE,
} from './keyed-text-patterns.ts';
import { REDACTED } from './redacted.ts';
import { textCarriesSensitiveRoute } from './url-scrubbing.ts';

const GENERIC_VALUE_TAIL = /[^\r\n,;)}\]]+/y;
const HEADER_VALUE_TAIL = /[^\r\n]+/y;

const ESCAPED_QUOTED_VALUE = /\\"(?:\\.|[^"\\])*?\\"/y;
const QUOTED_VALUE = /"[^"\\]*(?:\\.[^"\\]*)*"/y;

/** Characters that one redaction may spend on bracketed values; the value it runs out in counts to the end. */
const MAX_COMPOSITE_SCAN_TOTAL = 200_000;

/** Hides the values of sensitive keys, headers and printed entries, and keeps the keys. */
export function scrubSensitiveKeyedText(text: string): string {
  let scrubbed = redactKeyedText(text, HEADER_KEYED_TEXT_RE, HEADER_VALUE_TAIL);
  scrubbed = redactKeyedText(scrubbed, SENSITIVE_KEYED_TEXT_RE);
  scrubbed = redactKeyedText(scrubbed, ENTRY_TUPLE_TEXT_RE);
  scrubbed = redactKeyedText(scrubbed, ENTRY_PAIR_TEXT_RE);
  return redactKeyedText(
    scrubbed,
    ENTRY_PAIR_VALUE_FIRST_LEAD,
    GENERIC_VALUE_TAIL,
    ENTRY_PAIR_NAME_TRAILER_RE,
  );
}

/** For texts of a sensitive route, where a printed body is content. */
export function scrubBodyText(text: string): string {
  return redactKeyedText(text, BODY_KEYED_TEXT_RE);
}

/** Whether a text names a secret at all, so that what was filled into its template may be one. */
export function messageMatchesSensitiveKey(text: string, routeIsSensitive = false): boolean {
  return (
    text.search(SENSITIVE_KEYED_TEXT_RE) !== -1 ||
    ((routeIsSensitive || textCarriesSensitiveRoute(text)) && text.search(BODY_KEYED_TEXT_RE) !== -1)
  );
}

/** Replaces every value behind a lead; with a trailer, only where that follows the value directly. */
export function redactKeyedText(
  text: string,
  lead: RegExp,
  tail = GENERIC_VALUE_TAIL,
  trailer?: RegExp,
): string {
  const scan = createValueScan(text, tail);
  let redacted = '';
  let copied = 0;
  lead.lastIndex = 0;
  for (let match = lead.exec(text); match; match = lead.exec(text)) {
    const start = lead.lastIndex;
    const end = scan.valueEnd(start);
    if (end === null || (trailer && !scan.isFollowedBy(trailer, end))) continue;
    const { quote = '"', gap = '' } = match.groups ?? {};
    const replacement = text.slice(start, end).includes('"') ? quote + REDACTED + quote : REDACTED;
    redacted += text.slice(copied, start - gap.length) + replacement;
    copied = end;
    lead.lastIndex = end;
  }
  return copied === 0 ? text : redacted + text.slice(copied);
}

/**
 * Finds the ends of values in one text. Values that a trailer refuses are looked into again, so the scan
 * remembers the last plain end and the refused ones: values inside a plain value end where it ends.
 */
function createValueScan(text: string, tail: RegExp) {
  const budget = { left: MAX_COMPOSITE_SCAN_TOTAL };
  let plain = { start: 0, end: 0 };
  const refusedEnds = new Set<number>();

  function valueEnd(start: number): number | null {
    return (
      balancedValueEnd(text, start, budget) ??
      escapedQuotedValueEnd(text, start) ??
      matchEnd(ESCAPED_QUOTED_VALUE, text, start) ??
      matchEnd(QUOTED_VALUE, text, start) ??
      plainValueEnd(start)
    );
  }

  function plainValueEnd(start: number): number | null {
    if (start >= plain.start && start < plain.end) return plain.end;
    const end = matchEnd(tail, text, start);
    if (end !== null) plain = { start, end };
    return end;
  }

  function isFollowedBy(trailer: RegExp, end: number): boolean {
    if (refusedEnds.has(end)) return false;
    if (matchEnd(trailer, text, end) !== null) return true;
    refusedEnds.add(end);
    return false;
  }

  return { valueEnd, isFollowedBy };
}

function matchEnd(sticky: RegExp, text: string, start: number): number | null {
  sticky.lastIndex = start;
  return sticky.test(text) ? sticky.lastIndex : null;
}

/** The end of a bracketed value whose brackets balance, also when it is printed over several lines. */
export function balancedValueEnd(
  text: string,
  start: number,
  budget = { left: MAX_COMPOSITE_SCAN_TOTAL },
): number | null {
  if (text[start] !== '{' && text[start] !== '[') return null;
  const closers: string[] = [];
  let inString = false;
  for (let index = start; index < text.length; index++) {
    if (budget.left-- <= 0) return text.length;
    const character = text[index];
    if (character === '\\') index = inString ? index + 1 : escapeEnd(text, index, budget);
    else if (character === '"') inString = !inString;
    else if (inString) continue;
    else if (character === '{') closers.push('}');
    else if (character === '[') closers.push(']');
    else if (character === '}' || character === ']') {
      if (closers.pop() !== character) return null;
      if (closers.length === 0) return index + 1;
    }
  }
  return null;
}

/** The last index of an escape outside of strings. An escaped quote opens a string of its own. */
function escapeEnd(text: string, start: number, budget: { left: number }): number {
  if (text[start + 1] !== '"') return start + 1;
  const stringEnd = escapedQuotedValueEnd(text, start);
  budget.left -= (stringEnd ?? text.length) - start;
  return stringEnd === null ? start + 1 : stringEnd - 1;
}

/** The end of a string printed inside a JSON string, past the quotes that are escaped in it once more. */
export function escapedQuotedValueEnd(text: string, start: number): number | null {
  if (!text.startsWith('\\"', start)) return null;
  for (let index = start + 2; index < text.length; index++) {
    const character = text[index];
    if (character === '\r' || character === '\n') return null;
    if (character !== '\\') continue;
    if (text[index + 1] === '"') return index + 2;
    // A backslash of the inner string takes along the quote or backslash behind it, which has one more itself.
    if (text[index + 1] === '\\') index += text[index + 2] === '\\' ? 3 : 1;
  }
  return null;
}
