import { isDeepStrictEqual } from 'node:util';
import type { JsonValue, SettingsSection } from '../../bridge/settings-files/contract.ts';
import { visibleName } from '../../bridge/visible-text.ts';
import { canonicalJson } from '../../foundation/text/canonical-json.ts';
import { cappedText } from '../../foundation/text/text.ts';
import { isRecord, stringsOf } from '../../foundation/text/value-guards.ts';
import { DEFAULT_LSP_TIMEOUT_MS } from '../../settings/lsp-servers.ts';
import { mcpServerTransport } from '../../settings/mcp-servers.ts';
import type { PermissionDecision } from '../../settings/permission-rules.ts';
import { withoutUserinfo } from '../../settings/shown-url.ts';
import { mapMembers, memberOf, type SettingsObject } from './json-members.ts';
import { eachSettingsHook, mapHookSecrets, type SettingsHook } from './settings-hooks.ts';

const MAX_CONFIRM_LINE_CHARS = 9_000;
const MAX_CONFIRM_LABEL_CHARS = 80;

/**
 * What a changed section would run or allow that the stored one did not, one line each. What only takes away gives no
 * line. Values stand whole, so that nobody confirms the start of a command; `tooLong` says that one cannot.
 */
export function changesToConfirm(
  section: SettingsSection,
  stored: JsonValue | undefined,
  next: JsonValue,
): { lines: string[]; tooLong: boolean } {
  const lines = changeLines(section, stored, next);
  return { lines, tooLong: lines.some(line => line.length > MAX_CONFIRM_LINE_CHARS) };
}

function changeLines(section: SettingsSection, stored: JsonValue | undefined, next: JsonValue): string[] {
  switch (section) {
    case 'hooks':
      return hookChanges(stored, next);
    case 'permissions':
      return permissionChanges(stored, next);
    case 'env':
      return changedMembers(next, stored).map(
        name => `Sets ${label(name)} to ${approved(memberOf(next, name))} for every command`,
      );
    case 'mcpServers':
    case 'lspServers':
      return serverChanges(section, stored, next);
  }
}

/** The names whose value differs from the stored one, new names included. */
function changedMembers(next: JsonValue | undefined, stored: JsonValue | undefined): string[] {
  if (!isRecord(next)) return [];
  return Object.keys(next).filter(
    name => canonicalJson(next[name]) !== canonicalJson(memberOf(stored, name)),
  );
}

// ── Permissions ─────────────────────────────────────────────────────────────────────────────────────────

function permissionChanges(stored: JsonValue | undefined, next: JsonValue): string[] {
  /** The rules that only the first of the two sections has. */
  const onlyIn = (
    section: JsonValue | undefined,
    other: JsonValue | undefined,
    decision: PermissionDecision,
  ) => {
    const others = new Set(rulesOf(other, decision));
    return rulesOf(section, decision).filter(rule => !others.has(rule));
  };
  return [
    ...onlyIn(next, stored, 'allow').map(rule => `Allowed without asking: ${approved(rule)}`),
    ...onlyIn(stored, next, 'deny').map(rule => `No longer denied: ${approved(rule)}`),
    ...onlyIn(stored, next, 'ask').map(rule => `No longer asked: ${approved(rule)}`),
  ];
}

function rulesOf(section: JsonValue | undefined, decision: PermissionDecision): string[] {
  return stringsOf(memberOf(section, decision));
}

// ── Hooks ───────────────────────────────────────────────────────────────────────────────────────────────

interface ShownHook {
  event: string;
  shown: string;
}

function hookChanges(stored: JsonValue | undefined, next: JsonValue): string[] {
  const secrets = hookSecretsIn(stored);
  const before = hookIdentities(stored, secrets);
  const after = hookIdentities(next, secrets);
  const onlyIn = (hooks: Map<string, ShownHook>, others: Map<string, ShownHook>) =>
    [...hooks].filter(([identity]) => !others.has(identity)).map(([, { shown }]) => shown);
  return [
    ...onlyIn(after, before).map(shown => `Runs hook ${shown}`),
    ...onlyIn(before, after).map(shown => `No longer runs hook ${shown}`),
    ...reorderedEvents(before, after).map(([event, hooks]) => {
      const inOrder = hooks.map((shown, index) => `${index + 1}. ${shown}`).join(' ');
      return `Runs the ${label(event)} hooks in a new order: ${inOrder}`;
    }),
  ];
}

