/*
 * Lets the person pick a settings file and edit it section by section as JSON. The list of files
 * is built anew whenever the grants change, while the editors are replaced only when another file
 * is shown, so unsaved text survives a change of folders. Reading and writing go through the
 * desktop app, and each section is saved by itself.
 */
import {
  SETTINGS_SECTIONS,
  type SettingsFolder,
  type SettingsSection,
  type SettingsSections,
  type SettingsTarget,
} from '../../src/bridge/settings-files/contract.ts';
import { actionButton, el, fill } from './dom.ts';
import type { Workspace } from './workspace.ts';

const SECTION_TITLES: Record<SettingsSection, string> = {
  hooks: 'Hooks',
  mcpServers: 'MCP servers',
  lspServers: 'Language servers',
  permissions: 'Permissions',
  env: 'Variables',
};

/**
 * A file is known by its target and root together. The person's own file belongs to no folder and
 * has null as its root.
 */
interface SettingsFile {
  label: string;
  target: SettingsTarget;
  root: string | null;
}

/** The editor of the settings files: the person's own, and two in every folder that this window uses. */
export function createSettingsPanel({ desktop, grants }: Workspace): HTMLElement {
  const picker = el('select', { 'aria-label': 'Settings file' });
  const sections = el('div', {});
  // In the same order as the options of the picker, whose selected index points straight into this
  // list.
  let files: SettingsFile[] = [];
  // Compared by target and root and not as an object, because the list is filled with new objects
  // each time.
  let shown: SettingsFile | null = null;

  picker.onchange = () => void showFile(files[picker.selectedIndex]!);
  grants.follow(() => void showFiles());
  return el('section', { class: 'page' }, el('h1', {}, 'Settings files'), picker, sections);

  async function showFiles(): Promise<void> {
    files = [
      { label: 'Your own settings', target: 'person', root: null },
      ...(await desktop.settingsFiles.folders()).flatMap(filesOf),
    ];
    fill(
      picker,
      files.map(({ label }) => el('option', {}, label)),
    );
    // The file that is being edited stays as it is while folders come and go.
    const chosen = files.findIndex(({ target, root }) => target === shown?.target && root === shown.root);
    // Nothing was shown yet, or the folder of the shown file is gone. The person's own file is
    // always first and takes its place.
    if (chosen < 0) return showFile(files[0]!);
    picker.selectedIndex = chosen;
  }

  async function showFile(file: SettingsFile): Promise<void> {
    // Noted before the file is read, so a new list that is built meanwhile already keeps this
    // choice.
    shown = file;
    const state = await desktop.settingsFiles.read(file.target, file.root);
    // Without a readable file there are no editors, so nothing can be saved over it from here.
    if (!state.ok) return fill(sections, el('p', { class: 'refusal' }, state.error));
    fill(
      sections,
      el('p', { class: 'soft' }, state.shownAs),
      SETTINGS_SECTIONS.map(section => sectionEditor(file, section, state.sections)),
    );
  }

  function sectionEditor(
    { target, root }: SettingsFile,
    section: SettingsSection,
    values: SettingsSections,
  ): HTMLElement {
    const value = values[section];
    const text = value === undefined ? '' : JSON.stringify(value, null, 2);
    const editor = el('textarea', {
      value: text,
      rows: Math.min(16, text.split('\n').length + 1),
      spellcheck: false,
      placeholder: 'Nothing is set. Write JSON here.',
      'aria-label': SECTION_TITLES[section],
    });
    const result = el('span', { role: 'status' });
    const save = actionButton('Save', async () => {
      // Cleared first, so that an earlier "Saved." does not stand there while the new attempt
      // runs.
      result.textContent = '';
      result.textContent = await write();
    });
    return el(
      'section',
      { class: 'card', 'data-section': section },
      el('h2', {}, SECTION_TITLES[section]),
      editor,
      text.includes('"set": true') &&
        el('small', {}, 'Secrets do not show here. One that reads { "set": true } stays as it is.'),
      el('div', { class: 'options' }, save, result),
    );

    // Gives the sentence to show, for success and failure alike. Text that is not JSON never
    // reaches the app.
    async function write(): Promise<string> {
      let edited: unknown;
      try {
        // An emptied editor sends null, which is not the same as writing {} into it.
        edited = editor.value.trim() === '' ? null : JSON.parse(editor.value);
      } catch (error) {
        return `This is not valid JSON: ${(error as Error).message}`;
      }
      const answer = await desktop.settingsFiles.write(target, root, section, edited);
      return answer.ok ? 'Saved.' : answer.error;
    }
  }
}

/**
 * Both files of a folder share its root and differ only in the target.
 */
function filesOf({ root, name }: SettingsFolder): SettingsFile[] {
  return [
    { label: `${name}: shared settings`, target: 'project', root },
    { label: `${name}: your settings there`, target: 'project-local', root },
  ];
}
