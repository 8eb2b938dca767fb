import { MAX_FOLDER_ROOT_CHARS } from '../files/contract.ts';
import { hasHalfCharacter, isOneOf } from '../plain-data.ts';

/** The page's editor of the person's and the folders' own settings files, one section at a time. */
export const SETTINGS_FILES_CHANNELS = {
  folders: 'corvanta:settings-files:folders',
  read: 'corvanta:settings-files:read',
  write: 'corvanta:settings-files:write',
} as const;

export const SETTINGS_TARGETS = ['person', 'project', 'project-local'] as const;
export type SettingsTarget = (typeof SETTINGS_TARGETS)[number];

/** In the order in which the editor shows them. */
export const SETTINGS_SECTIONS = ['hooks', 'mcpServers', 'lspServers', 'permissions', 'env'] as const;
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

export type JsonValue = null | boolean | number | string | JsonValue[] | { [key: string]: JsonValue };
export type SettingsSections = Partial<Record<SettingsSection, JsonValue>>;

export interface SettingsFolder {
  root: string;
  name: string;
}

export interface SettingsRefusal {
  ok: false;
  error: string;
}

export type SettingsFileState = { ok: true; shownAs: string; sections: SettingsSections } | SettingsRefusal;
export type SettingsWriteResult = { ok: true } | SettingsRefusal;

export interface SettingsRead {
  target: SettingsTarget;
  /** Null for the person's own file. */
  root: string | null;
}

export interface SettingsWrite extends SettingsRead {
  section: SettingsSection;
  /** Null deletes the section. */
  value: JsonValue;
}

/** Stands in the page for a value that is kept back. */
export const KEPT_SECRET = { set: true } as const;

/** The largest JSON text of one section that crosses, in UTF-16 units. */
export const MAX_SECTION_JSON_CHARS = 262_144;

export const SETTINGS_FILES_UNAVAILABLE: SettingsRefusal = {
  ok: false,
  error: 'Settings files are not available here.',
};

export const SETTINGS_SECTION_TOO_LARGE =
  'A section of this file is too large to show here, so it cannot be edited here.';

/** Control characters pass: the main process found these folders, whatever their names. */
export function isRoot(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length > 0 &&
    value.length <= MAX_FOLDER_ROOT_CHARS &&
    !value.includes('\0') &&
    !hasHalfCharacter(value)
  );
}

export function rebuildSettingsRead(target: unknown, root: unknown): SettingsRead | null {
  if (!isOneOf(SETTINGS_TARGETS, target)) return null;
  if (target === 'person') return { target, root: null };
  return isRoot(root) ? { target, root } : null;
}

export function rebuildSettingsWrite(
  target: unknown,
  root: unknown,
  section: unknown,
  rawValue: unknown,
): SettingsWrite | null {
  const file = rebuildSettingsRead(target, root);
  if (!file || !isOneOf(SETTINGS_SECTIONS, section)) return null;
  const value = jsonValue(rawValue);
  return value === undefined ? null : { ...file, section, value };
}

/**
 * A copy made of plain JSON data, or undefined for what has none or too much of it. Only null itself gives
 * null: a value that merely serializes to it must not delete a section.
 */
export function jsonValue(value: unknown): JsonValue | undefined {
  if (value === null) return null;
  try {
    const text = jsonWithinLimit(value);
    if (text === undefined || text === 'null' || text.length > MAX_SECTION_JSON_CHARS) return undefined;
    return JSON.parse(withoutLoneSurrogates(text), withoutPrototypeMember);
  } catch {
    return undefined;
  }
}

/** Given up once it must be too long: a few lists that hold each other twice make a text without an end. */
function jsonWithinLimit(value: unknown): string | undefined {
  let room = MAX_SECTION_JSON_CHARS;
  return JSON.stringify(value, (_, member: unknown) => {
    room -= typeof member === 'string' ? member.length : 1;
    if (room < 0) throw new RangeError('too long');
    return member;
  });
}

/** Half a character is written as an escape; read back, it could not be saved as it stands. */
function withoutLoneSurrogates(json: string): string {
  if (!json.includes('\\ud')) return json;
  return json.replace(/\\(?:ud[89a-f]..|.)/g, escaped => (escaped.length > 2 ? '\ufffd' : escaped));
}

/** A member of this name would become the prototype of whatever it is assigned to. */
function withoutPrototypeMember(key: string, value: JsonValue): JsonValue | undefined {
  return key === '__proto__' ? undefined : value;
}
