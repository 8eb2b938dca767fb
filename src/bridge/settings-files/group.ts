/*
 * Gives the page its three calls on settings files: list the folders, read a file's sections,
 * write one section. Arguments are rebuilt before they are sent, and answers are coerced before
 * they are returned.
 */
import { type PageTransport, requestOrNothing } from '../transport.ts';
import { coerceSettingsFileState, coerceSettingsFolders, coerceSettingsWriteResult } from './answers.ts';
import {
  rebuildSettingsRead,
  rebuildSettingsWrite,
  SETTINGS_FILES_CHANNELS,
  SETTINGS_FILES_UNAVAILABLE,
  type SettingsFileState,
  type SettingsFolder,
  type SettingsWriteResult,
} from './contract.ts';

/** `settingsFiles` of the page's object. */
export function createSettingsFilesGroup(transport: PageTransport) {
  return {
    async folders(): Promise<SettingsFolder[]> {
      return coerceSettingsFolders(await requestOrNothing(transport, SETTINGS_FILES_CHANNELS.folders));
    },

    async read(target: unknown, root: unknown): Promise<SettingsFileState> {
      // For the target 'person' the root given is ignored and null is sent in its place.
      const read = rebuildSettingsRead(target, root);
      if (!read) return SETTINGS_FILES_UNAVAILABLE;
      return coerceSettingsFileState(
        await requestOrNothing(transport, SETTINGS_FILES_CHANNELS.read, read.target, read.root),
      );
    },

    async write(
      target: unknown,
      root: unknown,
      section: unknown,
      value: unknown,
    ): Promise<SettingsWriteResult> {
      // A value with no usable JSON form is refused here, before the request; null passes, because
      // it deletes the section.
      const write = rebuildSettingsWrite(target, root, section, value);
      if (!write) return SETTINGS_FILES_UNAVAILABLE;
      const { write: channel } = SETTINGS_FILES_CHANNELS;
      return coerceSettingsWriteResult(
        await requestOrNothing(transport, channel, write.target, write.root, write.section, write.value),
      );
    },
  };
}
