/*
 * Keeps four lists of folders for each person as fields of the settings record, and builds the
 * getters and setters of folder trust on them. A shared helper reads one person's list out of a
 * field, drops entries of the wrong shape, and writes a changed list back beside the other
 * persons' lists. Trusted, answered and Profile lists grow at the end and lose their oldest
 * entries at the front; the recent list runs the other way. Taking a folder out of the Profile
 * changes three fields in a single save, so they change together or not at all.
 */
import { MAX_TRUSTED_FOLDERS, TRUST_KINDS, type TrustKind } from '../../bridge/folder-trust/contract.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import type { SettingsRecord } from './settings-record.ts';

export const MAX_RECENT_FOLDERS = 10;

type Digests = { [Kind in TrustKind]?: string };

/** A trusted folder, with the digests of its settings as the person was shown them; the bare root has none. */
export type TrustedFolderEntry = string | ({ root: string } & Digests);

export interface AnsweredFolderEntry {
  root: string;
  /** What the folder's trust question was last answered for, in folder trust's own words. */
  seen: string;
}

/** Each person's folders: trusted ones, answered trust questions, the Profile, and the last ones picked. */
export function createFolderSettings(record: SettingsRecord) {
  const trusted = personalList(record, 'trustedFolders', isTrustedFolder);
  const answered = personalList(record, 'answeredFolders', isAnsweredFolder);
  const profile = personalList(record, 'profileFolders', isRoot);
  const recent = personalList(record, 'recentFolders', isRoot);

  const trustedFolderRoots = (principal: string) => trusted.read(principal).map(rootOf);

  function digest(kind: TrustKind) {
    return (principal: string, root: string): string | null => {
      // A folder trusted without digests is stored as bare text, so it answers null here although
      // it is trusted.
      const entry = trusted.read(principal).find(isAt(root));
      return typeof entry === 'object' ? (entry[kind] ?? null) : null;
    };
  }

  return {
    folderTrusted: (principal: string, root: string) => trusted.read(principal).some(isAt(root)),
    trustedFolderRoots,
    trustedHooks: digest('hooks'),
    trustedMcp: digest('mcp'),
    trustedPermissions: digest('permissions'),
    trustedLsp: digest('lsp'),

    setFolderTrusted(
      principal: string,
      root: string,
      trust: boolean,
      hooks: string | null = null,
      mcp: string | null = null,
      permissions: string | null = null,
      lsp: string | null = null,
    ): boolean {
      // The entry is built from this call alone: digests of an earlier answer are not carried
      // over. Without trust nothing is added, and the change below only removes the root.
      const added = trust ? [trustedFolderEntry(root, { hooks, mcp, permissions, lsp })] : [];
      return trusted.change(principal, entries => newest([...without(entries, root), ...added]));
    },

    folderAnswered: (principal: string, root: string) =>
      answered.read(principal).find(isAt(root))?.seen ?? null,

    setFolderAnswered(principal: string, root: string, seen: string | null): boolean {
      // Null takes the answer away, so the folder reads as never answered.
      const added = seen === null ? [] : [{ root, seen }];
      return answered.change(principal, entries => newest([...without(entries, root), ...added]));
    },

    profileFolderRoots: profile.read,
    // The Set keeps first places: a Profile of /a and /b with trust in /b and /c gives /a, /b, /c.
    ownFolderRoots: (principal: string) => [
      ...new Set([...profile.read(principal), ...trustedFolderRoots(principal)]),
    ],
    // Adding a folder again moves it to the end, where it is the last to fall off.
    addProfileFolder: (principal: string, root: string) =>
      profile.change(principal, roots => newest([...without(roots, root), root])),

    /** The folder's trust goes with it. */
    removeProfileFolder: (principal: string, root: string) =>
      record.save(stored => ({
        ...profile.changed(stored, principal, roots => without(roots, root)),
        ...trusted.changed(stored, principal, entries => without(entries, root)),
        ...answered.changed(stored, principal, entries => without(entries, root)),
      })),

    recentFolderRoots: recent.read,
    // Newest first, so the cut keeps the front. A folder picked again moves up instead of
    // appearing twice.
    noteFolderPicked: (principal: string, root: string) =>
      recent.change(principal, roots => [root, ...without(roots, root)].slice(0, MAX_RECENT_FOLDERS)),
  };
}

/** One field of the settings that holds a list for each person. Entries that are not valid are not there. */
function personalList<Entry>(
  record: SettingsRecord,
  field: string,
  isEntry: (value: unknown) => value is Entry,
) {
  function entriesIn(map: unknown, principal: string): Entry[] {
    // Only own keys count, so a principal spelled like an inherited member, such as constructor,
    // finds no list.
    const list = isRecord(map) && Object.hasOwn(map, principal) ? map[principal] : [];
    return Array.isArray(list) ? list.filter(isEntry) : [];
  }

  /** The field with the one person's list changed and the others' as they stood. */
  function changed(
    stored: Record<string, unknown>,
    principal: string,
    change: (entries: Entry[]) => Entry[],
  ) {
    const map = stored[field];
    // The person's invalid entries are gone after any change, because the list is filtered before
    // it is written. Other persons' lists are copied unfiltered.
    return { [field]: { ...(isRecord(map) && map), [principal]: change(entriesIn(map, principal)) } };
  }

  return {
    read: (principal: string) => entriesIn(record.read()[field], principal),
    changed,
    // The change runs on the fields that the save hands over, not on a list read earlier.
    change: (principal: string, change: (entries: Entry[]) => Entry[]) =>
      record.save(stored => changed(stored, principal, change)),
  };
}

function trustedFolderEntry(root: string, digests: Record<TrustKind, string | null>): TrustedFolderEntry {
  const given = TRUST_KINDS.flatMap(kind => (digests[kind] ? [[kind, digests[kind]]] : []));
  // The bare root is needed here: an object without a single digest would be refused by
  // `isTrustedFolder` on the next read.
  return given.length > 0 ? { root, ...Object.fromEntries(given) } : root;
}

function isTrustedFolder(value: unknown): value is TrustedFolderEntry {
  if (typeof value === 'string') return true;
  if (!isRecord(value) || typeof value.root !== 'string') return false;
  // Only undefined counts as absent. A null digest stays in and fails the test below, which voids
  // the entry and with it the trust.
  const digests = TRUST_KINDS.map(kind => value[kind]).filter(digest => digest !== undefined);
  return digests.length > 0 && digests.every(digest => typeof digest === 'string');
}

function isAnsweredFolder(value: unknown): value is AnsweredFolderEntry {
  return isRecord(value) && typeof value.root === 'string' && typeof value.seen === 'string';
}

const isRoot = (value: unknown): value is string => typeof value === 'string' && value !== '';

type FolderEntry = string | { root: string };
const rootOf = (entry: FolderEntry) => (typeof entry === 'string' ? entry : entry.root);
const isAt = (root: string) => (entry: FolderEntry) => rootOf(entry) === root;
/**
 * Roots are compared as exact text, so /a and /a/ are two folders; callers must spell a root the
 * same way each time.
 */
const without = <Entry extends FolderEntry>(entries: Entry[], root: string) =>
  entries.filter(entry => rootOf(entry) !== root);
/** The oldest fall off: every getter parses the whole file. */
const newest = <Entry>(entries: Entry[]) => entries.slice(-MAX_TRUSTED_FOLDERS);
