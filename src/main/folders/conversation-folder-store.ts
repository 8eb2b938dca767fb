import path from 'node:path';
import {
  BARE_SESSION_ID,
  type ConversationFolders,
  MAX_FOLDER_NAME_CHARS,
  MAX_REMEMBERED_FOLDERS,
} from '../../bridge/files/contract.ts';
import {
  createJsonFileStore,
  type JsonFileStore,
  type JsonRecord,
} from '../../foundation/files/json-file-store.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';

/** A folder that a conversation had, to be given back to it. */
export interface RememberedFolder {
  root: string;
  /** Its mount name. */
  name?: string;
  filesOnly?: true;
}

/** One conversation of a person; `root` and `name` label the folder it is grouped under and stand together. */
interface ConversationFolderEntry {
  session: string;
  root?: string;
  name?: string;
  granted?: RememberedFolder[];
}

export type ConversationFolderStore = ReturnType<typeof createConversationFolderStore>;

/**
 * Remembers for each person which folders their conversations had, so that a reload or a restart can give them
 * back. The conversations touched last survive the limit.
 */
export function createConversationFolderStore(deps: { file: string; log(line: string): void }) {
  const store = createJsonFileStore({ ...deps, label: 'conversation folders' });

  /** Puts the changed entry last, or leaves it out when nothing is left of it. */
  function touch(
    principal: string,
    session: string,
    change: (entry: ConversationFolderEntry) => ConversationFolderEntry,
  ): boolean {
    return store.update(current => {
      const entries = entriesOf(current, principal);
      const others = entries.filter(entry => entry.session !== session);
      const changed = change(entries.find(entry => entry.session === session) ?? { session });
      const kept = hasContent(changed) ? [...others, changed] : others;
      return { ...objectOf(current), [principal]: kept.slice(-MAX_REMEMBERED_FOLDERS) };
    });
  }

  return {
    /** Labels the conversation with the folder. Answers whether that was saved. */
    record(principal: string, session: string, root: string): boolean {
      const name = path.basename(root) || 'folder';
      if (!BARE_SESSION_ID.test(session) || name.length > MAX_FOLDER_NAME_CHARS) return false;
      return touch(principal, session, entry => ({ ...entry, root, name }));
    },

    /** The label of each conversation that has one. */
    folders(principal: string): ConversationFolders {
      const labels: ConversationFolders = {};
      for (const { session, root, name } of entriesOf(store.read(), principal)) {
        if (root !== undefined && name !== undefined) labels[session] = { root, name };
      }
      return labels;
    },

    /** Replaces what the conversation had. Answers whether that was saved. */
    rememberGranted(principal: string, session: string, folders: readonly RememberedFolder[]): boolean {
      if (!BARE_SESSION_ID.test(session)) return false;
      const granted = rememberedFoldersOf(folders);
      return touch(principal, session, ({ granted: _before, ...label }) =>
        granted.length > 0 ? { ...label, granted } : label,
      );
    },

    granted(principal: string, session: string): RememberedFolder[] {
      const entries = entriesOf(store.read(), principal);
      return entries.find(entry => entry.session === session)?.granted ?? [];
    },

    /** Every folder that any conversation of anybody had; null when that cannot be told. */
    allGranted(): string[] | null {
      const record = readable(store);
      if (!record) return null;
      const entries = Object.keys(record).flatMap(principal => entriesOf(record, principal));
      return [...new Set(entries.flatMap(({ granted = [] }) => granted.map(({ root }) => root)))];
    },

    /** With null for every conversation of the person; their labels stay. Answers whether that was saved. */
    forgetGranted(principal: string, session: string | null): boolean {
      return store.update(current => {
        const kept = entriesOf(current, principal).map(entry => {
          if (session !== null && entry.session !== session) return entry;
          const { granted: _forgotten, ...label } = entry;
          return label;
        });
        return { ...objectOf(current), [principal]: kept.filter(hasContent) };
      });
    },
  };
}

/** The store's object, or null when the file holds something that cannot be read. */
export function readable(store: JsonFileStore): JsonRecord | null {
  try {
    const record = store.readOrThrow();
    return isRecord(record) ? record : null;
  } catch {
    return null;
  }
}

/** A list in the file's place counts as damage, and its numbered entries are not carried over. */
export function objectOf(record: JsonRecord): JsonRecord {
  return isRecord(record) ? record : {};
}

function entriesOf(record: JsonRecord, principal: string): ConversationFolderEntry[] {
  const list = Object.hasOwn(record, principal) ? record[principal] : null;
  return Array.isArray(list) ? list.map(entryFrom).filter(entry => entry !== null) : [];
}

function entryFrom(value: unknown): ConversationFolderEntry | null {
  if (!isRecord(value)) return null;
  const { session, root, name, granted } = value;
  if (typeof session !== 'string' || !BARE_SESSION_ID.test(session)) return null;
  const folders = Array.isArray(granted) ? rememberedFoldersOf(granted) : [];
  const entry: ConversationFolderEntry = {
    session,
    ...(typeof root === 'string' && typeof name === 'string' && { root, name }),
    ...(folders.length > 0 && { granted: folders }),
  };
  return hasContent(entry) ? entry : null;
}

function rememberedFoldersOf(values: readonly unknown[]): RememberedFolder[] {
  return values.map(rememberedFolderFrom).filter(folder => folder !== null);
}

function rememberedFolderFrom(value: unknown): RememberedFolder | null {
  if (!isRecord(value)) return null;
  const { root, name, filesOnly } = value;
  if (typeof root !== 'string' || root === '') return null;
  const named = typeof name === 'string' && name !== '' && name.length <= MAX_FOLDER_NAME_CHARS;
  return { root, ...(named && { name }), ...(filesOnly === true && { filesOnly }) };
}

function hasContent({ root, granted }: ConversationFolderEntry): boolean {
  return root !== undefined || granted !== undefined;
}
