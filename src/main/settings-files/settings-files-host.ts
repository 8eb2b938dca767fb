import type { TrustKind } from '../../bridge/folder-trust/contract.ts';
import {
  type JsonValue,
  MAX_SECTION_JSON_CHARS,
  SETTINGS_SECTION_TOO_LARGE,
  SETTINGS_SECTIONS,
  type SettingsFileState,
  type SettingsRead,
  type SettingsRefusal,
  type SettingsSection,
  type SettingsSections,
  type SettingsWrite,
  type SettingsWriteResult,
} from '../../bridge/settings-files/contract.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { changesToConfirm } from './changes-in-words.ts';
import { memberOf } from './json-members.ts';
import { redactedSection, restoredSection } from './kept-values.ts';
import { readSettingsSections, settingsFileOf, writeSettingsSection } from './settings-file.ts';
import type { SettingsAsker } from './settings-pages.ts';

const TOO_LONG: SettingsRefusal = {
  ok: false,
  error: 'Not saved: the change is too long to show whole for you to confirm.',
};
const NOT_CONFIRMED: SettingsRefusal = { ok: false, error: 'Not saved: the change was not confirmed.' };

/** The kind of trust under which a folder's section acts. */
const TRUST_KIND: Record<SettingsSection, TrustKind> = {
  hooks: 'hooks',
  env: 'hooks',
  mcpServers: 'mcp',
  lspServers: 'lsp',
  permissions: 'permissions',
};

export interface SettingsFilesDeps {
  /** The home folder of the account that the app runs under. */
  home: string;
  askerOf(owner: number): SettingsAsker;
  /** For the window's person: the step that lets their trust in the folder follow a save, or null. */
  beforeReviewedSave(owner: number, root: string, kind: TrustKind): Promise<(() => Promise<void>) | null>;
}

/** The settings files as a page edits them: without their secrets, and with the person's consent to what is new. */
export function createSettingsFilesHost({ home, askerOf, beforeReviewedSave }: SettingsFilesDeps) {
  return {
    async read(file: SettingsRead): Promise<SettingsFileState> {
      const state = await readSettingsSections(file, home);
      if (!state.ok) return state;
      const sections: SettingsSections = {};
      for (const section of SETTINGS_SECTIONS) {
        const value = state.sections[section];
        if (value === undefined) continue;
        const shown = redactedSection(section, value);
        if (JSON.stringify(shown).length > MAX_SECTION_JSON_CHARS) {
          return { ok: false, error: SETTINGS_SECTION_TOO_LARGE };
        }
        sections[section] = shown;
      }
      return { ...state, sections };
    },

    async write(owner: number, wish: SettingsWrite): Promise<SettingsWriteResult> {
      const { target, root, section } = wish;
      // Taken now: the save may wait for another one, and for the person.
      const asker = askerOf(owner);
      let letTrustFollow = async () => {};

      const result = await writeSettingsSection(wish, home, async (stored, sent) => {
        const restored = restoredSection(section, sent, stored);
        if (!restored.ok) return restored;
        const { lines, tooLong } = changesToConfirm(section, stored, restored.value);
        if (tooLong) return TOO_LONG;
        const { shownAs } = settingsFileOf(target);
        if (lines.length > 0 && !(asker.hadGesture && (await asker.confirm(shownAs, lines)))) {
          return NOT_CONFIRMED;
        }
        if (root !== null && !(await uncoversShared(wish, home, stored, restored.value))) {
          const step = await beforeReviewedSave(owner, root, TRUST_KIND[section]).catch(() => null);
          letTrustFollow = step ?? letTrustFollow;
        }
        return restored;
      });
      if (result.ok) await letTrustFollow().catch(() => {});
      return result;
    },
  };
}

export type SettingsFilesHost = ReturnType<typeof createSettingsFilesHost>;

/** Sections whose entries in a folder's local file stand before those of the same name in its shared file. */
const MERGED_BY_NAME: readonly SettingsSection[] = ['env', 'mcpServers', 'lspServers'];

/** An entry that leaves the local file may let the shared file's act, which this save did not show to the person. */
async function uncoversShared(
  { target, root, section }: SettingsWrite,
  home: string,
  stored: JsonValue | undefined,
  next: JsonValue,
): Promise<boolean> {
  if (target !== 'project-local' || !MERGED_BY_NAME.includes(section) || !isRecord(stored)) return false;
  const gone = Object.keys(stored).filter(name => memberOf(next, name) === undefined);
  if (gone.length === 0) return false;
  const shared = await readSettingsSections({ target: 'project', root }, home);
  return !shared.ok || gone.some(name => memberOf(shared.sections[section], name) !== undefined);
}
