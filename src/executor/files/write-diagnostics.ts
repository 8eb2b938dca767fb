/*
 * Turns a finished write into a request to a language server, or into a status that tells why none
 * was asked. The checks run from the general to the particular: whether commands may run at all,
 * whether the folder's grant can be used, and which declared server fits the file. Only then are
 * the script, the shell and the environment put together. Settings and grants are read anew for
 * each write and once more in `admitted`, so nothing is remembered here between calls. Along the
 * way the pool is told which servers may go on running.
 */
import { join } from 'node:path';
import { untilAborted } from '../../foundation/async/until-aborted.ts';
import { withLoginPath } from '../../foundation/paths/search-path.ts';
import { resolvePersonShell } from '../../git/person-shell.ts';
import { commandsModeAsync } from '../../policy/commands-mode.ts';
import { commandsUnruled } from '../../policy/managed-settings-report.ts';
import { personEnvironment } from '../../policy/person/person-environment.ts';
import { createPersonExecGate, personRoots } from '../../policy/person/person-exec.ts';
import { expandedServer, serverScript } from '../../settings/expanded-server.ts';
import { extensionOf, languageOf, serverFor } from '../../settings/lsp-for-file.ts';
import { type LocalLspServer, readFolderLsp, readLspServers } from '../../settings/lsp-servers.ts';
import { PERSON_SETTINGS, PERSON_SETTINGS_SHOWN } from '../../settings/settings-files.ts';
import { answerFilter } from '../../settings/withheld-values.ts';
import type { LoginPathOutside } from '../commands/login-path.ts';
import type { GrantRecord } from '../contract/messages.ts';
import { underTrust } from '../grants.ts';
import type { DiagnosticsCheck } from '../language-servers/contract.ts';
import type { LspPool } from '../language-servers/lsp-pool.ts';
import type { OpContext, OperationServices } from '../operation.ts';

export interface WriteDiagnosticsDeps
  extends Pick<
    OperationServices,
    'folders' | 'rootFor' | 'commands' | 'managedReport' | 'home' | 'platform'
  > {
  pool: Pick<LspPool, 'check' | 'stopRoot' | 'stopAll'>;
  /** The environment that the person's programs start from. */
  env: NodeJS.ProcessEnv;
  loginPathOutside: LoginPathOutside;
}

/** A text file that was just written in a shared folder. */
export interface WrittenText {
  /** The call's own words for where it is. */
  folder: unknown;
  /**
   * Its extension chooses the server; the server itself is told the path in `file`.
   */
  relPath: string;
  file: string;
  /**
   * Empty when the write made the file.
   */
  before: string;
  after: string;
}

const OFF: DiagnosticsCheck = { status: 'off' };

/**
 * Asks the file's language server what a write changed. The servers run as the person and outside the command sandbox:
 * the person's own ones, and a folder's ones only while the person trusts them as they read now.
 */
