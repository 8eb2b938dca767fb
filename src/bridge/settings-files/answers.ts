/*
 * Rebuilds the answers to settings requests into values of known shape before the page gets them.
 * Unknown members are left out, and an answer without `ok: true` becomes a refusal.
 */
import { entriesOf, firstUnits, membersOf } from '../plain-data.ts';
import {
  isRoot,
  jsonValue,
  SETTINGS_FILES_UNAVAILABLE,
  SETTINGS_SECTION_TOO_LARGE,
  SETTINGS_SECTIONS,
  type SettingsFileState,
  type SettingsFolder,
  type SettingsRefusal,
  type SettingsSections,
  type SettingsWriteResult,
} from './contract.ts';

const MAX_ERROR_CHARS = 2000;
const MAX_FOLDERS_READ = 10_000;

export function coerceSettingsFolders(value: unknown): SettingsFolder[] {
  // Anything but a list gives no folders, and a malformed entry is dropped without losing its
  // neighbours.
  return (entriesOf(value, MAX_FOLDERS_READ) ?? []).flatMap(entry => {
    const { root, name } = membersOf(entry, 'root', 'name') ?? {};
    return isRoot(root) && typeof name === 'string' ? [{ root, name }] : [];
  });
}

export function coerceSettingsFileState(value: unknown): SettingsFileState {
  const answer = membersOf(value, 'ok', 'error', 'shownAs', 'sections');
  if (answer?.ok !== true) return refusalOf(answer?.error);
  const given = membersOf(answer.sections, ...SETTINGS_SECTIONS) ?? {};
  const sections: SettingsSections = {};
  for (const section of SETTINGS_SECTIONS) {
    // A null section is left out like a missing one, so the page sees no difference between them.
    if (given[section] === undefined || given[section] === null) continue;
    const rebuilt = jsonValue(given[section]);
    // One section that cannot be copied refuses the whole file, including the sections already
    // rebuilt.
    if (rebuilt === undefined) return { ok: false, error: SETTINGS_SECTION_TOO_LARGE };
    sections[section] = rebuilt;
  }
  return { ok: true, shownAs: typeof answer.shownAs === 'string' ? answer.shownAs : '', sections };
}

export function coerceSettingsWriteResult(value: unknown): SettingsWriteResult {
  const answer = membersOf(value, 'ok', 'error');
  return answer?.ok === true ? { ok: true } : refusalOf(answer?.error);
}

function refusalOf(error: unknown): SettingsRefusal {
  // Empty or non-text errors get the general refusal, so a refusal always has words to show.
  return typeof error === 'string' && error !== ''
    ? { ok: false, error: firstUnits(error, MAX_ERROR_CHARS) }
    : SETTINGS_FILES_UNAVAILABLE;
}