/** Each different hook once, in the section's order. */
function hookIdentities(
  section: JsonValue | undefined,
  secrets: ReadonlySet<string>,
): Map<string, ShownHook> {
  return new Map(
    eachSettingsHook(section).map(({ event, matcher, hook }) => {
      const seen = { event, matcher, hook: withoutStoredSecrets(hook, secrets) };
      const shown = flag(...textsIn([event, matcher, seen.hook])) + hookInWords(seen);
      return [canonicalJson({ event, hook, matcher }), { event, shown }];
    }),
  );
}

/** The events whose hooks run in another order than before, with those that run both before and after. */
function reorderedEvents(
  before: Map<string, ShownHook>,
  after: Map<string, ShownHook>,
): [event: string, shown: string[]][] {
  const earlier = stayingHooks(before, after);
  return [...stayingHooks(after, before)]
    .filter(([event, hooks]) => !isDeepStrictEqual(hooks, earlier.get(event)))
    .map(([event, hooks]) => [event, hooks.map(identity => after.get(identity)!.shown)]);
}

/** By event, in order, the identities of those hooks that the others have too. */
function stayingHooks(
  hooks: Map<string, ShownHook>,
  others: ReadonlyMap<string, ShownHook>,
): Map<string, string[]> {
  const byEvent = new Map<string, string[]>();
  for (const [identity, { event }] of hooks) {
    if (!others.has(identity)) continue;
    const staying = byEvent.get(event);
    if (staying) staying.push(identity);
    else byEvent.set(event, [identity]);
  }
  return byEvent;
}

export function hookInWords({ event, matcher, hook }: SettingsHook): string {
  const opening = `on ${word(event)}${matcher === '' ? '' : ` matching ${described(matcher)}`}: `;
  if (!isRecord(hook)) return opening + described(hook);
  const { type, ...fields } = hook;
  // A command hook is told by its command, which says the type too.
  if (typeof type === 'string' && Object.hasOwn(fields, type))
    return opening + fieldsOf(fields, type).join(', ');
  const kind = type === undefined ? 'no type' : `type ${described(type)}`;
  return opening + [kind, ...fieldsOf(fields)].join(', ');
}

/** The header values and URLs that the file holds already. */
function hookSecretsIn(section: JsonValue | undefined): ReadonlySet<string> {
  const secrets = new Set<string>();
  const note = (value: JsonValue) => {
    for (const text of isRecord(value) ? Object.values(value) : [value]) {
      if (typeof text === 'string') secrets.add(text);
    }
    return value;
  };
  mapHookSecrets(section ?? null, { url: note, headers: note });
  return secrets;
}

/** New secrets are what the person confirms; the stored ones need not stand on their screen again. */
function withoutStoredSecrets(hook: JsonValue, secrets: ReadonlySet<string>): JsonValue {
  const isStored = (value: JsonValue): value is string => typeof value === 'string' && secrets.has(value);
  return mapHookSecrets(hook, {
    url: url => (isStored(url) ? withoutUserinfo(url) : url),
    headers: headers =>
      isRecord(headers)
        ? mapMembers(headers, value => (isStored(value) ? '<stored value>' : value))
        : headers,
  });
}

// ── Servers ─────────────────────────────────────────────────────────────────────────────────────────────

type ServerSection = 'mcpServers' | 'lspServers';

const SERVER_NOUNS: Record<ServerSection, string> = {
  mcpServers: 'MCP server',
  lspServers: 'Language server',
};

function serverChanges(section: ServerSection, stored: JsonValue | undefined, next: JsonValue): string[] {
  if (!isRecord(next)) return [];
  return Object.entries(next).flatMap(([name, entry]) => {
    const before = memberOf(stored, name);
    const subject = `${SERVER_NOUNS[section]} ${label(name)}`;
    const isChanged = !isRecord(before) || withoutValues(before) !== withoutValues(entry);
    return [
      ...(isChanged ? [`${subject} ${serverRuns(section, entry, before)}`] : []),
      ...(['env', 'headers'] as const).flatMap(field =>
        givenValues(subject, memberOf(entry, field), memberOf(before, field), isChanged),
      ),
    ];
  });
}

