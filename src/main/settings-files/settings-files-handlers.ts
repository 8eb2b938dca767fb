/*
 * Answers the page's requests to list settings folders and to read or write a settings file. The
 * raw arguments of a read or write are first rebuilt into a known form, then the root is held
 * against the folders of that window, and what passes goes to the host. Such a request also puts
 * the page under watch, because the host later accepts a save with something new in it after a
 * gesture that was seen while watching.
 */
import { basename } from 'node:path';
import {
  rebuildSettingsRead,
  rebuildSettingsWrite,
  SETTINGS_FILES_CHANNELS,
  SETTINGS_FILES_UNAVAILABLE,
  type SettingsFolder,
  type SettingsRead,
} from '../../bridge/settings-files/contract.ts';
import type { PageContents } from '../../platform/contract.ts';
import type { SessionGrantRef } from '../folders/files-host-contract.ts';
import type { FilesWindows } from '../folders/folder-flows-contract.ts';
import type { PageSenders } from '../requests/page-senders.ts';
import type { SettingsFilesHost } from './settings-files-host.ts';
import type { SettingsPages } from './settings-pages.ts';

export interface SettingsFilesHandlersDeps {
  senders: Pick<PageSenders, 'handleOwned'>;
  windows: Pick<FilesWindows, 'trackFilesOwner'>;
  pages: Pick<SettingsPages, 'watch'>;
  host: SettingsFilesHost;
  /** The folders whose settings the window may see and change. */
  foldersOf(owner: number): SettingsFolder[];
}

/** Answers the page's settings editor. */
export function handleSettingsFilesRequests(deps: SettingsFilesHandlersDeps): void {
  const { senders, windows, pages, host, foldersOf } = deps;
  const { folders, read, write } = SETTINGS_FILES_CHANNELS;

  senders.handleOwned(folders, [], ({ sender }) => foldersOf(editorOf(sender)));

  senders.handleOwned(read, SETTINGS_FILES_UNAVAILABLE, ({ sender }, target, root) => {
    const file = rebuildSettingsRead(target, root);
    if (!file || !mayUse(sender, file)) return SETTINGS_FILES_UNAVAILABLE;
    // Called for its watch alone: a click made after this read can then count for a later save.
    editorOf(sender);
    return host.read(file);
  });

  senders.handleOwned(write, SETTINGS_FILES_UNAVAILABLE, ({ sender }, target, root, section, value) => {
    const wish = rebuildSettingsWrite(target, root, section, value);
    if (!wish || !mayUse(sender, wish)) return SETTINGS_FILES_UNAVAILABLE;
    return host.write(editorOf(sender), wish);
  });

  // A null root names no folder and passes; any other must equal a listed root exactly, as a
  // string.
  function mayUse(sender: PageContents, { root }: SettingsRead): boolean {
    return root === null || foldersOf(windows.trackFilesOwner(sender)).some(folder => folder.root === root);
  }

  function editorOf(sender: PageContents): number {
    pages.watch(sender);
    return windows.trackFilesOwner(sender);
  }
}

/** Each folder once: those of the window's conversations, then the person's own. */
export function settingsFoldersOf(
  grants: Iterable<readonly Pick<SessionGrantRef, 'root' | 'name'>[]>,
  ownRoots: readonly string[],
): SettingsFolder[] {
  const names = new Map<string, string>();
  for (const { root, name } of [...grants].flat()) {
    // The first grant of a root fixes its name and place; an empty name falls back to the last
    // part of the path, so "/a/b" shows as "b".
    if (!names.has(root)) names.set(root, name || basename(root));
  }
  for (const root of ownRoots) {
    if (!names.has(root)) names.set(root, basename(root));
  }
  return Array.from(names, ([root, name]) => ({ root, name }));
}
