import { ReadFailure } from '../foundation/files/bounded-read.ts';
import { errorCode } from '../foundation/text/failures.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { digestOf } from './settings-digest.ts';

/** A folder's shared settings, and the person's own for that folder, whose values win. */
export const FOLDER_SETTINGS = '.larkpin/settings.json';
export const FOLDER_LOCAL_SETTINGS = '.larkpin/settings.local.json';
export const FOLDER_SETTINGS_FILES = [FOLDER_SETTINGS, FOLDER_LOCAL_SETTINGS] as const;

/** The person's own settings: the path below their home folder, and the name in every message. */
export const PERSON_SETTINGS = '.larkpin/settings.json';
export const PERSON_SETTINGS_SHOWN = '~/.larkpin/settings.json';
export const PERSON_SETTINGS_FILES = [[PERSON_SETTINGS, PERSON_SETTINGS_SHOWN]] as const;

/** Whose settings declare something. */
export type SettingsSource = 'person' | 'folder';

/** The settings in a file's text, null for a blank text, or why there are none. */
export function parsedSettings(text: string): { settings: Record<string, unknown> | null } | { why: string } {
  if (text.trim() === '') return { settings: null };
  try {
    const settings: unknown = JSON.parse(text);
    return isRecord(settings) ? { settings } : { why: 'is not a JSON object' };
  } catch {
    return { why: 'is not valid JSON' };
  }
}

export const isSettingsObject = (text: string) => 'settings' in parsedSettings(text);

export const settingsFileError = (subject: string, why: string) =>
  `${subject} ${why}, so its settings were not used.`;

/** Equal for two reads of one file that saw the same text. */
export const settingsVersion = (text: string) => digestOf(['settings-file', text]);
export const unreadVersion = (failure: unknown) => `unread:${errorCode(failure) ?? 'error'}`;
/** The version of a folder's file that was refused before it was read. */
export const REFUSED_VERSION = 'unread:unread';

/**
 * Whether the reader of hooks reports a failed read of the same file, so that the other readers stay silent. It
 * replaces malformed UTF-8, and may then find nothing wrong.
 */
export const hooksSayWhy = (failure: unknown) => {
  const replaced = malformedText(failure);
  return replaced === null || !isSettingsObject(replaced);
};

/** The text of a file that is not UTF-8, with the malformed bytes replaced; null for any other failure. */
export const malformedText = (failure: unknown) =>
  failure instanceof ReadFailure && failure.code === 'EILSEQ' ? (failure.text ?? '') : null;
