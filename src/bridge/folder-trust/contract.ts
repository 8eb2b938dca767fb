import {
  codePointLength,
  firstCodePoints,
  hasControlCharacter,
  withControlCharactersShown,
} from '../../foundation/text/text.ts';
import { isBridgeFolderRoot, parseGrantId, parseSessionId } from '../files/contract.ts';

/** Whether a shared folder's own settings and definitions may act for the assistant: asked and answered. */
export const FOLDER_TRUST_CHANNELS = {
  get: 'corvanta:folder-trust:get',
  set: 'corvanta:folder-trust:set',
  dismiss: 'corvanta:folder-trust:dismiss',
  getRoot: 'corvanta:folder-trust:get-root',
  setRoot: 'corvanta:folder-trust:set-root',
} as const;

// ── Records ─────────────────────────────────────────────────────────────────────────────────────────────

/** The kinds of settings that a person trusts by their content, in the order in which they always travel. */
export const TRUST_KINDS = ['hooks', 'mcp', 'permissions', 'lsp'] as const;
export type TrustKind = (typeof TRUST_KINDS)[number];

export const FOLDER_HOOKS_TRUST = ['none', 'trusted', 'changed'] as const;
export type FolderHooksTrust = (typeof FOLDER_HOOKS_TRUST)[number];

export interface FolderTrustRefusal {
  ok: false;
  error: string;
}

/** What the folder's settings hold now, told whether the folder is trusted or not. */
export interface ShownFolderSettings extends Partial<Record<`${TrustKind}Digest`, string | null>> {
  permissionsAllow?: string[];
  /** Variables that the folder's servers take from the person's environment. */
  mcpVariables?: string[];
  mcpTooManyVariables?: true;
  lspVariables?: string[];
  lspTooManyVariables?: true;
  /** Variables that the folder's settings set for commands. */
  envNames?: string[];
  /** The person's own skills and commands, whatever folder this is. */
  personSkills?: string[];
  /** The person has answered the prompt for exactly this content. */
  answered?: true;
  /** Set when a trust was not recorded because that kind changed after it was shown. */
  hooksChanged?: true;
  mcpChanged?: true;
  permissionsChanged?: true;
  lspChanged?: true;
}

export interface TrustedFolder extends ShownFolderSettings {
  ok: true;
  trusted: true;
  skills: string[];
  agents: string[];
  skillHints?: Record<string, string>;
  hooks: FolderHooksTrust;
  mcp: FolderHooksTrust;
  permissions?: FolderHooksTrust;
  lsp?: FolderHooksTrust;
}

export interface UntrustedFolder extends ShownFolderSettings {
  ok: true;
  trusted: false;
  skillCount: number;
  agentCount: number;
  hasHooks: boolean;
  hasMcp: boolean;
  hasPermissions?: true;
  hasLsp?: true;
}

export type FolderTrustState = TrustedFolder | UntrustedFolder | FolderTrustRefusal;

export const FOLDER_TRUST_UNAVAILABLE: FolderTrustRefusal = { ok: false, error: 'Not available here.' };

/** The digests a choice was made on: null for a kind shown as empty, absent for one that was not shown. */
export type ShownDigests = Partial<Record<TrustKind, string | null>>;

export interface TrustAnswer extends ShownDigests {
  trusted: boolean;
}

export interface FolderTrustRequest {
  sessionId: string;
  grantId: string;
}

export interface FolderTrustChange extends FolderTrustRequest, TrustAnswer {}

export interface FolderTrustRootChange extends TrustAnswer {
  root: string;
}

// ── Limits and values ───────────────────────────────────────────────────────────────────────────────────

/** Entries per person in each list of folders that the device settings keep. */
export const MAX_TRUSTED_FOLDERS = 200;
export const MAX_REPOSITORY_SKILLS = 50;
export const MAX_REPOSITORY_AGENTS = 20;
export const MAX_PERSON_SKILLS = 2 * MAX_REPOSITORY_SKILLS;
export const MAX_TRUST_NAME_CHARS = 255;
/** In code points. */
export const MAX_ARGUMENT_HINT_CHARS = 200;
export const MAX_SETTINGS_FILE_BYTES = 256 * 1024;
/** In code points, one rule and all of them together. */
export const MAX_PERMISSION_RULE_CHARS = 256;
export const MAX_PERMISSION_LIST_CHARS = 2 * MAX_SETTINGS_FILE_BYTES;
/** Past this many, a person cannot review what a folder's servers would be given. */
export const MAX_TRUST_VARIABLES = 32;
export const MAX_SETTINGS_ENV_VARIABLES = 64;
export const MAX_SETTINGS_ENV_NAME_CHARS = 128;

