import { hasControlCharacter } from '../../foundation/text/text.ts';
import { hasHalfCharacter } from '../plain-data.ts';

/**
 * What the workspace page and the main process say about the folders shared with conversations. No request
 * carries an absolute path: folders are named by grant or conversation, files by their path inside a folder.
 */
export const FILES_CHANNELS = {
  getGrants: 'corvanta:files:get-grants',
  requestGrant: 'corvanta:files:request-grant',
  revokeGrant: 'corvanta:files:revoke-grant',
  copyGrant: 'corvanta:files:copy-grant',
  restoreFolders: 'corvanta:files:restore-folders',
  endConversation: 'corvanta:files:end-conversation',
  call: 'corvanta:files:call',
  setPrincipal: 'corvanta:files:set-principal',
  changed: 'corvanta:files:changed',
  listenFolderQuestions: 'corvanta:files:listen-folder-questions',
  folderQuestion: 'corvanta:files:folder-question',
  folderQuestionClosed: 'corvanta:files:folder-question-closed',
  answerFolderQuestion: 'corvanta:files:answer-folder-question',
  conversationFolders: 'corvanta:files:conversation-folders',
  openInDefaultApp: 'corvanta:files:open-in-default-app',
} as const;

// ── Limits, in UTF-16 units where they count characters ─────────────────────────────────────────────────

/** Besides a conversation's primary folder. */
export const MAX_ADDED_FOLDERS = 16;
/** Conversations whose folders are remembered for one person. */
export const MAX_REMEMBERED_FOLDERS = 500;
export const MAX_FOLDER_NAME_CHARS = 255;
export const MAX_FOLDER_ROOT_CHARS = 4096;
export const MAX_BRIDGE_PATH_CHARS = 1024;
export const MAX_PATTERN_CHARS = 256;
export const MAX_EXCLUDE_PATTERNS = 32;
export const MAX_QUESTION_OPTIONS = 4;
export const MAX_OPTION_LABEL_CHARS = 80;
/** A question's message as shown. */
export const MAX_ASK_LINE = 4096;
/** A question's detail as shown. */
export const MAX_ASK_TEXT = 16_000;
export const MAX_BRANCH_CHARS = 1024;

// ── Identifiers ─────────────────────────────────────────────────────────────────────────────────────────

/** A conversation as the page names it. */
export const SESSION_ID = /^[A-Za-z0-9_-]{1,128}$/;
/** A conversation as it is remembered on disk. */
export const BARE_SESSION_ID = /^[0-9a-f]{32}$/;
/** Also the form of a folder question's id. */
export const GRANT_ID = /^[0-9a-f]{32}$/;
export const OPTION_ID = /^[a-z][a-z-]{0,31}$/;
/** No character of `SESSION_ID`, so a page can never name a sub-agent's conversation. */
export const SUB_AGENT_SEPARATOR = '~';
export const SUB_AGENT_FRAME = /^[A-Za-z0-9_-]{1,64}$/;
const ACCESS_TOKEN = /^[A-Za-z0-9._~+/=-]{1,16384}$/;

export function parseSessionId(value: unknown): string | null {
  return matching(value, SESSION_ID);
}

export function parseGrantId(value: unknown): string | null {
  return matching(value, GRANT_ID);
}

export function parseAskId(value: unknown): string | null {
  return matching(value, GRANT_ID);
}

export function parseAccessToken(value: unknown): string | null {
  return matching(value, ACCESS_TOKEN);
}

export function isFolderOptionId(value: unknown): value is string {
  return matching(value, OPTION_ID) !== null;
}

/** Whether the child is the conversation of a sub-agent that works for the parent's. */
export function isSubAgentSessionOf(parentId: unknown, childId: unknown): boolean {
  const parent = parseSessionId(parentId);
  if (parent === null || typeof childId !== 'string') return false;
  const prefix = parent + SUB_AGENT_SEPARATOR;
  return childId.startsWith(prefix) && SUB_AGENT_FRAME.test(childId.slice(prefix.length));
}

export function isBridgePath(value: unknown): value is string {
  return isPlainPath(value, MAX_BRIDGE_PATH_CHARS);
}

export function isBridgeFolderRoot(value: unknown): value is string {
  return isPlainPath(value, MAX_FOLDER_ROOT_CHARS);
}

