import type { JsonValue } from '../../bridge/settings-files/contract.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

export type SettingsObject = { [key: string]: JsonValue };

/** The record's own member: names come from files and pages. */
export function memberOf(value: JsonValue | undefined, name: string): JsonValue | undefined {
  return isRecord(value) && Object.hasOwn(value, name) ? value[name] : undefined;
}

export function mapMembers(
  record: SettingsObject,
  map: (value: JsonValue, name: string) => JsonValue,
): SettingsObject {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, map(value, name)]));
}

/** The same, and undefined as soon as one member has no value. */
export function mapMembersOrNone(
  record: SettingsObject,
  map: (value: JsonValue, name: string) => JsonValue | undefined,
): SettingsObject | undefined {
  const members: [string, JsonValue][] = [];
  for (const [name, value] of Object.entries(record)) {
    const mapped = map(value, name);
    if (mapped === undefined) return undefined;
    members.push([name, mapped]);
  }
  return Object.fromEntries(members);
}
