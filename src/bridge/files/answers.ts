/*
 * Rebuilds values that pass between the main process and the page, member by member, so that
 * nothing unlisted is carried along. Bad input gives a fallback instead of an exception: null for
 * a single record, an empty collection, or a general refusal. Lists follow two policies: grants
 * and content blocks lose their unusable entries, while one bad option rejects a whole folder
 * question. Optional flags appear in a result only when they were exactly true.
 */
import { allRebuilt, entriesOf, isOneOf, membersOf } from '../plain-data.ts';
import { cutWhole, visibleName, visibleText } from '../visible-text.ts';
import {
  BARE_SESSION_ID,
  type ConversationFolders,
  FILES_REFUSAL_CODES,
  type FilesCallResult,
  type FilesContentBlock,
  type FilesGrantView,
  type FilesState,
  type FolderQuestion,
  type FolderQuestionOption,
  type FolderQuestionsListenOptions,
  GENERIC_FAILURE,
  isFolderOptionId,
  isShowableBranch,
  MAX_ASK_LINE,
  MAX_ASK_TEXT,
  MAX_FOLDER_NAME_CHARS,
  MAX_FOLDER_ROOT_CHARS,
  MAX_OPTION_LABEL_CHARS,
  MAX_QUESTION_OPTIONS,
  MAX_REMEMBERED_FOLDERS,
  parseAskId,
  parseGrantId,
  parseSessionId,
  refusal,
} from './contract.ts';

/**
 * `ok` must be a real boolean: 1 or a missing answer gives the generic failure. A success without
 * a content list is still a success, with empty content. A refusal keeps its words even when its
 * code is unknown and becomes TOOL_ERROR.
 */
export function coerceCallResult(value: unknown): FilesCallResult {
  const { ok, content, code, error } = membersOf(value, 'ok', 'content', 'code', 'error') ?? {};
  if (ok === true) return { ok, content: everyUsable(content, coerceBlock) };
  if (ok !== false) return GENERIC_FAILURE;
  return refusal(
    isOneOf(FILES_REFUSAL_CODES, code) ? code : 'TOOL_ERROR',
    typeof error === 'string' ? error : GENERIC_FAILURE.error,
  );
}

/**
 * Returns null for an unknown type or a missing member, which `everyUsable` then leaves out of the
 * content.
 */
export function coerceBlock(value: unknown): FilesContentBlock | null {
  const block = membersOf(value, 'type', 'text', 'data', 'mimeType', 'resource');
  if (!block) return null;
  const { type, text, data, mimeType, resource } = block;
  if (type === 'text' && typeof text === 'string') return { type, text };
  if ((type === 'image' || type === 'audio') && typeof data === 'string' && typeof mimeType === 'string')
    return { type, data, mimeType };
  return type === 'resource' ? coerceResource(resource) : null;
}

function coerceResource(value: unknown): FilesContentBlock | null {
  const { uri, blob, mimeType } = membersOf(value, 'uri', 'blob', 'mimeType') ?? {};
  if (typeof uri !== 'string' || typeof blob !== 'string') return null;
  // Spreading false adds nothing, so a mimeType that is no string is left out and the resource is
  // kept.
  return { type: 'resource', resource: { uri, blob, ...(typeof mimeType === 'string' && { mimeType }) } };
}

/**
 * Null when an id, the name or the mode is wrong; the optional members can't spoil a grant.
 */
export function coerceGrant(value: unknown): FilesGrantView | null {
  const grant = membersOf(value, 'id', 'sessionId', 'name', 'mode', 'filesOnly', 'branch', 'detached');
  if (!grant) return null;
  const { name, mode, filesOnly, branch, detached } = grant;
  const id = parseGrantId(grant.id);
  const sessionId = parseSessionId(grant.sessionId);
  if (id === null || sessionId === null || typeof name !== 'string' || mode !== 'read') return null;
  // A showable branch wins over `detached`. With branch 'two words' and detached true, the branch
  // is dropped and `detached` is kept.
  return {
    id,
    sessionId,
    name: name.slice(0, MAX_FOLDER_NAME_CHARS),
    mode,
    ...(filesOnly === true && { filesOnly }),
    ...(isShowableBranch(branch) ? { branch } : detached === true && { detached }),
  };
}

