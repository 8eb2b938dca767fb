import type { AttentionRequest } from '../../bridge/notifications/contract.ts';
import type { HttpHookPolicy } from '../../policy/http-hook-policy.ts';
import type { ManagedSettingsReport } from '../../policy/managed-settings-report.ts';
import type { McpPolicy } from '../../policy/mcp-policy.ts';
import type { ManagedNetwork } from '../../policy/policy-views.ts';
import type { DesktopAnswer, DesktopControlState, DesktopRefusal, DesktopRequest } from './desktop.ts';
import type { DeviceEnvelope } from './envelope.ts';

/**
 * What the main process and a device executor say to each other. The executor keeps no grant, switch or
 * policy of its own: it asks at every act, and each answer carries the id of its question.
 */

// ── Records ─────────────────────────────────────────────────────────────────────────────────────────────

/** The four digests of a folder's own settings that a person may have trusted. */
export const TRUST_DIGESTS = ['trustedHooks', 'trustedMcp', 'trustedPermissions', 'trustedLsp'] as const;
export type TrustDigest = (typeof TRUST_DIGESTS)[number];

export interface LinkedGit {
  gitDir: string;
  commonDir: string;
}

/** One folder of a conversation, computed afresh by the main process at each question. */
export interface GrantRecord extends Partial<Record<TrustDigest, string>> {
  root: string;
  /** Ids of every grant of this conversation on the root, across the person's windows. */
  grants: string[];
  filesOnly?: true;
  linkedGit?: LinkedGit;
  /** The root is a separate copy of a repository, made from `copyOrigin`. */
  copy?: true;
  copyOrigin?: string;
  trusted?: true;
  repositoryHooksOff?: true;
  mcp?: McpPolicy;
  httpHooks?: HttpHookPolicy;
  everGranted?: string[];
  everGrantedIncomplete?: true;
  /** The mount name of this folder, and those of all the conversation's folders, the first folder first. */
  folder: string;
  folders: string[];
}

export interface GrantRefusal {
  error: string;
  code: 'no_grant' | 'no_folder';
}

export type Settlement = { ok: true } | { ok?: false; error: string; code: 'no_grant' };

/** 32 lower-case hex characters: the id of a command or write hold. */
export const HOLD_ID = /^[0-9a-f]{32}$/;
/** The lower-case hex SHA-256 of a conversation's session id. */
export const SESSION_KEY = /^[0-9a-f]{64}$/;

export interface CommandHold {
  id: string;
  root: string;
  added?: string[];
  session?: string;
  /** To run outside the command sandbox, and who approved that. */
  outside?: boolean;
  by?: 'person' | 'bypass';
  /** The person's own command, typed in the workspace page. */
  local?: boolean;
}

export interface WriteHold {
  id: string;
  root: string;
}

export type CommandsAnswer =
  'on' | 'off' | 'busy' | 'outside-off' | 'outside-unapproved' | 'outside-bypass-off' | 'outside-bypass-left';

export interface SandboxReport {
  state: 'available' | 'unavailable' | 'setup_required' | 'unknown';
  reason?: string;
}

export interface SandboxTurnGrant {
  id: number;
  othersRanSince: boolean;
  refused?: true;
  background?: true;
  holder?: 'same-account' | 'other-account' | 'unknown';
}

export type RelayStatus = 'open' | 'error' | 'signed-out';

/** The exit code that says: every command this executor ran is confirmed stopped. */
export { COMMANDS_STOPPED_EXIT } from '../../foundation/processes/commands-exit.ts';

// ── To the executor ─────────────────────────────────────────────────────────────────────────────────────

export interface StartMessage {
  kind: 'start';
  apiBase: string;
  customerId: number;
  userId: number;
  deviceId: string;
  managedSettings?: ManagedSettingsReport;
  /** The PATH of the person's login shell, for the commands the executor runs. */
  loginPath?: string;
  sessionsDir: string;
  userData: string;
  helpers: { ktzWin?: string; applySeccomp?: string };
}

export type ToExecutor =
  | StartMessage
  | { kind: 'grant'; id: number; grant: GrantRecord | GrantRefusal }
  | { kind: 'settlement'; id: number; settlement: Settlement }
  | { kind: 'commands'; id: number; commands: CommandsAnswer }
  | { kind: 'write-hold'; id: number; held: boolean }
  | { kind: 'managed-network'; id: number; network: ManagedNetwork }
  | { kind: 'worktree'; id: number; answer: DeviceEnvelope }
  | { kind: 'desktop'; id: number; answer: DesktopAnswer | DesktopRefusal }
  | { kind: 'desktop-state'; id: number; state: DesktopControlState }
  | { kind: 'signature'; id: number; signature: string | null }
  | ({ kind: 'sandbox-turn' } & SandboxTurnGrant)
  | { kind: 'local-run'; id: number; sessionId: string; args: Record<string, unknown> }
  | { kind: 'local-stop'; id: number }
  | { kind: 'app-git'; id: number; request: unknown }
  | { kind: 'reprobe'; pathFirst?: string[] }
  | { kind: 'managed-settings'; report: ManagedSettingsReport }
  | { kind: 'stop-commands' }
  | { kind: 'stop-command'; id: string }
  | { kind: 'exit' };

/** The main process speaks for the app itself: a message of a kind has that kind's fields. */
export function isMainMessage(message: unknown): message is ToExecutor {
  return typeof message === 'object' && message !== null && 'kind' in message;
}

// ── To the main process ─────────────────────────────────────────────────────────────────────────────────

/** Questions: each is answered by the message of the same kind and id ("sign" by "signature"). */
export type ExecutorQuestion =
  | { kind: 'grant'; id: number; sessionId: string; folder?: string }
  | { kind: 'settlement'; id: number; sessionId: string; used: GrantRecord[] }
  | { kind: 'commands'; id: number; hold?: CommandHold }
  | { kind: 'write-hold'; id: number; hold: WriteHold }
  | { kind: 'managed-network'; id: number }
  | { kind: 'worktree'; id: number; sessionId: string; request: unknown }
  | { kind: 'desktop'; id: number; request: DesktopRequest }
  | { kind: 'desktop-state'; id: number }
  | { kind: 'sign'; id: number; nonce: string }
  | { kind: 'sandbox-turn'; id: number };

export type ExecutorNotice =
  | { kind: 'command-done'; id: string }
  | { kind: 'worktree-cancel'; id: number }
  | { kind: 'desktop-cancel'; id: number }
  | { kind: 'sandbox-turn-release'; id: number }
  | { kind: 'sandbox-turn-background'; id: number; on: boolean }
  | { kind: 'command'; pid: number; running: boolean }
  | ({ kind: 'sandbox' } & SandboxReport)
  | { kind: 'capabilities'; shell: boolean; python: boolean | null }
  | { kind: 'status'; status: RelayStatus; refusal?: 401 | 403 }
  | { kind: 'attention'; request: AttentionRequest }
  | { kind: 'local-result'; id: number; envelope: DeviceEnvelope }
  | { kind: 'app-git-result'; id: number; answer: unknown };

export type FromExecutor = ExecutorQuestion | ExecutorNotice;
