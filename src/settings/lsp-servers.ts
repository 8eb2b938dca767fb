/*
 * Turns the entries of a settings section into checked language server records, each with a digest
 * of its fields. LSP_FILE holds the section's key, its wording and the check of one entry, and the
 * readers at the end hand it to the general functions for server files. Folder reads that overlap
 * for the same root share one result.
 */
import { createKeyedSingleFlight } from '../foundation/async/single-flight.ts';
import {
  declaredIn,
  type FolderServers,
  parseServerFile,
  readFolderServerSet,
  readServerFile,
  type ServerKind,
} from './server-files.ts';
import { type LocalStdioServer, type ServerScope, serverDigest, stdioFields } from './server-records.ts';
import { digestOf } from './settings-digest.ts';

export const DEFAULT_LSP_TIMEOUT_MS = 80;
export const MAX_LSP_TIMEOUT_MS = 5_000;
export const MAX_LSP_EXTENSIONS = 32;
/**
 * One dot and up to 16 characters after it, so ".d.ts" is refused. That fits the lookup, which
 * takes a file's extension from its last dot.
 */
export const LSP_EXTENSION = /^\.[\w+-]{1,16}$/;
export const LSP_LANGUAGE = /^[\w.+-]{1,64}$/;

/** A language server, which tells what a written file's problems are. */
export interface LocalLspServer extends LocalStdioServer {
  /** In lower case, each with its dot. */
  extensions: string[];
  /** The language id for every file it serves. */
  language?: string;
  /** How long a write waits for its diagnostics. */
  timeoutMs: number;
}

export const LSP_SERVERS_KEY = 'lspServers';

/** The language servers of settings files. */
export const LSP_FILE: ServerKind<LocalLspServer> = {
  key: LSP_SERVERS_KEY,
  one: 'a language server',
  many: 'language servers',
  // The checks run in order and the first that fails names its field, so an entry yields either a
  // whole server or one reason. A string from stdioFields is such a field name.
  read(name, entry, scope) {
    const fields = stdioFields(entry);
    if (typeof fields === 'string') return { unreadable: fields };
    const { extensions, language, timeoutMs = DEFAULT_LSP_TIMEOUT_MS } = entry;
    if (!isExtensionList(extensions)) return { unreadable: 'extensions' };
    if (language !== undefined && !(typeof language === 'string' && LSP_LANGUAGE.test(language))) {
      return { unreadable: 'language' };
    }
    if (!isLspTimeout(timeoutMs)) return { unreadable: 'timeoutMs' };
    // The lookup puts a file's extension in lower case, so ".TS" kept as written would never
    // match. Duplicates go after that step: ".TS" and ".ts" become one. The limit of 32 has
    // already been applied to the list as declared.
    const server = {
      name,
      scope,
      ...fields,
      extensions: [...new Set(extensions.map(extension => extension.toLowerCase()))],
      ...(language !== undefined && { language }),
      timeoutMs,
    };
    return { server: { ...server, digest: lspServerDigest(server) } };
  },
};

const isExtensionList = (value: unknown): value is string[] =>
  Array.isArray(value) &&
  value.length > 0 &&
  value.length <= MAX_LSP_EXTENSIONS &&
  value.every(entry => typeof entry === 'string' && LSP_EXTENSION.test(entry));

const isLspTimeout = (value: unknown): value is number =>
  typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= MAX_LSP_TIMEOUT_MS;

/**
 * Extensions are sorted in a copy, so reordering them in the file keeps the digest while the
 * server's own list stays as it was. A missing language is hashed as null, which keeps the timeout
 * in its place.
 */
export const lspServerDigest = (server: Omit<LocalLspServer, 'digest'>) =>
  digestOf([
    'lsp',
    serverDigest(server),
    [...server.extensions].sort(),
    server.language ?? null,
    server.timeoutMs,
  ]);

// ── Readers ─────────────────────────────────────────────────────────────────────────────────────────────

const folderReads = createKeyedSingleFlight<FolderServers<LocalLspServer>>();

/** A folder's language servers with the digest that trust records. */
export const readFolderLsp = (root: string) => folderReads(root, () => readFolderServerSet(LSP_FILE, root));

export const readLspServers = (absolute: string, file: string, scope: ServerScope) =>
  readServerFile(LSP_FILE, absolute, file, scope);
export const parseLspServers = (text: string, file: string, scope: ServerScope) =>
  parseServerFile(LSP_FILE, text, file, scope);
export const declaredLspServers = (section: unknown, file: string, scope: ServerScope) =>
  declaredIn(LSP_FILE, section, file, scope);
