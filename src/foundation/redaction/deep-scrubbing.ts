import { isRecord } from '../text/value-guards.ts';
import { redactAddresses } from './email-addresses.ts';
import { redactHomePaths } from './home-paths.ts';
import { scrubBodyText, scrubSensitiveKeyedText } from './keyed-text.ts';
import {
  LOG_BODY_KEYS,
  normaliseKey,
  SENSITIVE_LOG_ATTRIBUTE_KEYS,
  SENSITIVE_LOG_ATTRIBUTE_KEYS_NORMALISED,
  terminalKeySegment,
} from './keyed-text-patterns.ts';
import { keyNamesAnAddress } from './query-keys.ts';
import { REDACTED } from './redacted.ts';
import {
  isQueryAttributeKey,
  OWN_URL_ATTRIBUTE_KEYS,
  queryCarrierIsSensitive,
  scrubQueryString,
  urlCarrierIsSensitive,
} from './url-bearing-data.ts';
import { scrubSensitiveUrl, textCarriesSensitiveRoute } from './url-scrubbing.ts';

/** Records nested deeper count as carrying a sensitive route. */
const ROUTE_SCAN_MAX_DEPTH = 8;
/** Values nested deeper are hidden whole: nothing a person wrote, and the walk must not exhaust the stack. */
const COPY_MAX_DEPTH = 500;

const BODY_KEYS: ReadonlySet<string> = new Set(LOG_BODY_KEYS);

// ── Texts ───────────────────────────────────────────────────────────────────────────────────────────────

export function scrubLogString(text: string, routeIsSensitive = false): string {
  const scrubbed = scrubSensitiveKeyedText(scrubSensitiveUrl(text));
  const hidesBodies = routeIsSensitive || textCarriesSensitiveRoute(text);
  return redactAddresses(hidesBodies ? scrubBodyText(scrubbed) : scrubbed);
}

export function scrubEventText(text: string): string {
  return redactHomePaths(scrubLogString(text));
}

// ── Sensitive routes and keys ───────────────────────────────────────────────────────────────────────────

/** Whether a text or record among the values names a route whose bodies must not be reported. */
export function copiesCarrySensitiveRoute(values: readonly unknown[]): boolean {
  return values.some(value =>
    typeof value === 'string'
      ? textCarriesSensitiveRoute(value)
      : isRecord(value) && objectCarriesSensitiveRoute(value),
  );
}

export function objectCarriesSensitiveRoute(
  record: Record<string, unknown>,
  depth = 0,
  seen = new Set<object>(),
): boolean {
  if (depth > ROUTE_SCAN_MAX_DEPTH) return true;
  if (seen.has(record)) return false;
  seen.add(record);
  return Object.entries(record).some(([key, value]) => {
    if (OWN_URL_ATTRIBUTE_KEYS.has(key) || key.toLowerCase() === 'url') return urlCarrierIsSensitive(value);
    if (isQueryAttributeKey(key) && queryCarrierIsSensitive(value)) return true;
    const below: unknown[] = Array.isArray(value) ? value : [value];
    return below.some(element => isRecord(element) && objectCarriesSensitiveRoute(element, depth + 1, seen));
  });
}

/** The test of one walk: whether the value under this key of `record` must be hidden whatever it is. */
export function logKeyIsSensitive(routeIsSensitive = false) {
  /** Every "body" and "data" of a record asks the same question about it, and a record may have thousands. */
  const carriesRoute = new Map<object, boolean>();

  function belongsToSensitiveRoute(record: Record<string, unknown>): boolean {
    const known = carriesRoute.get(record) ?? objectCarriesSensitiveRoute(record);
    carriesRoute.set(record, known);
    return known;
  }

  return (key: string, record: Record<string, unknown>): boolean =>
    keyNames(SENSITIVE_LOG_ATTRIBUTE_KEYS, key) ||
    keyNames(SENSITIVE_LOG_ATTRIBUTE_KEYS_NORMALISED, key) ||
    keyNamesAnAddress(key.toLowerCase()) ||
    (keyNames(BODY_KEYS, key) && (routeIsSensitive || belongsToSensitiveRoute(record)));
}

function keyNames(names: ReadonlySet<string>, key: string): boolean {
  return names.has(key.toLowerCase()) || names.has(normaliseKey(key)) || names.has(terminalKeySegment(key));
}

// ── Entries: a value that has its name beside it ────────────────────────────────────────────────────────

/** The name of a [name, value] list or of a record with a value and a name or key. */
export function entryName(entry: unknown): string | null {
  let name: unknown = null;
  if (Array.isArray(entry)) name = entry.length === 2 ? entry[0] : null;
  else if (isRecord(entry) && 'value' in entry) name = entry.name ?? entry.key;
  return typeof name === 'string' ? name : null;
}

export function entryValue(entry: unknown): unknown {
  if (Array.isArray(entry)) return entry[1];
  return isRecord(entry) ? entry.value : undefined;
}

export function withEntryValue(entry: unknown, value: unknown): unknown {
  if (Array.isArray(entry)) return [entry[0], value];
  return isRecord(entry) ? { ...entry, value } : entry;
}

// ── The deep walk ───────────────────────────────────────────────────────────────────────────────────────

export interface DeepScrub {
  scrubString(text: string): string;
  redactKey?(key: string, record: Record<string, unknown>): boolean;
}

/** A scrubbed copy, in which what was shared stays shared and a cycle is a cycle again. */
export function scrubDeepValue(
  value: unknown,
  copies: Map<object, unknown>,
  scrub: DeepScrub,
  depth = 0,
): unknown {
  if (typeof value === 'string') return scrub.scrubString(value);
  if (typeof value !== 'object' || value === null) return value;
  if (copies.has(value)) return copies.get(value);
  if (depth > COPY_MAX_DEPTH) return REDACTED;

  const walk = (inner: unknown) => scrubDeepValue(inner, copies, scrub, depth + 1);
  if (Array.isArray(value)) {
    const copy: unknown[] = [];
    copies.set(value, copy);
    for (const element of value) {
      const hidden = Array.isArray(element) && entryIsSensitive(element, scrub);
      copy.push(hidden ? withEntryValue(element, REDACTED) : walk(element));
    }
    return copy;
  }
  if (!isRecord(value)) return value;
  if (entryIsSensitive(value, scrub)) return withEntryValue(value, REDACTED);

  // Spread first: assigning to a field named "__proto__" is only harmless when the copy has it already.
  const copy = { ...value };
  copies.set(value, copy);
  for (const [key, inner] of Object.entries(value)) {
    if (scrub.redactKey?.(key, value)) copy[key] = REDACTED;
    else copy[key] = isQueryAttributeKey(key) ? scrubQueryString(walk(inner)) : walk(inner);
  }
  return copy;
}

function entryIsSensitive(entry: unknown, { redactKey }: DeepScrub): boolean {
  const name = entryName(entry);
  return name !== null && redactKey?.(name, { [name]: entryValue(entry) }) === true;
}
