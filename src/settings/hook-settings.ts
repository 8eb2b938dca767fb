import path from 'node:path';
import { MAX_SETTINGS_FILE_BYTES } from '../bridge/folder-trust/contract.ts';
import { createKeyedSingleFlight } from '../foundation/async/single-flight.ts';
import { boundedReadFailure, readBoundedFile } from '../foundation/files/bounded-read.ts';
import type { FileIdentity } from '../foundation/paths/file-probes.ts';
import { type HttpHookPolicy, httpHookLimits, mergedHttpPolicy } from '../policy/http-hook-policy.ts';
import { readFolderSettingsFile } from '../policy/read-in-folder.ts';
import { type HookSection, hooksOf, MAX_HOOKS_PER_FILE, type UserHook } from './hook-declarations.ts';
import { folderSettingsDigest } from './hook-digests.ts';
import { combinedEnv, type EnvSet, isSettableEnvName, parseSettingsEnv } from './settings-env.ts';
import {
  FOLDER_SETTINGS_FILES,
  PERSON_SETTINGS_FILES,
  parsedSettings,
  REFUSED_VERSION,
  settingsFileError,
  settingsVersion,
  unreadVersion,
} from './settings-files.ts';

/** What settings declare for hooks, for the variables of commands and for where HTTP hooks may post. */
export interface HookSettings extends HookSection {
  http?: HttpHookPolicy;
  env?: EnvSet;
  envError?: string;
}

/** One settings file as read. */
export interface HookFileRead extends HookSettings {
  version?: string;
  opened?: FileIdentity;
}

/** The settings files of the person, or of one folder, taken together; `versions` in the order of the files. */
export interface HookSettingsRead extends Omit<HookSettings, 'overLimit'> {
  versions: string[];
}

export interface FolderHooks extends HookSettingsRead {
  /** What trusting the folder's hooks covers; null when there is nothing to trust. */
  digest: string | null;
}

// ── Scopes ──────────────────────────────────────────────────────────────────────────────────────────────

const personReads = createKeyedSingleFlight<HookSettingsRead>();
const folderReads = createKeyedSingleFlight<FolderHooks>();

/** The person's own settings. Never cached: calls share only a read that is under way. */
export const readPersonHooks = (home: string) => personReads(home, () => readPersonHooksNow(home));
export const readFolderHooks = (root: string) => folderReads(root, () => readFolderHooksNow(root));

export async function readPersonHooksNow(home: string): Promise<HookSettingsRead> {
  const reads = PERSON_SETTINGS_FILES.map(([file, shown]) => readSettingsHooks(path.join(home, file), shown));
  return combinedHooks(
    await Promise.all(reads),
    PERSON_SETTINGS_FILES.map(([, shown]) => shown),
  );
}

export async function readFolderHooksNow(root: string): Promise<FolderHooks> {
  const reads = FOLDER_SETTINGS_FILES.map(file => readOneFolderSettings(root, file));
  const combined = combinedHooks(await Promise.all(reads), FOLDER_SETTINGS_FILES);
  return { ...combined, digest: folderSettingsDigest(combined.hooks, combined.env, combined.http) };
}

/** Takes the files of one scope together; `files` are their names as shown, in the same order. */
export function combinedHooks(reads: readonly HookFileRead[], files: readonly string[]): HookSettingsRead {
  const hooks = reads.flatMap(read => read.hooks);
  const errors = new Set(reads.flatMap(read => read.error ?? []));
  const http = mergedHttpPolicy(reads.map(read => read.http));
  const rest = {
    versions: reads.map(read => read.version ?? REFUSED_VERSION),
    ...(Object.keys(http).length > 0 && { http }),
    ...combinedEnv(reads, files),
  };
  if (hooks.length > MAX_HOOKS_PER_FILE || reads.some(read => read.overLimit)) {
    const error = `${files.join(' and ')} declare more than ${MAX_HOOKS_PER_FILE} hooks together, so none of their hooks ran.`;
    return { hooks: [], skipped: [], error, ...rest };
  }
  const skipped = reads.flatMap(read => read.skipped);
  return { hooks, skipped, ...(errors.size > 0 && { error: [...errors].join(' ') }), ...rest };
}

/** How many hooks a folder has and which variables it sets, as the person is shown them beside its digest. */
export const folderSettingsShape = ({ hooks, env = {} }: { hooks: readonly UserHook[]; env?: EnvSet }) => ({
  hooks: hooks.length,
  envNames: Object.keys(env).filter(name => isSettableEnvName(name, 'folder')),
});

// ── One file ────────────────────────────────────────────────────────────────────────────────────────────

const readOneFolderSettings = (root: string, file: string): Promise<HookFileRead> =>
  readFolderSettingsFile(
    root,
    file,
    absolute => readSettingsHooks(absolute, file),
    (subject, why) => unusable(settingsFileError(subject, why)),
  );

export async function readSettingsHooks(absolute: string, shown: string): Promise<HookFileRead> {
  try {
    const { text, opened } = await readBoundedFile(absolute, MAX_SETTINGS_FILE_BYTES);
    return { ...parseSettingsHooks(text, shown), version: settingsVersion(text), opened };
  } catch (failure) {
    const why = boundedReadFailure(failure, MAX_SETTINGS_FILE_BYTES);
    const read = why === null ? { hooks: [], skipped: [] } : unusable(settingsFileError(shown, why));
    return { ...read, version: unreadVersion(failure) };
  }
}

export function parseSettingsHooks(text: string, shown: string): HookSettings {
  const parsed = parsedSettings(text);
  if ('why' in parsed) return unusable(settingsFileError(shown, parsed.why));
  const { settings } = parsed;
  if (settings === null) return { hooks: [], skipped: [] };

  const { env, error: envError } = parseSettingsEnv(settings.env, shown);
  const variables = {
    ...(Object.keys(env).length > 0 && { env }),
    ...(envError !== undefined && { envError }),
  };
  const http = httpHookLimits(name => settings[name]);
  if (http.unreadable) {
    const error = `The HTTP hook limits in ${shown} are not lists Dovra can read, so none of its hooks ran.`;
    return { ...unusable(error), http, ...variables };
  }
  return { ...hooksOf(settings, shown), ...(Object.keys(http).length > 0 && { http }), ...variables };
}

const unusable = (error: string): HookSection => ({ hooks: [], skipped: [], error });
