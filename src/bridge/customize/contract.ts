import { codePointLength } from '../../foundation/text/text.ts';
import { isBridgeFolderRoot, isBridgePath } from '../files/contract.ts';
import { MAX_TRUSTED_FOLDERS } from '../folder-trust/contract.ts';
import { isOneOf, membersOf, wellFormed } from '../plain-data.ts';
import {
  COMMAND_NAME_JOINER,
  CUSTOMIZE_KINDS,
  type CustomizeKind,
  INSTRUCTIONS_FILE,
  isCustomizeName,
} from './names.ts';

/** The page's editor of the assistant's definitions, the person's own and those of their folders. */
export const CUSTOMIZE_CHANNELS = {
  folders: 'corvanta:customize:folders',
  list: 'corvanta:customize:list',
  read: 'corvanta:customize:read',
  write: 'corvanta:customize:write',
  delete: 'corvanta:customize:delete',
  recent: 'corvanta:customize:recent',
  addRecent: 'corvanta:customize:add-recent',
  browse: 'corvanta:customize:browse',
  remove: 'corvanta:customize:remove',
} as const;

// ── Records ─────────────────────────────────────────────────────────────────────────────────────────────

export type CustomizeScope = { kind: 'person' } | { kind: 'project'; root: string };

/** What each scope keeps, in the order of its list. */
export const SCOPE_KINDS: Record<CustomizeScope['kind'], readonly CustomizeKind[]> = {
  person: ['instructions', 'skill', 'agent', 'command'],
  project: ['instructions', 'skill', 'agent', 'command', 'rule'],
};

/** Where an item lies: in the app's own folder, or in the layout that other agents share. */
export const CUSTOMIZE_SOURCES = ['larkpin', 'agents'] as const;
export type CustomizeSource = (typeof CUSTOMIZE_SOURCES)[number];

/** A listed item to replace, or a new copy of the app's own. */
export type CustomizeTarget = { path: string } | { kind: CustomizeKind; name: string };

/**
 * Paths are shown paths: relative to the project's folder, or beginning with "~/" for the person's own.
 */
export interface CustomizeItem {
  kind: CustomizeKind;
  name: string;
  path: string;
  source: CustomizeSource;
  editable: boolean;
  /** The item that a turn uses instead. */
  hiddenBy?: string;
  /** A turn's scan does not reach it. */
  overLimit?: true;
  /** The skill's folder holds more than its text. */
  withFiles?: true;
}

export interface CustomizeRefusal {
  ok: false;
  error: string;
}

export interface CustomizeFolder {
  root: string;
  label: string;
}

/** `omitted`: left out for the length of their path; `notShown`: past the share of their kind. */
export type CustomizeList =
  { ok: true; items: CustomizeItem[]; omitted?: number; notShown?: number } | CustomizeRefusal;
export type CustomizeText = { ok: true; text: string } | CustomizeRefusal;
export type CustomizeDone = { ok: true; path: string } | CustomizeRefusal;
export type CustomizeFolderAdded =
  { ok: true; folder: CustomizeFolder } | { ok: false; cancelled: true } | CustomizeRefusal;

export interface CustomizePath {
  scope: CustomizeScope;
  path: string;
}

export interface CustomizeWrite {
  scope: CustomizeScope;
  target: CustomizeTarget;
  text: string;
}

export const CUSTOMIZE_UNAVAILABLE: CustomizeRefusal = {
  ok: false,
  error: 'Customize is not available just now.',
};

export const LARKPIN_FOLDER = '.larkpin';
/** In code points. */
export const MAX_CUSTOMIZE_TEXT_CHARS = 262_144;
export const MAX_CUSTOMIZE_ITEMS = 500;
export const MAX_CUSTOMIZE_FOLDERS = 2 * MAX_TRUSTED_FOLDERS;

// ── Places ──────────────────────────────────────────────────────────────────────────────────────────────

/** Where the app keeps its own copy of a definition. */
export function ownShownPath(scope: CustomizeScope, kind: CustomizeKind, name: string): string {
  const own = `${scope.kind === 'person' ? '~/' : ''}${LARKPIN_FOLDER}`;
  switch (kind) {
    case 'instructions':
      return scope.kind === 'person' ? `${own}/${INSTRUCTIONS_FILE}` : INSTRUCTIONS_FILE;
    case 'skill':
      return `${own}/skills/${name}/SKILL.md`;
    case 'agent':
      return `${own}/agents/${name}.md`;
    case 'command':
      return `${own}/commands/${name.replaceAll(COMMAND_NAME_JOINER, '/')}.md`;
    case 'rule':
      return `${own}/rules/${name}.md`;
  }
}

/** Saves and deletes that share a key run one at a time. */
export function customizeScopeKey(scope: CustomizeScope): string {
  return scope.kind === 'person' ? 'person' : `project:${scope.root}`;
}

// ── Requests ────────────────────────────────────────────────────────────────────────────────────────────

export function rebuildCustomizeScope(value: unknown): CustomizeScope | null {
  const { kind, root } = membersOf(value, 'kind', 'root') ?? {};
  if (kind === 'person') return { kind };
  return kind === 'project' && isBridgeFolderRoot(root) ? { kind, root } : null;
}

export function rebuildCustomizeKind(value: unknown): CustomizeKind | null {
  return isOneOf(CUSTOMIZE_KINDS, value) ? value : null;
}

export function rebuildCustomizeTarget(scope: CustomizeScope, value: unknown): CustomizeTarget | null {
  const { path, kind: rawKind, name } = membersOf(value, 'path', 'kind', 'name') ?? {};
  if (path !== undefined) {
    return rawKind === undefined && name === undefined && isBridgePath(path) ? { path } : null;
  }
  const kind = rebuildCustomizeKind(rawKind);
  if (!kind || !SCOPE_KINDS[scope.kind].includes(kind) || !isCustomizeName(kind, name)) return null;
  return isBridgePath(ownShownPath(scope, kind, name)) ? { kind, name } : null;
}

export function rebuildCustomizePath(rawScope: unknown, path: unknown): CustomizePath | null {
  const scope = rebuildCustomizeScope(rawScope);
  return scope && isBridgePath(path) ? { scope, path } : null;
}

export const rebuildCustomizeDelete = rebuildCustomizePath;

export function rebuildCustomizeWrite(
  rawScope: unknown,
  rawTarget: unknown,
  text: unknown,
): CustomizeWrite | null {
  const scope = rebuildCustomizeScope(rawScope);
  const target = scope && rebuildCustomizeTarget(scope, rawTarget);
  return target && isTextToSave(text) ? { scope, target, text: wellFormed(text) } : null;
}

function isTextToSave(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= 2 * MAX_CUSTOMIZE_TEXT_CHARS &&
    codePointLength(value) <= MAX_CUSTOMIZE_TEXT_CHARS
  );
}