export function createWriteDiagnostics(deps: WriteDiagnosticsDeps) {
  const { folders, rootFor, commands, managedReport, home, platform, env, pool, loginPathOutside } = deps;

  /** Never fails: the write was made, whatever becomes of its diagnostics. */
  async function writeDiagnostics(
    ctx: OpContext,
    sessionId: string,
    written: WrittenText,
  ): Promise<DiagnosticsCheck> {
    try {
      // The `await` matters: without it a rejection would leave through the returned promise and
      // pass the catch by.
      return await diagnose(ctx, sessionId, written);
    } catch {
      return { status: 'failed' };
    }
  }

  async function diagnose(
    ctx: OpContext,
    sessionId: string,
    { folder, relPath, file, before, after }: WrittenText,
  ): Promise<DiagnosticsCheck> {
    if (!(await serversAllowed())) {
      // This stops the servers of all roots, not just of this one, since the mode and the report
      // are not tied to a folder. The answer does not wait for it.
      void pool.stopAll();
      return OFF;
    }
    const root = await folders.base(ctx, sessionId, 'root', folder);
    const named = typeof folder === 'string' ? folder : undefined;
    // Asks for the grant at the moment of each call. Comparing it with `root` turns down a folder
    // name that has come to stand for another place.
    const grantNow = async () => usableGrant(await rootFor(sessionId, named), root);
    const declared = await untilAborted(readDeclared(root), ctx.signal);
    // Looked up after the settings were read, so that a grant withdrawn during that read still
    // counts.
    const grant = await grantNow();
    if (!grant) {
      // The empty set keeps nothing: without a usable grant all servers of this root have to end.
      void pool.stopRoot(root, new Set());
      return OFF;
    }

    const { person } = declared;
    const trusted = trustedServers(declared, grant);
    // Names the servers that may stay. An edited declaration has a new digest and so a new key,
    // which leaves its old process out of the set. This comes before the choice of a server, so it
    // also happens for files that none of them handles.
    void pool.stopRoot(root, new Set([...person, ...trusted].map(server => keyOf(root, server))));
    const server = serverFor(relPath, person, trusted);
    // The second look treats the folder's servers as if they were trusted. A hit there means that
    // only the trust is missing, and the answer becomes 'untrusted' instead of 'no_server'.
    if (!server) return withoutServer(relPath, serverFor(relPath, person, declared.folder));
    const about = { server: server.name, language: languageOf(server, relPath) };

    // The same environment fills in the variables of the declaration and is the basis for the one
    // that the program gets.
    const personEnv = personEnvironment(env);
    const expanded = expandedServer(server, personEnv, platform === 'win32');
    if (!('server' in expanded)) return { status: 'failed', ...about };
    const run = await personProgram(ctx, grant, personEnv);
    // The answer of a folder's server rests on the trust in it, so the grant is recorded along
    // with that field. A person's own server needs no such record.
    if (server.scope === 'project') ctx.used.push(underTrust(grant, ['trustedLsp']));

    return pool.check({
      key: keyOf(root, server),
      name: server.name,
      language: about.language,
      root,
      file,
      before,
      after,
      budgetMs: server.timeoutMs,
      script: serverScript(expanded.server),
      withhold: answerFilter(expanded.server),
      ...run,
      // Repeats the checks against the present state, because the settings or the grant may have
      // changed since the request was made. Servers are compared by digest, so one that was edited
      // under its old name is refused. For a folder's server, a change to any server of that
      // folder is enough, since the trust covers them together.
      async admitted() {
        if (!(await serversAllowed())) return false;
        const [now, readNow] = await Promise.all([grantNow(), readDeclared(root)]);
        if (!now) return false;
        const allowed = server.scope === 'person' ? readNow.person : trustedServers(readNow, now);
        return allowed.some(({ digest }) => digest === server.digest);
      },
    });
  }

  async function serversAllowed(): Promise<boolean> {
    const report = managedReport();
    // An unknown report counts as a no, just as one with rules for commands does.
    return (await commandsModeAsync(() => commands())) === 'on' && report !== null && commandsUnruled(report);
  }

  async function readDeclared(root: string): Promise<DeclaredServers> {
    const [person, folder] = await Promise.all([
      readLspServers(join(home, PERSON_SETTINGS), PERSON_SETTINGS_SHOWN, 'person'),
      readFolderLsp(root),
    ]);
    return { person: person.servers, folder: folder.servers, digest: folder.digest };
  }

  /** The shell and the environment that nothing in a shared folder could have changed. */
  async function personProgram(ctx: OpContext, grant: GrantRecord, personEnv: NodeJS.ProcessEnv) {
    const { everGranted, everGrantedIncomplete } = grant;
    const used = [...new Set(ctx.used.map(({ root }) => root))];
    // A missing list of earlier grants is treated like an incomplete one, and `personRoots` is
    // told so.
    const complete = everGranted !== undefined && !everGrantedIncomplete;
    const { execRoots } = personRoots(used, everGranted, home, complete);
    const gate = createPersonExecGate({ platform, execRoots, signal: ctx.signal });
    // The login path is merged in before the gate sees the environment, so its entries are
    // examined like those of the person's own PATH.
    const [shell, gatedEnv] = await Promise.all([
      gate.program(resolvePersonShell(platform, personEnv, execRoots)),
      loginPathOutside(used).then(loginPath => gate.env(withLoginPath(personEnv, loginPath))),
    ]);
    // Without an admitted shell the field is left out altogether.
    return { ...(shell && { shell }), env: gatedEnv };
  }

  return writeDiagnostics;
}

export type WriteDiagnostics = ReturnType<typeof createWriteDiagnostics>;

interface DeclaredServers {
  person: LocalLspServer[];
  folder: LocalLspServer[];
  /** Of the folder's servers together. */
  digest: string | null;
}

/**
 * A path cannot contain a NUL character, so root and digest cannot run into each other.
 */
const keyOf = (root: string, server: LocalLspServer) => `${root}\0${server.digest}`;

/**
 * All of the folder's servers or none, because one digest covers them together. The check for null
 * keeps a folder without a digest from matching a grant that has null there too.
 */
function trustedServers({ folder, digest }: DeclaredServers, grant: GrantRecord): LocalLspServer[] {
  return digest !== null && digest === grant.trustedLsp ? folder : [];
}

function usableGrant(
  grant: Awaited<ReturnType<OperationServices['rootFor']>>,
  root: string,
): GrantRecord | null {
  // A grant for files only is a grant to read and write, not to run programs, so it counts as none
  // here.
  return 'error' in grant || grant.root !== root || grant.filesOnly ? null : grant;
}

function withoutServer(relPath: string, untrusted: LocalLspServer | undefined): DiagnosticsCheck {
  if (untrusted) {
    return { status: 'untrusted', server: untrusted.name, language: languageOf(untrusted, relPath) };
  }
  // With no server to name the language, the extension stands in: 'notes.TXT' gives '.txt', and
  // 'Makefile' has none, so the field is left out.
  const language = extensionOf(relPath);
  return { status: 'no_server', ...(language && { language }) };
}
