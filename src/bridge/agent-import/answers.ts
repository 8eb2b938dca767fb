/*
 * Turns the untyped answers to an import request into the contract's types, copying only known
 * members. Each answer is read with membersOf, and its lists go through everyOf, which rebuilds
 * every entry or gives null. A null anywhere makes the whole answer IMPORT_UNAVAILABLE. Answers
 * without ok: true go to refusalOf, which keeps a showable error sentence.
 */
import { allRebuilt, entriesOf, isOneOf, membersOf } from '../plain-data.ts';
import {
  IMPORT_KINDS,
  IMPORT_UNAVAILABLE,
  type ImportDetection,
  type ImportItem,
  type ImportNote,
  type ImportRefusal,
  type ImportReport,
  isText,
  MAX_IMPORT_ITEMS,
  MAX_IMPORT_NEEDS,
  textOf,
} from './contract.ts';

/** Every chosen item, and the ignore file that keeps a folder's local settings out of git. */
const MAX_REPORTED = MAX_IMPORT_ITEMS + 1;

/** Whole or unavailable: a person must not choose from a list that lost some of its lines. */
export function coerceImportDetection(value: unknown): ImportDetection {
  const answer = membersOf(value, 'ok', 'error', 'items', 'notes');
  if (answer?.ok !== true) return refusalOf(answer);
  const items = everyOf(answer.items, MAX_IMPORT_ITEMS, rebuildItem);
  const notes = rebuildNotes(answer.notes);
  if (!items || !notes) return IMPORT_UNAVAILABLE;
  // When there are no notes the spread adds nothing, so the notes member is absent and not an
  // empty list.
  return { ok: true, items, ...(notes.length > 0 && { notes }) };
}

export function coerceImportReport(value: unknown): ImportReport {
  const answer = membersOf(value, 'ok', 'error', 'written', 'skipped');
  if (answer?.ok !== true) return refusalOf(answer);
  const written = everyOf(answer.written, MAX_REPORTED, entry => textsOf(entry, 'id', 'to'));
  const skipped = everyOf(answer.skipped, MAX_REPORTED, entry => textsOf(entry, 'id', 'why'));
  // Both lists together share one bound, because an item is either written or skipped.
  if (!written || !skipped || written.length + skipped.length > MAX_REPORTED) return IMPORT_UNAVAILABLE;
  return { ok: true, written, skipped };
}

export function rebuildItem(value: unknown): ImportItem | null {
  const { kind, ticked, needs: rawNeeds } = membersOf(value, 'kind', 'ticked', 'needs') ?? {};
  const texts = textsOf(value, 'id', 'name', 'from', 'to');
  if (!texts || !isOneOf(IMPORT_KINDS, kind) || typeof ticked !== 'boolean') return null;
  const item: ImportItem = { ...texts, kind, ticked };
  // Reading one more than allowed tells 64 needs from too many. Absent needs, or more than 64,
  // leave the item without the member; one bad text among an allowed number gives null for the
  // item.
  const needs = entriesOf(rawNeeds, MAX_IMPORT_NEEDS + 1) ?? [];
  if (needs.length === 0 || needs.length > MAX_IMPORT_NEEDS) return item;
  const named = allRebuilt(needs, textOf);
  return named && { ...item, needs: named };
}

/** Absent notes are no notes; null when there are some that cannot be shown. */
export function rebuildNotes(value: unknown): ImportNote[] | null {
  return value === undefined ? [] : everyOf(value, MAX_IMPORT_ITEMS, note => textsOf(note, 'from', 'why'));
}

function refusalOf(answer: { ok?: unknown; error?: unknown } | null): ImportRefusal {
  return answer?.ok === false && isText(answer.error)
    ? { ok: false, error: answer.error }
    : IMPORT_UNAVAILABLE;
}

function everyOf<T>(value: unknown, most: number, rebuild: (entry: unknown) => T | null): T[] | null {
  // entriesOf stops at the bound it is given, so a bound of exactly most would make an overlong
  // list look full. With most at 500, a list of 900 is read as 501 entries and refused.
  const entries = entriesOf(value, most + 1);
  return entries && entries.length <= most ? allRebuilt(entries, rebuild) : null;
}

function textsOf<Name extends string>(value: unknown, ...names: Name[]): Record<Name, string> | null {
  // A value without readable members becomes {}, so each name is undefined, fails isText and the
  // result is null.
  const members: Partial<Record<Name, unknown>> = membersOf(value, ...names) ?? {};
  const texts = names.map(name => [name, members[name]] as const);
  return texts.every(([, text]) => isText(text)) ? (Object.fromEntries(texts) as Record<Name, string>) : null;
}
