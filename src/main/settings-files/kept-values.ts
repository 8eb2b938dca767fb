/*
 * Masks the secrets of a settings section on its way to the page and puts them back when the
 * section returns. Variables and servers are found again by name, hooks by event, matcher and then
 * URL or shown content. A lookup that finds nothing, or more than one candidate, gives undefined,
 * which `mapMembersOrNone` passes up until it becomes `NOT_KEPT`. Nothing is remembered between
 * the two directions: the stored section is passed in anew, so restoring depends on redaction
 * giving the same result for the same stored value.
 */
import { isDeepStrictEqual } from 'node:util';
import { type JsonValue, KEPT_SECRET, type SettingsSection } from '../../bridge/settings-files/contract.ts';
import { canonicalJson } from '../../foundation/text/canonical-json.ts';
import { isRecord } from '../../foundation/text/value-guards.ts';
import { parseLspServers } from '../../settings/lsp-servers.ts';
import { mcpServerTransport, parseMcpServers } from '../../settings/mcp-servers.ts';
import { withoutUserinfo } from '../../settings/shown-url.ts';
import { mapMembers, mapMembersOrNone, memberOf, type SettingsObject } from './json-members.ts';
import type { Prepared } from './settings-file.ts';
import { eachSettingsHook, mapHookSecrets, mapSettingsHooks } from './settings-hooks.ts';
import { type JsonSchema, SERVER_SHAPES } from './settings-schema.ts';

/**
 * The page edits settings without their secrets: a marker stands for each, and is exchanged for the stored value when
 * the section comes back. A marker whose value cannot be told for certain refuses the save.
 */
const NOT_KEPT: Prepared = {
  ok: false,
  error:
    "A saved value is not in the file under that name (or the hook's URL changed), so nothing was saved. Enter it again.",
};

/**
 * Exactly one key is required, so an object that has `set: true` among other members is ordinary
 * data.
 */
export const isKeptSecret = (value: unknown) =>
  isRecord(value) && value.set === true && Object.keys(value).length === 1;

/**
 * Whatever `withoutUserinfo` would change counts; the tests show that this includes a query such
 * as `?k=s`.
 */
export const urlHoldsCredential = (url: unknown): url is string =>
  typeof url === 'string' && withoutUserinfo(url) !== url;

// ── To the page ─────────────────────────────────────────────────────────────────────────────────────────

export function redactedSection(section: SettingsSection, value: JsonValue): JsonValue {
  switch (section) {
    case 'env':
      return keptAll(value);
    case 'hooks':
      return mapHookSecrets(value, { url: keptUrl, headers: keptAll });
    case 'permissions':
      return value;
    case 'mcpServers':
    case 'lspServers':
      return isRecord(value)
        ? mapMembers(value, (entry, name) => redactedServer(section, name, entry))
        : KEPT_SECRET;
  }
}

/** The names stay. */
const keptAll = (values: JsonValue): JsonValue =>
  isRecord(values) ? mapMembers(values, () => KEPT_SECRET) : KEPT_SECRET;

const keptUrl = (url: JsonValue): JsonValue => (urlHoldsCredential(url) ? KEPT_SECRET : url);

function redactedServer(section: ServerSection, name: string, entry: JsonValue): JsonValue {
  // `keptWhole` has to come first: below, fields other than `url`, `env` and `headers` go to the
  // page unchanged, so an unknown `apiKey` would be shown.
  if (!isRecord(entry) || keptWhole(section, name, entry)) return KEPT_SECRET;
  return mapMembers(entry, (value, field) => {
    if (field === 'url') return keptUrl(value);
    return field === 'env' || field === 'headers' ? keptAll(value) : value;
  });
}

type ServerSection = 'mcpServers' | 'lspServers';

