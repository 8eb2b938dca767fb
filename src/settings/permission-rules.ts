/*
 * Reads the allow, ask and deny rules from the settings files of the person or of a folder and
 * joins them in file order. Each file is read and parsed alone, then combinedRules merges the
 * results and, for a folder, the allow rules get a digest. readFolderAllowWithHooks pairs that
 * digest with the one for the folder's hooks, which another reader computes from its own read. The
 * versions of the files tie the two together, so both readers must derive them alike.
 */
import path from 'node:path';
import { hasHiddenCharacter, MAX_SETTINGS_FILE_BYTES, ruleFits } from '../bridge/folder-trust/contract.ts';
import { createKeyedSingleFlight } from '../foundation/async/single-flight.ts';
import { readBoundedFile } from '../foundation/files/bounded-read.ts';
import { type FileIdentity, isAbsence } from '../foundation/paths/file-probes.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { readFolderSettingsFile } from '../policy/read-in-folder.ts';
import { readFolderHooks } from './hook-settings.ts';
import { digestOf } from './settings-digest.ts';
import {
  FOLDER_SETTINGS_FILES,
  hooksSayWhy,
  malformedText,
  PERSON_SETTINGS_FILES,
  parsedSettings,
  REFUSED_VERSION,
  settingsVersion,
  unreadVersion,
} from './settings-files.ts';

/**
 * The parser goes through the decisions in this order, so the first fault in it is the one
 * reported.
 */
export const PERMISSION_DECISIONS = ['allow', 'ask', 'deny'] as const;
export type PermissionDecision = (typeof PERMISSION_DECISIONS)[number];

/** Rules for the assistant's tool calls: what runs unasked, what the person is asked, what is refused. */
export interface PermissionRules extends Record<PermissionDecision, string[]> {
  error?: string;
  /** A file's rules cannot be read as a whole; the lists are empty then. */
  unreadable?: true;
}

export interface PermissionFileRead extends PermissionRules {
  version?: string;
  opened?: FileIdentity;
}

export interface PermissionRead extends PermissionRules {
  versions: string[];
}

export interface FolderPermissions extends PermissionRead {
  /** What trusting the folder's allow rules covers; null without any. */
  digest: string | null;
}

// ── Scopes ──────────────────────────────────────────────────────────────────────────────────────────────

const personReads = createKeyedSingleFlight<PermissionRead>();
const folderReads = createKeyedSingleFlight<FolderPermissions>();

export const readPersonPermissions = (home: string) =>
  personReads(home, async () => {
    const reads = PERSON_SETTINGS_FILES.map(([file, shown]) =>
      readSettingsPermissions(path.join(home, file), shown),
    );
    return combinedRules(await Promise.all(reads));
  });

export const readFolderPermissions = (root: string) =>
  folderReads(root, async () => {
    // A file refused by the folder check becomes unreadable without a message or a version.
    // combinedRules then fills in the refused version, as the reader of hooks does.
    const reads = FOLDER_SETTINGS_FILES.map(file =>
      readFolderSettingsFile(
        root,
        file,
        (absolute): Promise<PermissionFileRead> => readSettingsPermissions(absolute, file),
        () => unreadable(),
      ),
    );
    const rules = combinedRules(await Promise.all(reads));
    return { ...rules, digest: permissionsDigest(rules.allow) };
  });

/**
 * One unreadable file marks the whole result, yet the rules of the other file stay in the lists. A
 * caller therefore has to look at the flag and not only at whether the lists are empty.
 */
export function combinedRules(reads: readonly PermissionFileRead[]): PermissionRead {
  const errors = reads.flatMap(read => read.error ?? []);
  return {
    allow: reads.flatMap(read => read.allow),
    ask: reads.flatMap(read => read.ask),
    deny: reads.flatMap(read => read.deny),
    ...(errors.length > 0 && { error: errors.join(' ') }),
    ...(reads.some(read => read.unreadable) && { unreadable: true }),
    versions: reads.map(read => read.version ?? REFUSED_VERSION),
  };
}

/**
 * Covers allow rules only, in their order: changing an ask or deny rule keeps the digest, while
 * swapping two allow rules changes it.
 */
export const permissionsDigest = (allow: readonly string[]) =>
  allow.length > 0 ? digestOf(['permissions.allow', ...allow]) : null;

const AGREEING_READS = 3;

/**
 * A folder's allow rules with the digest of its hooks from the very same bytes, or null when it has none. Fails when
 * the files keep changing.
 */
