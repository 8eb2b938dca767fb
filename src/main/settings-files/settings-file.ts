import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { MAX_SETTINGS_FILE_BYTES } from '../../bridge/folder-trust/contract.ts';
import {
  type JsonValue,
  SETTINGS_SECTIONS,
  type SettingsFileState,
  type SettingsRead,
  type SettingsRefusal,
  type SettingsSection,
  type SettingsSections,
  type SettingsTarget,
  type SettingsWrite,
  type SettingsWriteResult,
} from '../../bridge/settings-files/contract.ts';
import { oneAtATime } from '../../foundation/async/one-at-a-time.ts';
import { replaceAtomically } from '../../foundation/files/atomic-write.ts';
import { boundedReadFailure, readBoundedFile } from '../../foundation/files/bounded-read.ts';
import { realOf } from '../../foundation/paths/local-real-path.ts';
import { failureMessage } from '../../foundation/text/failures.ts';
import { utf8Length } from '../../foundation/text/text.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { resolveInGrant } from '../../policy/path-verdict.ts';
import {
  FOLDER_LOCAL_SETTINGS,
  FOLDER_SETTINGS,
  PERSON_SETTINGS,
  PERSON_SETTINGS_SHOWN,
} from '../../settings/settings-files.ts';
import type { SettingsObject } from './json-members.ts';
import { ensureLocalSettingsIgnored, LOCAL_SETTINGS_GITIGNORE } from './local-settings-gitignore.ts';
import { sectionRefusal } from './section-refusal.ts';
import { SETTINGS_SCHEMA_URL } from './settings-schema.ts';

const SETTINGS_FILES: Record<SettingsTarget, { path: string; shownAs: string }> = {
  person: { path: PERSON_SETTINGS, shownAs: PERSON_SETTINGS_SHOWN },
  project: { path: FOLDER_SETTINGS, shownAs: FOLDER_SETTINGS },
  'project-local': { path: FOLDER_LOCAL_SETTINGS, shownAs: FOLDER_LOCAL_SETTINGS },
};

/** The file's path below the home folder or the shared folder, and its name in every message. */
export const settingsFileOf = (target: SettingsTarget) => SETTINGS_FILES[target];

/**
 * Turns the value that was asked for into the one to store, or refuses it. `withheld` names the server entries that go
 * back as the file holds them, although nobody could read them.
 */
export type Prepare = (stored: JsonValue | undefined, asked: JsonValue) => Promise<Prepared>;
export type Prepared = { ok: true; value: JsonValue; withheld?: readonly string[] } | SettingsRefusal;

const storeAsAsked: Prepare = async (_, value) => ({ ok: true, value });

// ── Reading ─────────────────────────────────────────────────────────────────────────────────────────────

/** The file itself, behind every link on the way; a folder's lies inside the folder. */
export async function locate(
  { target, root }: SettingsRead,
  home: string,
): Promise<{ ok: true; file: string } | SettingsRefusal> {
  const { path } = settingsFileOf(target);
  if (target === 'person') return { ok: true, file: realOf(join(home, path)) ?? join(home, path) };
  if (root === null) return refused('Choose a folder first.');
  const verdict = await resolveInGrant(root, path, 'write');
  return verdict.ok ? { ok: true, file: verdict.absolute } : refused(verdict.error);
}

interface CurrentObject {
  ok: true;
  value: SettingsObject;
  /** As it stands in the file; null when there is none. */
  text: string | null;
}

export async function currentObject(file: string, shownAs: string): Promise<CurrentObject | SettingsRefusal> {
  try {
    const { text } = await readBoundedFile(file, MAX_SETTINGS_FILE_BYTES, { strictUtf8: true });
    const value = objectIn(text);
    if (value) return { ok: true, value, text };
    return refused(`${shownAs} is not a JSON object, so Larkpin will not change it. Fix it by hand first.`);
  } catch (failure) {
    const why = boundedReadFailure(failure, MAX_SETTINGS_FILE_BYTES);
    return why === null ? { ok: true, value: {}, text: null } : refused(`${shownAs} ${why}.`);
  }
}

export async function readSettingsSections(place: SettingsRead, home: string): Promise<SettingsFileState> {
  const { shownAs } = settingsFileOf(place.target);
  const located = await locate(place, home);
  if (!located.ok) return located;
  const current = await currentObject(located.file, shownAs);
  if (!current.ok) return current;
  const sections: SettingsSections = {};
  for (const section of SETTINGS_SECTIONS) {
    const value = current.value[section];
    if (value !== undefined) sections[section] = value;
  }
  return { ok: true, shownAs, sections };
}

// ── Writing ─────────────────────────────────────────────────────────────────────────────────────────────

/** Per file, since each write reads the whole file and writes it back. */
const writes = oneAtATime();

