import { isRecord } from './value-guards.ts';

/**
 * Compact JSON with the members of every object in sorted order, so that equal values give equal texts and digests.
 * The empty text for a value that has no JSON form.
 */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(value, (_, member) => (isRecord(member) ? withSortedMembers(member) : member)) ?? '';
}

/** The same JSON text in ASCII, as Python writes it. */
export function toPythonAscii(json: string): string {
  return json.replace(/[\x7f-\uffff]/g, unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`);
}

/** The engine puts names that are array indices first. */
function withSortedMembers(record: Record<string, unknown>): Record<string, unknown> {
  // Without a prototype, a member named "__proto__" is a member like any other and stays in the digest.
  const sorted: Record<string, unknown> = Object.create(null);
  for (const name of Object.keys(record).sort()) sorted[name] = record[name];
  return sorted;
}