export function coerceFilesState(value: unknown): FilesState {
  const { ready, grants, filesOnly, multiFolder } =
    membersOf(value, 'ready', 'grants', 'filesOnly', 'multiFolder') ?? {};
  return {
    ready: ready === true,
    grants: everyUsable(grants, coerceGrant),
    ...(filesOnly === true && { filesOnly }),
    ...(multiFolder === true && { multiFolder }),
  };
}

export function coerceConversationFolders(value: unknown): ConversationFolders {
  // Without a prototype, a lookup such as 'constructor' finds nothing that the answer didn't
  // contain.
  const folders: ConversationFolders = Object.create(null);
  if (typeof value !== 'object' || value === null) return folders;
  let kept = 0;
  for (const [sessionId, folder] of Object.entries(value)) {
    // Counts kept entries only, so malformed ones before them use up none of the 500 places.
    if (kept === MAX_REMEMBERED_FOLDERS) break;
    if (!BARE_SESSION_ID.test(sessionId)) continue;
    const { root, name } = membersOf(folder, 'root', 'name') ?? {};
    // An overlong root is skipped rather than cut, because a shortened path would name another
    // folder.
    if (typeof root !== 'string' || root.length > MAX_FOLDER_ROOT_CHARS) continue;
    if (typeof name !== 'string' || name.length > MAX_FOLDER_NAME_CHARS) continue;
    folders[sessionId] = { root, name };
    kept++;
  }
  return folders;
}

const QUESTION_MEMBERS = [
  'id',
  'sessionId',
  'message',
  'detail',
  'options',
  'dismiss',
  'ending',
  'held',
] as const;

/** A question is shown whole or not at all: a person must see every option that main offers. */
export function coerceFolderQuestion(value: unknown): FolderQuestion | null {
  // Reads only the listed members; anything else in the value is ignored.
  const question = membersOf(value, ...QUESTION_MEMBERS);
  if (!question) return null;
  const { message, detail, dismiss, ending, held } = question;
  const id = parseAskId(question.id);
  const sessionId = parseSessionId(question.sessionId);
  const options = coerceOptions(question.options);
  if (id === null || sessionId === null || options === null) return null;
  // The detail may be empty, but a question without a message is dropped.
  if (typeof message !== 'string' || message === '' || typeof detail !== 'string') return null;
  // Closing the question has to mean one of the offered options, so a dismissal that matches none
  // rejects the question.
  const dismissal = options.find(option => option.id === dismiss);
  if (!dismissal) return null;
  return {
    id,
    sessionId,
    message: cutWhole(visibleName(message), MAX_ASK_LINE),
    detail: cutWhole(visibleText(detail), MAX_ASK_TEXT),
    options,
    dismiss: dismissal.id,
    ...(ending === true && { ending }),
    ...(held === true && { held }),
  };
}

function coerceOptions(value: unknown): FolderQuestionOption[] | null {
  // Asks for one entry beyond the limit of 4, so that a fifth is noticed and rejects the list
  // instead of being silently lost.
  const options = entriesOf(value, MAX_QUESTION_OPTIONS + 1);
  if (!options || options.length === 0 || options.length > MAX_QUESTION_OPTIONS) return null;
  // One unusable option makes the whole list null, unlike `everyUsable`.
  return allRebuilt(options, coerceOption);
}

function coerceOption(value: unknown): FolderQuestionOption | null {
  const { id, label } = membersOf(value, 'id', 'label') ?? {};
  if (!isFolderOptionId(id) || typeof label !== 'string' || label === '') return null;
  // The label is made visible before it is cut, so the limit applies to the text as shown, escapes
  // included.
  return { id, label: cutWhole(visibleName(label), MAX_OPTION_LABEL_CHARS) };
}

/** Undefined when the page asks for nothing beyond the plain questions. */
export function coerceFolderQuestionsListenOptions(value: unknown): FolderQuestionsListenOptions | undefined {
  const { endings, holds } = membersOf(value, 'endings', 'holds') ?? {};
  // Flags such as 1 or 'yes' count as not asked, and with neither flag true the result is
  // undefined rather than an empty object.
  if (endings !== true && holds !== true) return undefined;
  return { ...(endings === true && { endings }), ...(holds === true && { holds }) };
}

/**
 * A value that is no array gives an empty list. Null from `read` marks an entry to drop; the order
 * of the rest is kept.
 */
function everyUsable<T>(value: unknown, read: (entry: unknown) => T | null): T[] {
  return Array.isArray(value) ? value.map(read).filter(entry => entry !== null) : [];
}
