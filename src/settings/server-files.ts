import { MAX_SETTINGS_FILE_BYTES, MAX_TRUST_VARIABLES } from '../bridge/folder-trust/contract.ts';
import { boundedReadFailure, readBoundedFile } from '../foundation/files/bounded-read.ts';
import type { FileIdentity } from '../foundation/paths/file-probes.ts';
import { cappedText } from '../foundation/text/text.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { MCP_SERVER_NAME } from '../policy/env-names.ts';
import { readFolderSettingsFile } from '../policy/read-in-folder.ts';
import {
  folderServersDigest,
  type LocalMcpServer,
  referencedVariables,
  type ServerScope,
} from './server-records.ts';
import { FOLDER_SETTINGS, FOLDER_SETTINGS_FILES, hooksSayWhy, parsedSettings } from './settings-files.ts';

export const MAX_SERVERS_PER_FILE = 32;
const MAX_SHOWN_NAME_CHARS = 80;

/** A kind of servers that settings files declare in a section of their own. */
export interface ServerKind<Server extends LocalMcpServer> {
  key: string;
  /** As in "is not <one> Dovra can read" and "none of its <many> started". */
  one: string;
  many: string;
  /** Reads one entry, or names the field that can't be read: "entry" when it is the entry itself. */
  read(
    name: string,
    entry: Readonly<Record<string, unknown>>,
    scope: ServerScope,
  ): { server: Server } | { skipped: string } | { unreadable: string };
}

/** An entry that this computer does not connect. */
export interface SkippedServer {
  name: string;
  scope: ServerScope;
  reason: string;
}

export interface ServerFileRead<Server> {
  servers: Server[];
  skipped: SkippedServer[];
  /** Why nothing of the file started. */
  error?: string;
  /** The reader of hooks reports the same trouble with this file. */
  saidByHooks?: true;
  opened?: FileIdentity;
}

export interface FolderServers<Server> extends ServerFileRead<Server> {
  /** What trusting the folder's servers covers; null when there is nothing to trust. */
  digest: string | null;
  /** The names of the variables that the servers take from the person's environment. */
  variables: string[];
  /** The settings file that each name comes from. */
  fileOf: Record<string, string>;
}

export const serverFileError = (kind: { many: string }, subject: string, why: string) =>
  `${subject} ${why}, so none of its ${kind.many} started.`;

// ── One section, one file ───────────────────────────────────────────────────────────────────────────────

/** The servers of a section. One entry that can't be read refuses them all, so that no set is half read. */
export function declaredIn<Server extends LocalMcpServer>(
  kind: ServerKind<Server>,
  section: unknown,
  file: string,
  scope: ServerScope,
): ServerFileRead<Server> {
  const read: ServerFileRead<Server> = { servers: [], skipped: [] };
  const unreadable = (subject: string) =>
    refused<Server>(serverFileError(kind, `${subject} in ${file}`, `is not ${kind.one} Dovra can read`));
  if (section === undefined) return read;
  if (!isRecord(section)) return unreadable(`"${kind.key}"`);
  const entries = Object.entries(section);
  if (entries.length > MAX_SERVERS_PER_FILE) {
    return refused(serverFileError(kind, file, `sets up more than ${MAX_SERVERS_PER_FILE} ${kind.many}`));
  }
  for (const [name, entry] of entries) {
    if (!MCP_SERVER_NAME.test(name)) {
      return unreadable(`The server name "${cappedText(name, MAX_SHOWN_NAME_CHARS)}"`);
    }
    const found = isRecord(entry) ? kind.read(name, entry, scope) : { unreadable: 'entry' };
    if ('unreadable' in found) {
      return unreadable(found.unreadable === 'entry' ? `"${name}"` : `The ${found.unreadable} of "${name}"`);
    }
    if ('skipped' in found) read.skipped.push({ name, scope, reason: found.skipped });
    else read.servers.push(found.server);
  }
  return read;
}

const refused = <Server>(error: string): ServerFileRead<Server> => ({ servers: [], skipped: [], error });

