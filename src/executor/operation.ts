import type { ManagedSettingsReport } from '../policy/managed-settings-report.ts';
import type { CompanyMcp, JudgedServer } from '../policy/mcp-policy.ts';
import type { PathRefusal } from '../policy/path-verdict.ts';
import type { DeviceEnvelope } from './contract/envelope.ts';
import type {
  CommandHold,
  CommandsAnswer,
  GrantRecord,
  GrantRefusal,
  Settlement,
  TrustDigest,
  WriteHold,
} from './contract/messages.ts';

/** What one call learns on its way: passed to everything that acts for it. */
export interface OpContext {
  /** Every grant the call read under, in order; the result is held to exactly these before it leaves. */
  used: GrantRecord[];
  /** Aborts when the relay gives up on the call. */
  signal?: AbortSignal;
  /** The person's own command, typed in the workspace page. */
  local?: true;
  /** The company's word on local MCP servers, when the call carried one. */
  companyMcp?: CompanyMcp;
  /** The path of a person-area read that passed its test. */
  personPath?: string;
  /** Roots of the conversation's added folders. */
  added?: string[];
  /** The command runs for a folder's own hooks or MCP server, trusted at this digest. */
  folderOwned?: FolderOwned;
  /** The command is this MCP server, declared in the folder. */
  mcpServer?: { root: string; server: JudgedServer };
}

export interface FolderOwned {
  root: string;
  digest: string;
  of: 'hooks' | 'mcp';
}

export type CallArgs = Record<string, unknown>;

/** One device operation. Refuses by answering an envelope or throwing a `Refusal`. */
export type Operation = (
  ctx: OpContext,
  sessionId: string,
  args: CallArgs,
) => Promise<DeviceEnvelope> | DeviceEnvelope;

export type Area = 'root' | 'checkpoints' | 'skills' | 'person_larkpin' | 'person_agents';

// ── What operations are made with ───────────────────────────────────────────────────────────────────────

/** The main process's answers, asked afresh each time: the executor remembers none of them. */
export interface MainAnswers {
  rootFor(sessionId: string, folder?: string): Promise<GrantRecord | GrantRefusal>;
  settle(sessionId: string, used: GrantRecord[]): Promise<Settlement>;
  /** The commands switch, or the answer to a command that wants to start. */
  commands(hold?: CommandHold): Promise<CommandsAnswer>;
  /** Holds a shared folder for one change, across the whole app; false while another hold overlaps it. */
  holdWrite(hold: WriteHold): Promise<boolean>;
  /** Ends the hold of that id. Also due after a hold that was not given. */
  commandDone(id: string): void;
}

/** Where this computer keeps things, for the one person this executor serves. */
export interface Places {
  /** The app's data folder. */
  userData: string;
  /** Per-conversation folders of the app, below the data folder. */
  sessionsDir: string;
  /** Names the person's folder of checkpoints. */
  checkpointOwner: string;
  home: string;
  platform: NodeJS.Platform;
}

/** Given to every factory of operations; each names what it uses: `Pick<OperationServices, 'folders' | 'turns'>`. */
export interface OperationServices extends MainAnswers, Places {
  folders: FolderAccess;
  turns: ChangeTurns;
  /** The organization's settings in force; null before any were told. */
  managedReport(): ManagedSettingsReport | null;
}

export interface BaseOptions {
  /** Record the grant under trust, with only these digests. */
  trustDependent?: boolean;
  reliesOn?: readonly TrustDigest[];
  /** Allow naming the first folder by its name: for code that asks again for a grant it recorded earlier. */
  grantName?: boolean;
}

/**
 * How operations reach folders. Each of these asks the main process afresh; nothing is cached, so a revoke
 * shows in the very next answer. Refusals are thrown.
 */
export interface FolderAccess {
  /** The real path of the folder the call works in; records the grant in `ctx.used`. */
  base(
    ctx: OpContext,
    sessionId: string,
    area: unknown,
    folder: unknown,
    options?: BaseOptions,
  ): Promise<string>;
  /** The path to use inside the folder just resolved, when it may begin with a folder's mount name. */
  inFirstFolder(
    ctx: OpContext,
    args: CallArgs,
    root: string,
    relativePath: unknown,
    options?: { asWritten?: boolean },
  ): Promise<unknown>;
  /** Passes while every recorded grant still holds. `command` adds the tests before a command or its output. */
  stillGranted(ctx: OpContext, sessionId: string, options?: { command?: boolean }): Promise<void>;
  /** `stillGranted`, then the test that the turn was decided under the managed settings in force. */
  stillCurrent(ctx: OpContext, sessionId: string, args: CallArgs): Promise<void>;
  /** Creates the missing folders down to this one, running the check before each. */
  mkdirChecked(folder: string, check: () => Promise<void>): Promise<void>;
  addedRootsFor(ctx: OpContext, sessionId: string): Promise<string[]>;
  /** "@name" of every added folder of the last recorded grant. */
  addedMounts(ctx: OpContext): string[];
  /** The absolute path of a relative path inside a root, for reading. */
  safeJoin(root: string, relativePath: unknown): Promise<string>;
  refusalOf(verdict: PathRefusal): DeviceEnvelope;
}

/** What keeps changes and commands apart, across this executor and the whole app. */
export interface ChangeTurns {
  /** True, after asking for the report to be sent again, when the call was decided under other managed settings. */
  staleReport(args: CallArgs): boolean;
  /** Releases the claim, or null when a claim of the other kind overlaps the folder. */
  claimFolder(root: string, kind: 'write' | 'command'): (() => void) | null;
  /** One piece of work at a time per area kind: "root", "checkpoints" or "skills". */
  inWriteTurn<T>(area: string, work: () => Promise<T>): Promise<T>;
}
