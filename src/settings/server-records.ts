import { MCP_VARIABLE_NAME_SOURCE } from '../bridge/folder-trust/contract.ts';
import { randomHex } from '../foundation/text/random-hex.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { MCP_ENV_NAME } from '../policy/env-names.ts';
import { digestOf, sortedPairs } from './settings-digest.ts';

/** Whose settings declare a server: the person's own file, or a shared folder's. */
export type ServerScope = 'person' | 'project';

/** A server that runs as a program of this computer and speaks over its standard streams. */
export interface LocalStdioServer {
  name: string;
  scope: ServerScope;
  command: string;
  args: string[];
  env: Record<string, string>;
  digest: string;
}

export interface LocalHttpServer {
  name: string;
  scope: ServerScope;
  url: string;
  headers: Record<string, string>;
  digest: string;
}

export type LocalMcpServer = LocalStdioServer | LocalHttpServer;
export const isHttpServer = <Stdio extends LocalStdioServer>(
  server: Stdio | LocalHttpServer,
): server is LocalHttpServer => 'url' in server;

export const MAX_SERVER_TEXT_CHARS = 8_000;
export const MAX_ARGS = 128;
export const MAX_ENV = 64;

export const isServerText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_SERVER_TEXT_CHARS && !value.includes('\0');

export type StdioFields = Pick<LocalStdioServer, 'command' | 'args' | 'env'>;

/** The program of an entry, or the name of the first field that can't be read. */
export function stdioFields(entry: Readonly<Record<string, unknown>>): StdioFields | keyof StdioFields {
  const { command, args = [], env = {} } = entry;
  if (!isServerText(command) || command.trim() === '') return 'command';
  if (!Array.isArray(args) || args.length > MAX_ARGS || !args.every(isServerText)) return 'args';
  return isServerEnv(env) ? { command, args, env: { ...env } } : 'env';
}

const isServerEnv = (value: unknown): value is Record<string, string> =>
  isRecord(value) &&
  Object.keys(value).length <= MAX_ENV &&
  Object.entries(value).every(([name, text]) => MCP_ENV_NAME.test(name) && isServerText(text));

// ── Digests ─────────────────────────────────────────────────────────────────────────────────────────────

/** Keeps the digests of the person's own servers, which leave the computer, from being guessed at. */
const PERSON_DIGEST_KEY = randomHex();

const scopeParts = (scope: ServerScope) => (scope === 'person' ? [PERSON_DIGEST_KEY, scope] : [scope]);

export const serverDigest = ({ scope, name, command, args, env }: Omit<LocalStdioServer, 'digest'>) =>
  digestOf([...scopeParts(scope), name, command, args, sortedPairs(env)]);

export const httpServerDigest = ({ scope, name, url, headers }: Omit<LocalHttpServer, 'digest'>) =>
  digestOf([...scopeParts(scope), name, 'http', url, sortedPairs(headers)]);

/** What trusting a folder's servers covers; null when it has none. */
export const folderServersDigest = (servers: readonly { digest: string }[]) =>
  servers.length > 0 ? digestOf(servers.map(server => server.digest).sort()) : null;

// ── Variables ───────────────────────────────────────────────────────────────────────────────────────────

/** A reference to a variable of the person's environment, "${NAME}" or "${NAME:-default}". */
export const VARIABLE_REFERENCE = new RegExp(`\\$\\{(${MCP_VARIABLE_NAME_SOURCE})(?::-([^}]*))?\\}`, 'g');

/** The texts of a declaration that may refer to variables, in the order in which they are filled in. */
export const declaredTexts = (server: LocalMcpServer) =>
  isHttpServer(server)
    ? [server.url, ...Object.values(server.headers)]
    : [server.command, ...server.args, ...Object.values(server.env)];

/** The names of the variables that servers take from the person's environment. */
export function referencedVariables(servers: readonly LocalMcpServer[]): string[] {
  const references = servers.flatMap(declaredTexts).flatMap(text => [...text.matchAll(VARIABLE_REFERENCE)]);
  return [...new Set(references.map(([, name]) => name!))].sort();
}