export async function readFolderAllowWithHooks(
  root: string,
): Promise<{ digest: string; allow: string[]; hooks: string | null } | null> {
  for (let tries = 0; tries < AGREEING_READS; tries += 1) {
    // The two readers open the files separately, and either may join a read that was already under
    // way, so their results can come from different bytes.
    const [hooks, rules] = await Promise.all([readFolderHooks(root), readFolderPermissions(root)]);
    // Differing versions mean that a file changed between the reads, so both are repeated. Without
    // this check, allow rules could be paired with the digest of hooks from another state of the
    // folder.
    if (hooks.versions.join() !== rules.versions.join()) continue;
    return rules.digest === null ? null : { digest: rules.digest, allow: rules.allow, hooks: hooks.digest };
  }
  // Throwing keeps this case apart from null, which means that the folder has no allow rules.
  throw new Error("the folder's settings files kept changing while they were read");
}

// ── One file ────────────────────────────────────────────────────────────────────────────────────────────

export async function readSettingsPermissions(absolute: string, shown: string): Promise<PermissionFileRead> {
  try {
    // Strict decoding fails on bytes that are not UTF-8. Lenient decoding would put replacement
    // characters into a rule and so change what it matches.
    const { text, opened } = await readBoundedFile(absolute, MAX_SETTINGS_FILE_BYTES, { strictUtf8: true });
    return { ...parseSettingsPermissions(text, shown), version: settingsVersion(text), opened };
  } catch (failure) {
    // The version of malformed text is taken from the text with its replacements, which is what
    // the reader of hooks hashes. Otherwise the versions would differ on each try and
    // readFolderAllowWithHooks would throw for a file that never changed.
    const replaced = malformedText(failure);
    const version = replaced === null ? unreadVersion(failure) : settingsVersion(replaced);
    // An absent file is an ordinary case: it gives no rules and is not marked unreadable.
    if (isAbsence(failure)) return { ...noRules(), version };
    // The reader of hooks reports these failures, so only the flag is set here and the person does
    // not read the same message twice.
    if (hooksSayWhy(failure)) return { ...unreadable(), version };
    return {
      ...unreadable(`${shown} is not UTF-8 text, so none of its permission rules apply.`),
      version,
    };
  }
}

/**
 * Ask and deny rules narrow what the assistant may do, so that one of them that can't be read spoils the file's
 * rules. An allow rule that can't be read only does nothing.
 */
export function parseSettingsPermissions(text: string, shown: string): PermissionRules {
  const parsed = parsedSettings(text);
  if ('why' in parsed) return unreadable();
  const section = parsed.settings?.permissions;
  if (section === undefined) return noRules();
  const noList = (key: string) =>
    unreadable(`"${key}" in ${shown} is not a list Dovra can read, so none of its permission rules apply.`);
  if (!isRecord(section)) return noList('permissions');

  const rules = noRules();
  let dropped = false;
  let hidden = false;
  for (const decision of PERMISSION_DECISIONS) {
    // The default applies only when the list is absent; null reaches the next check and spoils the
    // file.
    const { [decision]: list = [] } = section;
    if (!Array.isArray(list)) return noList(`permissions.${decision}`);
    for (const rule of list) {
      const fits = typeof rule === 'string' && ruleFits(rule);
      // Returning here discards the rules gathered so far. With allow ["Read"] and a deny rule of
      // 257 letters, all three lists come back empty.
      if (!fits && decision !== 'allow') {
        return unreadable(
          `A "permissions.${decision}" rule in ${shown} is not text Dovra can read, so none of its permission rules apply.`,
        );
      }
      // Only an allow rule can get this far without fitting. Flags are kept instead of messages,
      // so that many bad rules still give one notice of each kind.
      if (!fits) dropped = true;
      else if (decision === 'allow' && hasHiddenCharacter(rule)) hidden = true;
      else rules[decision].push(rule);
    }
  }
  const notices = [
    ...(dropped
      ? [`A permission rule in ${shown} is not text Dovra can read, so that rule does nothing.`]
      : []),
    ...(hidden
      ? [`An allow rule in ${shown} holds a character that does not show, so that rule does nothing.`]
      : []),
  ];
  // An error beside rules means that some allow rules were dropped while the others apply; only
  // the unreadable flag tells that the whole file is out.
  return notices.length > 0 ? { ...rules, error: notices.join(' ') } : rules;
}

/**
 * Makes new arrays on each call, because the parser pushes into them; a shared constant would
 * carry rules from one file to the next.
 */
const noRules = (): PermissionRules => ({ allow: [], ask: [], deny: [] });
const unreadable = (error?: string): PermissionRules => ({
  ...noRules(),
  ...(error !== undefined && { error }),
  unreadable: true,
});