/** An entry that the editor cannot show faithfully: a field that nobody knows may hold a secret. */
export function keptWhole(section: ServerSection, name: string, entry: SettingsObject): boolean {
  const shapes = shapesOf(section, entry);
  const fits = ([field, value]: [string, JsonValue]) =>
    shapes !== undefined && Object.hasOwn(shapes, field) && hasShape(shapes[field]!, value);
  // Without shapes no field fits, so an entry with an unsupported transport is held back here. An
  // entry without fields passes this test and is left to the parser.
  if (!Object.entries(entry).every(fits)) return true;

  const parse = section === 'mcpServers' ? parseMcpServers : parseLspServers;
  // Shapes check only types, so the real parser reads the entry as a file of its own. `{ command:
  // ' ' }` has the right type and is caught here.
  const read = parse(JSON.stringify({ [section]: { [name]: entry } }), 'settings', 'person');
  return read.error !== undefined || read.skipped.length > 0 || read.servers.length !== 1;
}

function shapesOf(section: ServerSection, entry: SettingsObject): Record<string, JsonSchema> | undefined {
  if (section === 'lspServers') return SERVER_SHAPES.lsp;
  const transport = mcpServerTransport(entry);
  return transport === 'stdio' || transport === 'http' ? SERVER_SHAPES[transport] : undefined;
}

/**
 * A missing `type` means string, and so does a missing `items` or `additionalProperties`: a bare
 * object schema takes `{ K: 's' }` but not `{ K: 1 }`. A type not handled here never fits, which
 * holds the entry back.
 */
function hasShape({ type = 'string', items, additionalProperties }: JsonSchema, value: JsonValue): boolean {
  switch (type) {
    case 'string':
      return typeof value === 'string';
    case 'integer':
      return Number.isInteger(value);
    case 'array':
      return Array.isArray(value) && value.every(item => hasShape(items ?? {}, item));
    case 'object':
      return (
        isRecord(value) && Object.values(value).every(item => hasShape(additionalProperties || {}, item))
      );
    default:
      return false;
  }
}

// ── From the page ───────────────────────────────────────────────────────────────────────────────────────

export function restoredSection(
  section: SettingsSection,
  sent: JsonValue,
  stored: JsonValue | undefined,
): Prepared {
  // Must precede the record check, since a marker is itself a record. `redactedSection` gives a
  // whole section as a marker only when it is not a record, so a stored `['s']` comes back, while
  // a stored record refuses the save.
  if (isKeptSecret(sent)) {
    return stored === undefined || isRecord(stored) ? NOT_KEPT : { ok: true, value: stored };
  }
  if (!isRecord(sent) || section === 'permissions') return { ok: true, value: sent };
  switch (section) {
    case 'env':
      return preparedFrom(restoredValues(sent, stored));
    case 'hooks':
      return restoredHooks(sent, stored);
    default:
      return restoredServers(sent, stored);
  }
}

const preparedFrom = (value: JsonValue | undefined): Prepared =>
  value === undefined ? NOT_KEPT : { ok: true, value };

/** Each marker as the stored text of the same name; undefined when one has none. */
function restoredValues(sent: SettingsObject, stored: JsonValue | undefined): SettingsObject | undefined {
  return mapMembersOrNone(sent, (value, name) => {
    if (!isKeptSecret(value)) return value;
    const kept = memberOf(stored, name);
    // A stored value that is not a string counts as missing, so its marker refuses the save.
    return typeof kept === 'string' ? kept : undefined;
  });
}

function restoredHooks(sent: JsonValue, stored: JsonValue | undefined): Prepared {
  const known = knownHooks(stored);
  let isComplete = true;
  const value = mapSettingsHooks(sent, ({ event, matcher, hook }) => {
    // A hook without markers needs no stored counterpart, so new and fully retyped hooks pass.
    if (!isRecord(hook) || !holdsMarker(hook)) return hook;
    const restored = restoredHook(hook, known.get(event)?.get(matcher));
    isComplete &&= restored !== undefined;
    // The sent hook only fills the place; once one lookup has failed, the whole result is dropped.
    return restored ?? hook;
  });
  return isComplete ? { ok: true, value } : NOT_KEPT;
}