/** What a server does, apart from the values that it is given. */
function withoutValues(entry: JsonValue): string {
  if (!isRecord(entry)) return canonicalJson(entry);
  const { env: _, headers: __, ...rest } = entry;
  return canonicalJson(rest);
}

/** A changed server may do something else with the values it had, so that those are named again. */
function givenValues(
  subject: string,
  values: JsonValue | undefined,
  stored: JsonValue | undefined,
  isChanged: boolean,
): string[] {
  const changed = new Set(changedMembers(values, stored));
  return Object.keys(isRecord(values) ? values : {}).flatMap(name => {
    if (changed.has(name)) return [`${subject} sets ${label(name)} to ${approved(memberOf(values, name))}`];
    return isChanged ? [`${subject} will be given the stored ${label(name)}`] : [];
  });
}

function serverRuns(section: ServerSection, entry: JsonValue, stored: JsonValue | undefined): string {
  if (!isRecord(entry)) return `is ${flag(...textsIn(entry))}${described(entry)}`;
  const transport = mcpServerTransport(entry, section);
  if (transport === 'http') {
    const { url } = entry;
    const isStored = typeof url === 'string' && url === memberOf(stored, 'url');
    return `reaches ${approved(isStored ? withoutUserinfo(url) : url)}`;
  }
  if (transport !== 'stdio') return `has ${flag(...textsIn(entry))}${fieldsOf(entry).join(', ')}`;

  const { command, args, extensions, language, timeoutMs = DEFAULT_LSP_TIMEOUT_MS } = entry;
  const runs = `runs ${approvedList([command, ...listOf(args)])}`;
  if (section === 'mcpServers') return runs;
  const as = typeof language === 'string' ? `, as ${approved(language)}` : '';
  const wait = Number.isInteger(timeoutMs) ? timeoutMs : approved(timeoutMs);
  return `${runs} and is given each ${approvedList(listOf(extensions))} file Dovra edits${as}, waiting at most ${wait} ms for its errors`;
}

const listOf = (value: JsonValue | undefined): JsonValue[] => (Array.isArray(value) ? value : []);
const approvedList = (values: readonly (JsonValue | undefined)[]) => values.map(approved).join(' ');

// ── Texts of the file as the person reads them ──────────────────────────────────────────────────────────

const textOf = (value: JsonValue | undefined): string =>
  typeof value === 'string' ? value : (JSON.stringify(value) ?? 'undefined');

/** Quoted, with everything unseen written out. */
const shownText = (value: JsonValue | undefined) => visibleName(JSON.stringify(textOf(value)));
const label = (name: string) => cappedText(shownText(name), MAX_CONFIRM_LABEL_CHARS);

const flag = (...texts: string[]) =>
  texts.some(text => text !== visibleName(text)) ? '(spans several lines or hides characters) ' : '';

/** A value that matters: never cut. */
const approved = (value: JsonValue | undefined) => flag(textOf(value)) + shownText(value);

const word = (key: string) => (/^[A-Za-z_][A-Za-z0-9_-]*$/.test(key) ? key : shownText(key));

function described(value: JsonValue | undefined): string {
  if (typeof value === 'string') return shownText(value);
  if (Array.isArray(value)) return `[${value.map(described).join(', ')}]`;
  if (isRecord(value)) return `{${fieldsOf(value, undefined, ': ').join(', ')}}`;
  return textOf(value);
}

/** The fields in one order, so that the same hook always reads the same; `lead` goes first. */
function fieldsOf(record: SettingsObject, lead?: string, separator = ' '): string[] {
  const others = Object.keys(record).filter(key => key !== lead);
  const keys = lead === undefined ? others.sort() : [lead, ...others.sort()];
  return keys.map(key => word(key) + separator + described(record[key]));
}

/** Every text inside the value, the names of its members included. */
function textsIn(value: JsonValue): string[] {
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return isRecord(value) ? Object.entries(value).flatMap(([key, member]) => [key, ...textsIn(member)]) : [];
}
