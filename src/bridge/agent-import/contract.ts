import { hasControlCharacter } from '../../foundation/text/text.ts';
import { parseGrantId, parseSessionId } from '../files/contract.ts';
import { allRebuilt, entriesOf, hasHalfCharacter, isOneOf, membersOf } from '../plain-data.ts';

/** Bringing another coding agent's setup into the app's own files and memory. */
export const AGENT_IMPORT_CHANNELS = {
  detect: 'corvanta:agent-import:detect',
  run: 'corvanta:agent-import:run',
} as const;

export const IMPORT_SOURCES = ['verudo', 'codex'] as const;
export type ImportSource = (typeof IMPORT_SOURCES)[number];

/** For the person, or for one folder that a conversation uses in the asking window. */
export type ImportScope = { kind: 'person' } | { kind: 'folder'; sessionId: string; grantId: string };

export const IMPORT_KINDS = [
  'instructions',
  'skill',
  'command',
  'agent',
  'mcp',
  'permission',
  'hook',
  'env',
  'memory',
] as const;
export type ImportKind = (typeof IMPORT_KINDS)[number];

export interface ImportItem {
  id: string;
  kind: ImportKind;
  name: string;
  /** Shown paths, or the label of a place that has none. */
  from: string;
  to: string;
  /** Whether the page offers it chosen. */
  ticked: boolean;
  /** What the person must supply again, because credentials were left out. */
  needs?: string[];
}

export interface ImportNote {
  from: string;
  /** The rest of a sentence that begins with `from`. */
  why: string;
}

export interface ImportRefusal {
  ok: false;
  error: string;
}

export type ImportDetection = { ok: true; items: ImportItem[]; notes?: ImportNote[] } | ImportRefusal;

export type ImportReport =
  { ok: true; written: { id: string; to: string }[]; skipped: { id: string; why: string }[] } | ImportRefusal;

export const IMPORT_UNAVAILABLE: ImportRefusal = { ok: false, error: 'Import is not available here.' };

export const MAX_IMPORT_ITEMS = 500;
export const MAX_IMPORT_NEEDS = 64;
export const MAX_FIELD_CHARS = 1024;
export const MEMORY_ITEM_PREFIX = 'memory:';
export const MEMORY_TO = 'Dovra memory';

/** What could run or loosen something on this computer is for the person to choose. */
export function tickedByDefault(kind: ImportKind, name: string): boolean {
  if (kind === 'permission') return name.startsWith('deny ');
  return kind !== 'hook' && kind !== 'env';
}

/** The one form of every text of this contract: short, not empty, without a control character. */
export function isText(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length > 0 &&
    value.length <= MAX_FIELD_CHARS &&
    !hasControlCharacter(value) &&
    !hasHalfCharacter(value)
  );
}

export function rebuildImportSource(value: unknown): ImportSource | null {
  return isOneOf(IMPORT_SOURCES, value) ? value : null;
}

export function rebuildImportScope(value: unknown): ImportScope | null {
  const scope = membersOf(value, 'kind', 'sessionId', 'grantId');
  if (scope?.kind === 'person') return { kind: 'person' };
  if (scope?.kind !== 'folder') return null;
  const sessionId = parseSessionId(scope.sessionId);
  const grantId = parseGrantId(scope.grantId);
  return sessionId !== null && grantId !== null ? { kind: 'folder', sessionId, grantId } : null;
}

export function rebuildImportIds(value: unknown): string[] | null {
  const ids = entriesOf(value, MAX_IMPORT_ITEMS + 1);
  return ids && ids.length <= MAX_IMPORT_ITEMS ? allRebuilt(ids, textOf) : null;
}

export function textOf(value: unknown): string | null {
  return isText(value) ? value : null;
}
