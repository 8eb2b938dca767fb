/*
 * Lets a person browse folders and choose paths in a dialog's window. pickerStart and answerPicker
 * run in the app and read the disk; runFilePicker runs in the window and has nothing but the DOM
 * and the desk. The window asks for a listing whenever it opens a folder, and for a check of the
 * path before it answers a save. In the window, open replaces the folder, its parent and the rows
 * together and clears the choice, so that the three stay in step.
 */
import { readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import type { FileDialog } from '../contract.ts';
import type { DialogDesk } from './dialog-window.ts';

export interface PickerOptions {
  title: string;
  kind: 'folder' | 'file' | 'save';
  folder: string;
  name: string;
  button: string;
  /**
   * Lets a click with Ctrl add a row to the choice or take it out.
   */
  many: boolean;
}

/** What the picker's window asks the app for. */
type Question = { list: string; from: string } | { check: string };

/**
 * Either error is empty, or entries is.
 */
interface Listing {
  folder: string;
  parent: string;
  entries: { name: string; isFolder: boolean }[];
  error: string;
}

/** Where the dialog starts: a folder as it is, a file in its folder with its name. */
export async function pickerStart(defaultPath: string | undefined, home: string) {
  // A relative path counts from home, and no path means home itself. With home /home/me,
  // notes/a.txt gives the folder /home/me/notes and the name a.txt; if that folder is missing, the
  // dialog starts in home and keeps the name.
  const path = resolve(home, defaultPath ?? '.');
  if (await isFolder(path)) return { folder: path, name: '' };
  const folder = dirname(path);
  return (await isFolder(folder)) ? { folder, name: basename(path) } : { folder: home, name: basename(path) };
}

/** Lists folders for the picker, without hidden entries, folders first. */
export async function answerPicker(
  question: unknown,
  { kind, filters, home }: Pick<PickerOptions, 'kind'> & Pick<FileDialog, 'filters'> & { home: string },
): Promise<unknown> {
  const asked = question as Question;
  if ('check' in asked)
    return (await isFolder(asked.check)) ? 'folder' : (await exists(asked.check)) ? 'file' : '';
  // As a person writes it: from here, or from home.
  const folder = resolve(
    asked.from,
    asked.list.trim().replace(/^~(?=[/\\]|$)/, () => home),
  );
  // The folder is absolute by now: from /srv with home /home/me, a becomes /srv/a and ~/a becomes
  // /home/me/a, while ~a is an ordinary name, /srv/~a. The parent of the root is the root, so Up
  // stays there.
  const listing: Listing = { folder, parent: dirname(folder), entries: [], error: '' };
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const extensions = (filters ?? []).flatMap(filter => filter.extensions);
    // Without extensions every file fits. The dot is part of the comparison: for jpg, Photo.JPG
    // fits and myjpg does not.
    const fits = (name: string) =>
      extensions.length === 0 ||
      extensions.some(extension => extension === '*' || name.toLowerCase().endsWith(`.${extension}`));
    const visible = found.filter(({ name }) => !name.startsWith('.'));
    // The entry of a symbolic link does not say what it points to, so links need a stat of their
    // own.
    const entries = await Promise.all(
      visible.map(async entry => ({
        name: entry.name,
        isFolder:
          entry.isDirectory() || (entry.isSymbolicLink() && (await isFolder(join(folder, entry.name)))),
      })),
    );
    // Numeric comparison puts part 2 before part 10. When a folder is wanted, files are left out
    // altogether.
    listing.entries = entries
      .filter(({ name, isFolder }) => isFolder || (kind !== 'folder' && fits(name)))
      .sort(
        (one, other) =>
          Number(other.isFolder) - Number(one.isFolder) ||
          one.name.localeCompare(other.name, undefined, { numeric: true }),
      );
  } catch {
    listing.error = 'This folder cannot be opened.';
  }
  return listing;
}

/**
 * stat follows links, so a link to a folder counts as one. A path that cannot be examined counts
 * as no folder.
 */
async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    found => found.isDirectory(),
    () => false,
  );
}

async function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  );
}

