const SERVER_DATETIME = /^(\d{4}-\d\d-\d\d)[t ](\d\d:\d\d(?::\d\d)?)(?:\.(\d+))?(z|[+-]\d\d:?\d\d)?$/i;
const DATE_ONLY = /^(\d{4})-(\d\d)-(\d\d)$/;

/** The instant of a value that came from the service, or null. A date and time without a zone is UTC. */
export function parseServerDate(value: unknown): Date | null {
  const date = typeof value === 'string' ? readText(value) : readOther(value);
  return date && !Number.isNaN(date.getTime()) ? date : null;
}

/** Midnight here on a calendar day, null for a day that does not exist, undefined for any other text. */
export function parseCalendarDate(text: string): Date | null | undefined {
  const [, year, month, day] = (DATE_ONLY.exec(text) ?? []).map(Number);
  if (year === undefined || month === undefined || day === undefined) return undefined;
  const midnight = new Date(2000, 0, 1);
  // The constructor would read the years 0 to 99 as 1900 to 1999.
  midnight.setFullYear(year, month - 1, day);
  return midnight.getMonth() === month - 1 && midnight.getDate() === day ? midnight : null;
}

function readText(text: string): Date | null {
  const calendarDay = parseCalendarDate(text);
  if (calendarDay !== undefined) return calendarDay;
  const [, day, clock, fraction = '', zone = 'Z'] = SERVER_DATETIME.exec(text.trim()) ?? [];
  if (!day || !clock) return new Date(text.trim());
  const seconds = clock.length === 5 ? ':00' : '';
  const milliseconds = fraction.slice(0, 3).padEnd(3, '0');
  const offset = zone.toUpperCase().replace(/^(...)(\d\d)$/, '$1:$2');
  return new Date(`${day}T${clock}${seconds}.${milliseconds}${offset}`);
}

function readOther(value: unknown): Date | null {
  if (value instanceof Date) return value;
  return typeof value === 'number' ? new Date(value) : null;
}