function restoredHook(hook: SettingsObject, known: KnownHooks | undefined): SettingsObject | undefined {
  // A map finds object keys by identity, and the marker that comes back need not be the same
  // object as `KEPT_SECRET`, so the constant is used for the lookup.
  const twin = known?.byUrl.get(isKeptSecret(hook.url) ? KEPT_SECRET : hook.url);
  return mapMembersOrNone(hook, (value, field) => {
    if (field === 'url') return isKeptSecret(value) ? twin?.url : value;
    if (field === 'headers' && isRecord(value) && !isKeptSecret(value)) {
      return restoredValues(value, twin?.headers);
    }
    // Such a field is found only by its name and everything shown of it, so any edit beside the
    // marker refuses the save.
    return holdsMarker(value) ? known?.byShown.get(canonicalJson([field, value])) : value;
  });
}

const holdsMarker = (value: JsonValue) => canonicalJson(value).includes(canonicalJson(KEPT_SECRET));

/** The stored hooks of one event and matcher, as the page can name them; undefined for what it cannot tell apart. */
interface KnownHooks {
  /** By URL; one whose URL was kept back stands under the marker too. */
  byUrl: Map<JsonValue | undefined, SettingsObject | undefined>;
  /** Fields that hold markers somewhere inside, such as a tool's input, by their name and what was shown of them. */
  byShown: Map<string, JsonValue | undefined>;
}

/** By event and matcher. A file may hold tens of thousands of hooks, so that each is looked at only once. */
function knownHooks(stored: JsonValue | undefined): Map<string, Map<JsonValue, KnownHooks>> {
  const events = new Map<string, Map<JsonValue, KnownHooks>>();
  for (const { event, matcher, hook } of eachSettingsHook(stored)) {
    if (!isRecord(hook)) continue;
    const matchers = events.get(event) ?? new Map<JsonValue, KnownHooks>();
    const known = matchers.get(matcher) ?? { byUrl: new Map(), byShown: new Map() };
    events.set(event, matchers.set(matcher, known));
    noteHook(hook, known);
  }
  return events;
}

function noteHook(hook: SettingsObject, { byUrl, byShown }: KnownHooks): void {
  // A URL with a credential is noted twice, so that headers are found again whether the page sends
  // the marker or the full URL.
  for (const url of urlHoldsCredential(hook.url) ? [hook.url, KEPT_SECRET] : [hook.url]) {
    // A repeated URL stays in the map as undefined. If it were deleted, a third hook with that URL
    // would pass as the only one.
    byUrl.set(url, byUrl.has(url) ? undefined : hook);
  }
  const shownHook = redactedSection('hooks', hook);
  for (const [field, value] of Object.entries(hook)) {
    const shown = memberOf(shownHook, field) ?? null;
    if (!holdsMarker(shown)) continue;
    const key = canonicalJson([field, shown]);
    // Equal values may share a key, since either one is right. Once two differ, the key holds
    // undefined, which equals no later value, so it stays ambiguous.
    const isOnly = !byShown.has(key) || isDeepStrictEqual(byShown.get(key), value);
    byShown.set(key, isOnly ? value : undefined);
  }
}

function restoredServers(sent: SettingsObject, stored: JsonValue | undefined): Prepared {
  const withheld = Object.keys(sent).filter(name => isKeptSecret(sent[name]));
  const value = mapMembersOrNone(sent, (entry, name) => {
    const before = memberOf(stored, name);
    if (isKeptSecret(entry)) return before;
    return isRecord(entry) ? restoredServer(entry, before) : entry;
  });
  return value === undefined ? NOT_KEPT : { ok: true, value, withheld };
}

function restoredServer(entry: SettingsObject, stored: JsonValue | undefined): SettingsObject | undefined {
  return mapMembersOrNone(entry, (value, field) => {
    if (field === 'url' && isKeptSecret(value)) {
      const url = memberOf(stored, 'url');
      return urlHoldsCredential(url) ? url : undefined;
    }
    const isSecretRecord = (field === 'env' || field === 'headers') && isRecord(value);
    return isSecretRecord ? restoredValues(value, memberOf(stored, field)) : value;
  });
}
