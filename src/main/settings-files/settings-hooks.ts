import type { JsonValue } from '../../bridge/settings-files/contract.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { mapMembers, type SettingsObject } from './json-members.ts';

/** One entry of a hooks section. Nothing of it was checked: the section is as a file or a page wrote it. */
export interface SettingsHook {
  event: string;
  matcher: JsonValue;
  hook: JsonValue;
}

export function eachSettingsHook(section: JsonValue | undefined): SettingsHook[] {
  const hooks: SettingsHook[] = [];
  mapSettingsHooks(section ?? null, entry => {
    hooks.push(entry);
    return entry.hook;
  });
  return hooks;
}

/** Replaces each hook. What does not have the form of a hook list stays as it is. */
export function mapSettingsHooks(section: JsonValue, map: (entry: SettingsHook) => JsonValue): JsonValue {
  if (!isRecord(section)) return section;
  return mapMembers(section, (groups, event) => {
    if (!Array.isArray(groups)) return groups;
    return groups.map(group => {
      if (!isHookGroup(group)) return group;
      const { matcher = '', hooks } = group;
      return { ...group, hooks: hooks.map(hook => map({ event, matcher, hook })) };
    });
  });
}

const isHookGroup = (group: JsonValue): group is SettingsObject & { hooks: JsonValue[] } =>
  isRecord(group) && Array.isArray(group.hooks);

/** Replaces the URLs and headers in a hook, or in any part of a hooks section, however deep they stand. */
export function mapHookSecrets(
  value: JsonValue,
  secrets: Record<'url' | 'headers', (value: JsonValue) => JsonValue>,
): JsonValue {
  if (Array.isArray(value)) return value.map(item => mapHookSecrets(item, secrets));
  if (!isRecord(value)) return value;
  return mapMembers(value, (member, name) =>
    name === 'url' || name === 'headers' ? secrets[name](member) : mapHookSecrets(member, secrets),
  );
}