/** A branch name is shown only when git itself could have made it. */
export function isShowableBranch(value: unknown): value is string {
  return isPlainPath(value, MAX_BRANCH_CHARS) && !value.includes('..') && !/[ ~^:?*[\\]/.test(value);
}

// ── Records ─────────────────────────────────────────────────────────────────────────────────────────────

/** The local-file tools that the page may call. Both only read. */
export const DESKTOP_FILES_TOOLS = ['desktop_list_directory', 'desktop_search_files'] as const;
export type DesktopFilesTool = (typeof DESKTOP_FILES_TOOLS)[number];

export function isTool(value: unknown): value is DesktopFilesTool {
  return (DESKTOP_FILES_TOOLS as readonly unknown[]).includes(value);
}

/** Pages keep a refusal's code only when it stands here; some are known only from earlier versions. */
export const FILES_REFUSAL_CODES = [
  'INVALID_ARGUMENTS',
  'UNKNOWN_TOOL',
  'NO_GRANT',
  'OUTSIDE_GRANT',
  'SECRET_PATH',
  'NOT_FOUND',
  'TOO_LARGE',
  'BINARY_FILE',
  'BUDGET_EXHAUSTED',
  'REVOKED',
  'HOST_UNAVAILABLE',
  'TOOL_ERROR',
  'DECLINED',
  'CHANGED',
  'BUSY',
] as const;
export type FilesRefusalCode = (typeof FILES_REFUSAL_CODES)[number];

export interface FilesRefusal {
  ok: false;
  code: FilesRefusalCode;
  /** One sentence for the person or the assistant. */
  error: string;
}

export function refusal(code: FilesRefusalCode, error: string): FilesRefusal {
  return { ok: false, code, error };
}

export const GENERIC_FAILURE = refusal(
  'HOST_UNAVAILABLE',
  'The desktop file host did not answer. Try again.',
);

export interface FilesCallArgs {
  /** Relative to the granted folder; none means the folder itself. */
  path?: string;
  /** Searches only, and always there. */
  pattern?: string;
  excludePatterns?: string[];
}

export interface FilesCallRequest {
  sessionId: string;
  grantId: string;
  name: DesktopFilesTool;
  args: FilesCallArgs;
}

export type FilesContentBlock =
  | { type: 'text'; text: string }
  /** `data` and `blob` are base64. */
  | { type: 'image' | 'audio'; data: string; mimeType: string }
  | { type: 'resource'; resource: { uri: string; blob: string; mimeType?: string } };

export type FilesCallResult = { ok: true; content: FilesContentBlock[] } | FilesRefusal;

export interface FilesGrantView {
  id: string;
  sessionId: string;
  /** The folder's mount name. */
  name: string;
  mode: 'read';
  /** Nothing but the local-file tools works in the folder. */
  filesOnly?: true;
  branch?: string;
  /** The repository's HEAD is on no branch. */
  detached?: true;
}

/** Every grant of one window. */
export interface FilesState {
  ready: boolean;
  grants: FilesGrantView[];
  /** This app can share a folder for reading files only. */
  filesOnly?: true;
  /** This app reaches added folders at "@<name>/". */
  multiFolder?: true;
}

export interface FolderQuestionOption {
  id: string;
  label: string;
}

export interface FolderQuestion {
  id: string;
  sessionId: string;
  /** One line. */
  message: string;
  /** May be empty. */
  detail: string;
  options: FolderQuestionOption[];
  /** The option that closing the question means. */
  dismiss: string;
  /** It is about a conversation that ended. */
  ending?: true;
  /** It stands for a request that the page answers itself. */
  held?: true;
}

export interface FolderQuestionsListenOptions {
  endings?: true;
  holds?: true;
}

/** By bare conversation id: the folder that each conversation works in here. A label, it grants nothing. */
export type ConversationFolders = Record<string, { root: string; name: string }>;

export interface FilesOpenRequest {
  sessionId: string;
  /** A workspace path. */
  path: string;
}

function matching(value: unknown, pattern: RegExp): string | null {
  return typeof value === 'string' && pattern.test(value) ? value : null;
}

function isPlainPath(value: unknown, max: number): value is string {
  if (typeof value !== 'string' || value === '' || value.length > max) return false;
  return !hasControlCharacter(value) && !hasHalfCharacter(value);
}
