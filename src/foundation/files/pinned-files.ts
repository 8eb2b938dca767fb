import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** What a person reads when files that the app shipped are no longer as it shipped them. */
export interface PinRefusalWords {
  missing: string;
  unreadable: string;
  replaced: string;
}

/** Lower-case hexadecimal SHA-256 digests by path below a folder, with "/" between the path's parts. */
export type PinTable = Readonly<Record<string, string>>;

export function pinnedFileWords(subject: string): PinRefusalWords {
  return {
    missing: `${subject} are missing from this install.`,
    unreadable: `${subject} could not be read.`,
    replaced: `${subject} are not the ones this app shipped with.`,
  };
}

/** The lower-case hexadecimal digest of the whole file. Throws when it cannot be read. */
export function sha256File(file: string): string {
  return createHash('sha256').update(readFileSync(file)).digest('hex');
}

export function pinnedFile(folder: string, key: string): string {
  return join(folder, ...key.split('/'));
}

export interface FileLooks {
  exists?: (file: string) => boolean;
  hash?: (file: string) => string;
}

/** Null when the file is the one pinned. An empty pin fits no file. */
export function pinnedFileRefusal(
  file: string | null | undefined,
  pin: string,
  words: PinRefusalWords,
  { exists = existsSync, hash = sha256File }: FileLooks = {},
): string | null {
  try {
    if (!file || !exists(file)) return words.missing;
    return hash(file) === pin ? null : words.replaced;
  } catch {
    return words.unreadable;
  }
}

/** Judges one file by other means than its digest: a refusal, null for a pass, undefined to leave it to the digest. */
export type OwnCheck = (key: string, file: string) => string | null | undefined;

/** The first refusal among the files, in their order. */
export function pinnedFolderRefusal(
  folder: string,
  pins: PinTable,
  keys: readonly string[],
  words: PinRefusalWords,
  { check, ...looks }: FileLooks & { check?: OwnCheck } = {},
): string | null {
  for (const key of keys) {
    const file = pinnedFile(folder, key);
    const own = check?.(key, file);
    const refusal = own === undefined ? pinnedFileRefusal(file, pins[key] ?? '', words, looks) : own;
    if (refusal !== null) return refusal;
  }
  return null;
}

export interface SignedNativeFiles {
  /** The team that signed the app; without one every file is judged by its digest. */
  team: string | null | undefined;
  native(key: string): boolean;
  signed(file: string): boolean;
  words: PinRefusalWords;
  exists?: (file: string) => boolean;
}

/** Signing an app rewrites its native files, so that only the signature can tell whether they are the shipped ones. */
export function signedNativeCheck({
  team,
  native,
  signed,
  words,
  exists = existsSync,
}: SignedNativeFiles): OwnCheck {
  return (key, file) => {
    if (!team || !native(key)) return undefined;
    if (!exists(file)) return words.missing;
    return signed(file) ? null : words.replaced;
  };
}