export async function writeSettingsSection(
  wish: SettingsWrite,
  home: string,
  prepare = storeAsAsked,
): Promise<SettingsWriteResult> {
  const located = await locate(wish, home);
  if (!located.ok) return located;
  return writes(located.file, () =>
    write(wish, home, located.file, prepare).catch(failure =>
      refused(failureMessage(failure, '') || `${settingsFileOf(wish.target).shownAs} could not be saved.`),
    ),
  );
}

async function write(
  wish: SettingsWrite,
  home: string,
  file: string,
  prepare: Prepare,
): Promise<SettingsWriteResult> {
  const { target, root, section } = wish;
  const { shownAs } = settingsFileOf(target);
  const before = await currentObject(file, shownAs);
  if (!before.ok) return before;
  if (before.text !== null && losesNumbers(before.text)) {
    return refused(
      `${shownAs} holds a number that would not stay exact, so nothing was saved. Change the file by hand.`,
    );
  }
  const prepared = await prepare(before.value[section], wish.value);
  if (!prepared.ok) return prepared;

  /** The person may have read a question for minutes, and other programs write here too. */
  const refuseChange = async () => {
    const now = await currentObject(file, shownAs);
    if (!now.ok) throw new Error(now.error);
    if (JSON.stringify(now.value) !== JSON.stringify(before.value)) {
      throw new Error(`${shownAs} changed while this was saved, so nothing was saved. Try again.`);
    }
  };
  await refuseChange();

  const next = withSection(before, section, prepared.value);
  // What changes nothing leaves the file as its owner laid it out.
  const { text: oldText } = before;
  const isSame = oldText !== null && JSON.stringify(next) === JSON.stringify(before.value);
  const text = isSame ? oldText : fileText(next);
  if (utf8Length(text) > MAX_SETTINGS_FILE_BYTES) {
    return refused(`${shownAs} would be larger than ${MAX_SETTINGS_FILE_BYTES} bytes, so nothing was saved.`);
  }
  const judged = fileText(withStandIns(next, section, prepared.withheld ?? []));
  const refusal = sectionRefusal(section, judged, shownAs, target);
  if (refusal !== null) return refused(refusal);
  if (isSame) return { ok: true };

  if (target === 'project-local' && root !== null && !(await ensureLocalSettingsIgnored(root)).ok) {
    return refused(
      `${LOCAL_SETTINGS_GITIGNORE} could not be updated, so ${shownAs} was not saved where it could be committed.`,
    );
  }
  // The person's own file may hold their keys; a folder's is read by whoever reads the folder.
  await mkdir(dirname(file), { recursive: true, mode: target === 'person' ? 0o700 : 0o777 });
  await replaceAtomically(file, text, async () => {
    const again = await locate(wish, home);
    if (!again.ok || again.file !== file) throw new Error(`${shownAs} moved while it was saved.`);
    await refuseChange();
  });
  return { ok: true };
}

function withSection(
  { value, text }: CurrentObject,
  section: SettingsSection,
  wanted: JsonValue,
): SettingsObject {
  const next: SettingsObject = text === null ? { $schema: SETTINGS_SCHEMA_URL } : { ...value };
  if (wanted === null) delete next[section];
  else next[section] = wanted;
  return next;
}

const fileText = (settings: SettingsObject) => `${JSON.stringify(settings, null, 2)}\n`;

/** What the readers accept in the place of an entry that they may refuse, and that goes back as it was. */
const WITHHELD_STAND_INS: Partial<Record<SettingsSection, SettingsObject>> = {
  mcpServers: { command: 'withheld' },
  lspServers: { command: 'withheld', extensions: ['.withheld'] },
};

function withStandIns(settings: SettingsObject, section: SettingsSection, withheld: readonly string[]) {
  const standIn = WITHHELD_STAND_INS[section];
  const entries = settings[section];
  if (standIn === undefined || !isRecord(entries) || withheld.length === 0) return settings;
  const standIns = Object.fromEntries(withheld.map(name => [name, standIn]));
  return { ...settings, [section]: { ...entries, ...standIns } };
}

function objectIn(text: string): SettingsObject | null {
  try {
    const value: JsonValue = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** Whether a number of a JSON text becomes another one when the text is parsed and written again. */
function losesNumbers(text: string): boolean {
  const tokens = text.match(/"(?:[^"\\]+|\\.)*"|-?\d[\d.eE+-]*/g) ?? [];
  return tokens.some(token => {
    if (token.startsWith('"')) return false;
    const read = Number(token);
    return !Number.isFinite(read) || (/^-?\d+$/.test(token) && BigInt(token) !== BigInt(read));
  });
}

const refused = (error: string): SettingsRefusal => ({ ok: false, error });
