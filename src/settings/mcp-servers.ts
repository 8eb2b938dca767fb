import { createKeyedSingleFlight } from '../foundation/async/single-flight.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { hasUrlUserinfo, isHttpFieldName, isHttpFieldValue } from './http-hook-fields.ts';
import {
  declaredIn,
  type FolderServers,
  parseServerFile,
  readFolderServerSet,
  readServerFile,
  type ServerFileRead,
  type ServerKind,
} from './server-files.ts';
import {
  httpServerDigest,
  isServerText,
  type LocalHttpServer,
  type LocalMcpServer,
  type ServerScope,
  serverDigest,
  stdioFields,
} from './server-records.ts';

export const MAX_URL_CHARS = 2_048;
export const MAX_HEADERS = 64;
export const MAX_HEADER_NAME = 256;
/** MCP's own header, which the connection sets. */
const SESSION_HEADER = 'mcp-session-id';

/** The local MCP servers of settings files. */
export const MCP_FILE: ServerKind<LocalMcpServer> = {
  key: 'mcpServers',
  one: 'an MCP server',
  many: 'MCP servers',
  read(name, entry, scope) {
    const transport = mcpServerTransport(entry);
    if (typeof transport !== 'string') return { unreadable: 'type' };
    if (transport === 'http') return httpServer(name, entry, scope);
    if (transport !== 'stdio') {
      const reason = `"${name}" is a ${transport} server; Dovra connects only stdio and http servers on this computer.`;
      return { skipped: reason };
    }
    if ('url' in entry) return { unreadable: 'entry' };
    const fields = stdioFields(entry);
    if (typeof fields === 'string') return { unreadable: fields };
    const server = { name, scope, ...fields };
    return { server: { ...server, digest: serverDigest(server) } };
  },
};

/** How an entry's server is reached. A type that is no text is given back for the caller to refuse. */
export function mcpServerTransport(
  entry: Readonly<Record<string, unknown>>,
  section = MCP_FILE.key,
): unknown {
  const { type = 'stdio' } = entry;
  if (section !== MCP_FILE.key) return 'stdio';
  return type === 'streamable-http' ? 'http' : type;
}

function httpServer(
  name: string,
  entry: Readonly<Record<string, unknown>>,
  scope: ServerScope,
): { server: LocalHttpServer } | { unreadable: string } {
  const { url, headers = {} } = entry;
  if ('command' in entry || 'args' in entry || 'env' in entry) return { unreadable: 'entry' };
  if (!isServerUrl(url)) return { unreadable: 'url' };
  if (!isHeaderRecord(headers)) return { unreadable: 'headers' };
  const server = { name, scope, url, headers: { ...headers } };
  return { server: { ...server, digest: httpServerDigest(server) } };
}

/** The URL may hold variables, so that it need not parse yet. */
const isServerUrl = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= MAX_URL_CHARS &&
  /^https?:\/\/\S/i.test(value) &&
  !/^https?:\/\/[^/?#]*@/i.test(value) &&
  !hasUrlUserinfo(value);

function isHeaderRecord(value: unknown): value is Record<string, string> {
  if (!isRecord(value)) return false;
  const names = Object.keys(value).map(name => name.toLowerCase());
  return (
    names.length <= MAX_HEADERS &&
    new Set(names).size === names.length &&
    !names.includes(SESSION_HEADER) &&
    Object.entries(value).every(
      ([name, text]) =>
        isHttpFieldName(name, MAX_HEADER_NAME) && isServerText(text) && isHttpFieldValue(text, text.length),
    )
  );
}

// ── Readers ─────────────────────────────────────────────────────────────────────────────────────────────

const folderReads = createKeyedSingleFlight<FolderServers<LocalMcpServer>>();

/** A folder's MCP servers with the digest that trust records. Calls share only a read that is under way. */
export const readFolderMcp = (root: string) => folderReads(root, () => readFolderServerSet(MCP_FILE, root));

export const readMcpServers = (absolute: string, file: string, scope: ServerScope) =>
  readServerFile(MCP_FILE, absolute, file, scope);
export const parseMcpServers = (text: string, file: string, scope: ServerScope) =>
  parseServerFile(MCP_FILE, text, file, scope);
export const declaredServers = (section: unknown, file: string, scope: ServerScope) =>
  declaredIn(MCP_FILE, section, file, scope);

/** What to say about a read, unless the reader of hooks says it. */
export const mcpFileNote = (read: ServerFileRead<unknown>) => (read.saidByHooks ? undefined : read.error);