/** Runs in the picker's window. */
export function runFilePicker({ title, kind, folder, name, button, many }: PickerOptions, desk: DialogDesk) {
  const { make, ask, answer } = desk;
  const place = make('input', { spellcheck: false, ariaLabel: 'Folder' }) as HTMLInputElement;
  const up = make('button', { onclick: () => open(parent) }, 'Up');
  const list = make('div', { className: 'list', tabIndex: 0 });
  const fileName = make('input', {
    value: name,
    spellcheck: false,
    ariaLabel: 'File name',
  }) as HTMLInputElement;
  const confirm = make('button', { className: 'default', onclick: accept }, button);
  const cancel = make('button', { onclick: () => answer(null) }, 'Cancel');
  const note = make('div', { className: 'note' });
  const buttons = make('div', { className: 'buttons' }, cancel, confirm);
  const rows = [make('h1', {}, title), make('div', { className: 'row' }, up, place), list];
  // The style shows this text by CSS while the list has no rows.
  list.dataset.empty = kind === 'folder' ? 'No folders in here.' : 'Nothing in here.';
  if (kind === 'save') rows.push(make('div', { className: 'row' }, fileName));
  document.body.append(make('main', {}, ...rows, note, buttons));

  let parent = folder;
  let chosen: string[] = [];
  // The path that the person was last warned about.
  let overwrite = '';

  /** False when it cannot be opened: the dialog then stays where it is. */
  async function open(to: string): Promise<boolean> {
    const listing = (await ask({ list: to, from: folder })) as Listing;
    note.textContent = listing.error;
    if (listing.error) return false;
    parent = listing.parent;
    // The resolved path goes into the field too: accept compares the two to notice what was typed
    // since.
    folder = listing.folder;
    place.value = folder;
    // The old rows vanish, and paths chosen among them would otherwise still be answered unseen.
    chosen = [];
    list.replaceChildren(
      ...listing.entries.map(({ name, isFolder }) => {
        const path = pathIn(folder, name);
        return make(
          'div',
          {
            className: isFolder ? 'folder' : '',
            onclick: (event: MouseEvent) => choose(event, path, name, isFolder),
            ondblclick: () => (isFolder ? open(path) : accept()),
          },
          name,
        );
      }),
    );
    return true;
  }
  // Does the work of join, which does not exist in the window. A folder that ends in a separator
  // gets no second one: / and a give /a.
  function pathIn(folder: string, name: string): string {
    const separator = folder.includes('\\') ? '\\' : '/';
    return folder.endsWith(separator) ? folder + name : folder + separator + name;
  }

  function choose({ ctrlKey, currentTarget }: MouseEvent, path: string, name: string, isFolder: boolean) {
    const row = currentTarget as HTMLElement;
    // In a save dialog a click on a file takes over its name. Elsewhere a row can be chosen if it
    // is of the kind asked for; folders in a file dialog react to the double click alone.
    if (kind === 'save') {
      if (!isFolder) fileName.value = name;
    } else if (isFolder === (kind === 'folder')) {
      // Clearing first makes the toggle below switch the row on, so the second click of a double
      // click leaves it chosen. With Ctrl, where many are allowed, the toggle can also switch it
      // off.
      if (!many || !ctrlKey) {
        for (const other of list.children) other.classList.remove('chosen');
        chosen = [];
      }
      const isChosen = row.classList.toggle('chosen');
      chosen = isChosen ? [...chosen, path] : chosen.filter(other => other !== path);
    }
  }

  // With nothing chosen, a folder dialog answers the folder on show, while a file dialog stays
  // open.
  async function accept() {
    // Whoever wrote a folder and did not press Enter means that folder.
    if (place.value !== folder && !(await open(place.value))) return;
    if (kind === 'save') {
      if (!fileName.value.trim()) return fileName.focus();
      const path = pathIn(folder, fileName.value.trim());
      const there = await ask({ check: path });
      // The name of a folder opens that folder instead of being answered as a file.
      if (there === 'folder') return open(path);
      // The first press warns and remembers the path, the second lets it through. Changing the
      // name to another existing file warns again, since the paths differ.
      if (there === 'file' && overwrite !== path) {
        overwrite = path;
        note.textContent = 'A file of this name is there. Press the button again to replace it.';
        return;
      }
      answer([path]);
    } else if (chosen.length > 0) answer(chosen);
    else if (kind === 'folder') answer([folder]);
  }

  /** The arrows go through the list as the pointer would, and Enter opens what they are on. */
  function steer(event: KeyboardEvent) {
    const rows = [...list.children] as HTMLElement[];
    // Is -1 when nothing is chosen, so either arrow then lands on row 0. In an empty list that row
    // is undefined, hence the optional calls below.
    const at = rows.findIndex(row => row.classList.contains('chosen'));
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step !== undefined) {
      // Keeps the browser from scrolling the list on its own as well.
      event.preventDefault();
      const row = rows[Math.max(0, Math.min(rows.length - 1, at + step))];
      row?.click();
      row?.scrollIntoView({ block: 'nearest' });
    } else if (event.key === 'Enter') rows[at]?.dispatchEvent(new MouseEvent('dblclick'));
    else if (event.key === 'Backspace') void open(parent);
  }

  // Escape works wherever the focus is. The other keys depend on the focused element, so Backspace
  // goes up from the list but still deletes text in the fields.
  addEventListener('keydown', event => {
    const { activeElement: focused } = document;
    if (event.key === 'Escape') answer(null);
    else if (focused === list) steer(event);
    else if (event.key === 'Enter' && focused === place) void open(place.value);
    else if (event.key === 'Enter' && focused === fileName) void accept();
  });
  // Not awaited: the window is measured as soon as this function returns, and the fixed height of
  // the list leaves room for the rows to come.
  void open(folder);
  (kind === 'save' ? fileName : confirm).focus();
}
