import { parseServerDate } from './server-date.ts';

export interface NumberFormatting {
  /** Exactly this many fraction digits. */
  fractionDigits?: number;
  /** At most this many, when no exact number is given. */
  maximumFractionDigits?: number;
}

const englishList = new Intl.ListFormat('en', { type: 'conjunction' });
const numberFormats = new Map<string, Intl.NumberFormat>();
let dateTime: Intl.DateTimeFormat | undefined;

/** The number in the system's own way of writing. */
export function formatNumber(
  value: number,
  { fractionDigits, maximumFractionDigits }: NumberFormatting = {},
) {
  const key = `${fractionDigits}/${maximumFractionDigits}`;
  let format = numberFormats.get(key);
  if (!format) {
    if (fractionDigits !== undefined) {
      format = new Intl.NumberFormat(undefined, {
        minimumFractionDigits: fractionDigits,
        maximumFractionDigits: fractionDigits,
      });
    } else if (maximumFractionDigits !== undefined) {
      format = new Intl.NumberFormat(undefined, { maximumFractionDigits });
    } else format = new Intl.NumberFormat();
    numberFormats.set(key, format);
  }
  return format.format(value);
}

/** "1 file", "2 files": singular exactly when the number reads as 1. */
export function countLabel(
  count: number,
  singular: string,
  plural = `${singular}s`,
  formatting: NumberFormatting = {},
): string {
  const shown = formatNumber(count, formatting);
  return `${shown} ${shown === formatNumber(1, formatting) ? singular : plural}`;
}

/** An English list, "a, b, and c"; past the limit the rest is counted: "a, b, and 2 more". */
export function formatList(items: readonly string[], { limit = items.length }: { limit?: number } = {}) {
  if (items.length <= limit) return englishList.format(items);
  return englishList.format([...items.slice(0, limit), `${formatNumber(items.length - limit)} more`]);
}

/** A value of the service as date and time, or the empty text. */
export function formatDateTime(value: unknown): string {
  const date = parseServerDate(value);
  if (!date) return '';
  dateTime ??= new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });
  return dateTime.format(date);
}
