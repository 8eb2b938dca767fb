/*
 * Rebuilds the main process's answers to the customize requests into the contract's types, member
 * by member. What cannot be rebuilt goes to refusalOf, which passes on a showable error sentence
 * or gives CUSTOMIZE_UNAVAILABLE. Folder lists are the exception: they have no refusal, so they
 * shrink, down to an empty list.
 */
import { codePointLength, hasControlCharacter } from '../../foundation/text/text.ts';
import { isPositiveSafeInteger } from '../../foundation/text/value-guards.ts';
import { isBridgeFolderRoot, isBridgePath } from '../files/contract.ts';
import { allRebuilt, entriesOf, isOneOf, membersOf } from '../plain-data.ts';
import {
  CUSTOMIZE_SOURCES,
  CUSTOMIZE_UNAVAILABLE,
  type CustomizeDone,
  type CustomizeFolder,
  type CustomizeFolderAdded,
  type CustomizeItem,
  type CustomizeList,
  type CustomizeRefusal,
  type CustomizeText,
  MAX_CUSTOMIZE_FOLDERS,
  MAX_CUSTOMIZE_ITEMS,
  MAX_CUSTOMIZE_TEXT_CHARS,
} from './contract.ts';
import { CUSTOMIZE_KINDS, MAX_CUSTOMIZE_PATH_CHARS } from './names.ts';

const MAX_ERROR_CHARS = 500;

export function coerceCustomizeFolders(value: unknown): CustomizeFolder[] {
  // A broken folder is dropped and the others stay, since flatMap adds nothing for the empty array
  // that replaces a null.
  return (entriesOf(value, MAX_CUSTOMIZE_FOLDERS) ?? []).flatMap(entry => folderFrom(entry) ?? []);
}

export function coerceCustomizeList(value: unknown): CustomizeList {
  const answer = membersOf(value, 'ok', 'items', 'omitted', 'notShown');
  // More than 500 items are cut to the first 500 and not refused. Among those, one broken item
  // voids the list.
  const items = answer?.ok === true ? entriesOf(answer.items, MAX_CUSTOMIZE_ITEMS) : null;
  const rebuilt = items && allRebuilt(items, coerceItem);
  if (!answer || !rebuilt) return refusalOf(value);
  const list: CustomizeList = { ok: true, items: rebuilt };
  // Zero is not positive, so omitted: 2 with notShown: 0 gives a list that has only omitted.
  if (isPositiveSafeInteger(answer.omitted)) list.omitted = answer.omitted;
  if (isPositiveSafeInteger(answer.notShown)) list.notShown = answer.notShown;
  return list;
}

export function coerceItem(value: unknown): CustomizeItem | null {
  const { kind, name, path, source, editable, hiddenBy, overLimit, withFiles } =
    membersOf(value, 'kind', 'name', 'path', 'source', 'editable', 'hiddenBy', 'overLimit', 'withFiles') ??
    {};
  if (!isOneOf(CUSTOMIZE_KINDS, kind) || !isOneOf(CUSTOMIZE_SOURCES, source)) return null;
  if (!isShownName(name) || !isBridgePath(path) || typeof editable !== 'boolean') return null;
  const item: CustomizeItem = { kind, name, path, source, editable };
  // Absent is fine, but a hiddenBy that is no valid path voids the item; dropping it would show a
  // hidden item as one in use.
  if (hiddenBy !== undefined) {
    if (!isBridgePath(hiddenBy)) return null;
    item.hiddenBy = hiddenBy;
  }
  if (!isTrueOrAbsent(overLimit) || !isTrueOrAbsent(withFiles)) return null;
  if (overLimit) item.overLimit = true;
  if (withFiles) item.withFiles = true;
  return item;
}

export function coerceCustomizeText(value: unknown): CustomizeText {
  const { ok, text } = membersOf(value, 'ok', 'text') ?? {};
  // The limit is in code points, and one takes at most two UTF-16 units, so length may reach
  // 524,288. This is the looser bound: 300,000 plain letters pass here, though they are too many
  // to save.
  const fits = ok === true && typeof text === 'string' && text.length <= 2 * MAX_CUSTOMIZE_TEXT_CHARS;
  return fits ? { ok, text } : refusalOf(value);
}

export function coerceCustomizeDone(value: unknown): CustomizeDone {
  const { ok, path } = membersOf(value, 'ok', 'path') ?? {};
  return ok === true && isBridgePath(path) ? { ok, path } : refusalOf(value);
}

export function coerceCustomizeFolderAdded(value: unknown): CustomizeFolderAdded {
  const { ok, cancelled, folder: rawFolder } = membersOf(value, 'ok', 'cancelled', 'folder') ?? {};
  // Looked at before ok and error, so a closed dialog stays a cancellation even when an error
  // comes with it.
  if (cancelled === true) return { ok: false, cancelled };
  const folder = ok === true ? folderFrom(rawFolder) : null;
  return folder ? { ok: true, folder } : refusalOf(value);
}

/** The main process's own sentence when it is one that can be shown, else the neutral refusal. */
function refusalOf(value: unknown): CustomizeRefusal {
  const { ok, error } = membersOf(value, 'ok', 'error') ?? {};
  // The control character check also refuses line breaks, so a shown sentence is one line.
  const shows = typeof error === 'string' && error.length <= MAX_ERROR_CHARS && !hasControlCharacter(error);
  return ok === false && shows ? { ok, error } : CUSTOMIZE_UNAVAILABLE;
}

function folderFrom(value: unknown): CustomizeFolder | null {
  const { root, label } = membersOf(value, 'root', 'label') ?? {};
  return isBridgeFolderRoot(root) && isBridgePath(label) ? { root, label } : null;
}

function isShownName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= 2 * MAX_CUSTOMIZE_PATH_CHARS &&
    codePointLength(value) <= MAX_CUSTOMIZE_PATH_CHARS &&
    !hasControlCharacter(value)
  );
}

function isTrueOrAbsent(value: unknown): value is true | undefined {
  return value === true || value === undefined;
}