export const HOOKS_DIGEST = /^sha256:[0-9a-f]{64}$/;
export const MCP_VARIABLE_NAME_SOURCE = '[A-Za-z_][A-Za-z0-9_]{0,254}';
export const MCP_VARIABLE_NAME = new RegExp(`^${MCP_VARIABLE_NAME_SOURCE}$`);
export const SETTINGS_ENV_NAME = new RegExp(`^[A-Za-z_][A-Za-z0-9_]{0,${MAX_SETTINGS_ENV_NAME_CHARS - 1}}$`);

/** Characters that do not show, so that two different rules would look the same to the person. */
export const HIDDEN_CHARACTER =
  /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\p{Mn}\p{Me}\p{Co}\p{Cn}\p{Cs}\u00a0\u1680\u2000-\u200a\u202f\u205f\u2800\u3000]/u;

export function hasHiddenCharacter(text: string): boolean {
  return HIDDEN_CHARACTER.test(text);
}

export function isHooksDigest(value: unknown): value is string {
  return typeof value === 'string' && HOOKS_DIGEST.test(value);
}

/** The name of a skill, agent or command: one that can stand in a path and in a line. */
export function isTrustName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length > 0 &&
    value.length <= MAX_TRUST_NAME_CHARS &&
    !/[/\\]/.test(value) &&
    !hasControlCharacter(value)
  );
}

export function ruleFits(rule: string): boolean {
  return rule.length <= 2 * MAX_PERMISSION_RULE_CHARS && codePointLength(rule) <= MAX_PERMISSION_RULE_CHARS;
}

/** An argument hint as one line for the page's menus, or null when nothing is left of it. */
export function argumentHintLine(text: string): string | null {
  const line = text.replace(/\s+/g, ' ').trim();
  return firstCodePoints(withControlCharactersShown(line), MAX_ARGUMENT_HINT_CHARS) || null;
}

// ── Requests ────────────────────────────────────────────────────────────────────────────────────────────

export function rebuildFolderTrustRequest(sessionId: unknown, grantId: unknown): FolderTrustRequest | null {
  const session = parseSessionId(sessionId);
  const grant = parseGrantId(grantId);
  return session !== null && grant !== null ? { sessionId: session, grantId: grant } : null;
}

/** The digests stand in the order of the kinds, and none may follow one that was not shown. */
export function rebuildTrustAnswer(trusted: unknown, ...shown: unknown[]): TrustAnswer | null {
  if (typeof trusted !== 'boolean') return null;
  const answer: TrustAnswer = { trusted };
  let ended = false;
  for (const [position, kind] of TRUST_KINDS.entries()) {
    const digest = shown[position];
    if (digest === undefined) {
      ended = true;
    } else {
      if (ended || !(digest === null || isHooksDigest(digest))) return null;
      answer[kind] = digest;
    }
  }
  return answer;
}

export function rebuildFolderTrustChange(
  sessionId: unknown,
  grantId: unknown,
  trusted: unknown,
  ...shown: unknown[]
): FolderTrustChange | null {
  const request = rebuildFolderTrustRequest(sessionId, grantId);
  const answer = rebuildTrustAnswer(trusted, ...shown);
  return request && answer && { ...request, ...answer };
}

export function rebuildFolderTrustRootChange(
  root: unknown,
  trusted: unknown,
  ...shown: unknown[]
): FolderTrustRootChange | null {
  const answer = rebuildTrustAnswer(trusted, ...shown);
  return answer && isBridgeFolderRoot(root) ? { root, ...answer } : null;
}

/**
 * The shown digests as they travel: by position, up to the first kind that was not shown. A folder without permission
 * rules shows no digest of them, also when it has language servers.
 */
export function shownTrustDigests({ hooks, mcp, permissions, lsp }: ShownDigests): (string | null)[] {
  const digests: (string | null)[] = [];
  for (const digest of [hooks, mcp, lsp === undefined ? permissions : (permissions ?? null), lsp]) {
    if (digest === undefined) break;
    digests.push(digest);
  }
  return digests;
}
