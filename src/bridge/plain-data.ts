import { endsOnHighSurrogate } from '../foundation/text/text.ts';

/**
 * Reading records and lists that crossed between a page and the main process. Each member is read once, so a
 * getter or a proxy cannot show a guard one value and hand on another, and one that throws reads as no data.
 */

/** The named own members of a record, or null for anything that is not a record. */
export function membersOf<Name extends string>(
  value: unknown,
  ...names: Name[]
): Partial<Record<Name, unknown>> | null {
  if (typeof value !== 'object' || value === null) return null;
  try {
    if (Array.isArray(value)) return null;
    const members: Partial<Record<Name, unknown>> = Object.create(null);
    for (const name of names) {
      if (Object.hasOwn(value, name)) members[name] = (value as Record<Name, unknown>)[name];
    }
    return members;
  } catch {
    return null;
  }
}

/** Items looked at for the few that a list may hold; a page that gives more has a fault of its own. */
export const MAX_ITEMS_READ = 1000;

/**
 * The list's first entries in a list of our own, or null for anything that is not a list. The most is never
 * left out: a list of four billion holes costs its sender nothing.
 */
export function entriesOf(value: unknown, most: number): unknown[] | null {
  try {
    if (!Array.isArray(value)) return null;
    return Array.from({ length: Math.min(value.length, most) }, (_, index): unknown => value[index]);
  } catch {
    return null;
  }
}

/** Every entry rebuilt, or null when one of them cannot be. */
export function allRebuilt<T>(entries: unknown[], rebuild: (entry: unknown) => T | null): T[] | null {
  const rebuilt: T[] = [];
  for (const entry of entries) {
    const one = rebuild(entry);
    if (one === null) return null;
    rebuilt.push(one);
  }
  return rebuilt;
}

/** At most so many UTF-16 units of the text, never half a surrogate pair. */
export function firstUnits(text: string, most: number): string {
  if (text.length <= most) return text;
  return text.slice(0, endsOnHighSurrogate(text, most) ? most - 1 : most);
}

/** Half a character, which no path, file or service can keep: it would name or save something else. */
export function hasHalfCharacter(text: string): boolean {
  return /\p{Cs}/u.test(text);
}

/** The text with every half character as U+FFFD. */
export function wellFormed(text: string): string {
  return text.replace(/\p{Cs}/gu, '\ufffd');
}

export function isOneOf<T extends string>(values: readonly T[], value: unknown): value is T {
  return (values as readonly unknown[]).includes(value);
}