export function parseServerFile<Server extends LocalMcpServer>(
  kind: ServerKind<Server>,
  text: string,
  file: string,
  scope: ServerScope,
): ServerFileRead<Server> {
  const parsed = parsedSettings(text);
  if ('why' in parsed) return { ...refused(serverFileError(kind, file, parsed.why)), saidByHooks: true };
  return declaredIn(kind, parsed.settings?.[kind.key], file, scope);
}

export async function readServerFile<Server extends LocalMcpServer>(
  kind: ServerKind<Server>,
  absolute: string,
  file: string,
  scope: ServerScope,
): Promise<ServerFileRead<Server>> {
  try {
    const { text, opened } = await readBoundedFile(absolute, MAX_SETTINGS_FILE_BYTES, { strictUtf8: true });
    return { ...parseServerFile(kind, text, file, scope), opened };
  } catch (failure) {
    const why = boundedReadFailure(failure, MAX_SETTINGS_FILE_BYTES);
    if (why === null) return { servers: [], skipped: [] };
    return {
      ...refused(serverFileError(kind, file, why)),
      ...(hooksSayWhy(failure) && { saidByHooks: true }),
    };
  }
}

// ── A folder ────────────────────────────────────────────────────────────────────────────────────────────

/** The servers of a folder's settings files with what a person reviews before they trust them. */
export async function readFolderServerSet<Server extends LocalMcpServer>(
  kind: ServerKind<Server>,
  root: string,
): Promise<FolderServers<Server>> {
  const nothing = { digest: null, variables: [], fileOf: {} };
  try {
    const { fileOf, ...read } = await readFolderServers(kind, root);
    if (read.error !== undefined) return { ...read, ...nothing };
    const variables = referencedVariables(read.servers);
    if (variables.length > MAX_TRUST_VARIABLES) {
      const why = `reads ${variables.length} variables from your environment, too many to review (at most ${MAX_TRUST_VARIABLES})`;
      return { ...refused(serverFileError(kind, FOLDER_SETTINGS, why)), ...nothing, variables };
    }
    return { ...read, digest: folderServersDigest(read.servers), variables, fileOf };
  } catch {
    return { ...refused(serverFileError(kind, FOLDER_SETTINGS, 'could not be read')), ...nothing };
  }
}

/** Merges a folder's files by name: the later file's entry wins, in the place where the name stood first. */
async function readFolderServers<Server extends LocalMcpServer>(
  kind: ServerKind<Server>,
  root: string,
): Promise<ServerFileRead<Server> & Pick<FolderServers<Server>, 'fileOf'>> {
  const reads = await Promise.all(FOLDER_SETTINGS_FILES.map(file => readOneOfFolder(kind, root, file)));
  const failed = reads.find(read => read.error !== undefined);
  if (failed) return { ...failed, fileOf: {} };

  const byName = new Map<string, { file: string; server?: Server; skipped?: SkippedServer }>();
  for (const [i, file] of FOLDER_SETTINGS_FILES.entries()) {
    for (const server of reads[i]!.servers) byName.set(server.name, { file, server });
    for (const skipped of reads[i]!.skipped) byName.set(skipped.name, { file, skipped });
  }
  const entries = [...byName.values()];
  return {
    servers: entries.flatMap(entry => entry.server ?? []),
    skipped: entries.flatMap(entry => entry.skipped ?? []),
    fileOf: Object.fromEntries([...byName].map(([name, { file }]) => [name, file])),
  };
}

const readOneOfFolder = <Server extends LocalMcpServer>(
  kind: ServerKind<Server>,
  root: string,
  file: string,
) =>
  readFolderSettingsFile(
    root,
    file,
    (absolute): Promise<ServerFileRead<Server>> => readServerFile(kind, absolute, file, 'project'),
    (subject, why): ServerFileRead<Server> => ({
      ...refused(serverFileError(kind, subject, why)),
      saidByHooks: true,
    }),
  );
