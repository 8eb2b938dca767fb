import { toPythonAscii } from '../foundation/text/canonical-json.ts';
import { formatList } from '../foundation/text/format.ts';
import { codePointLength } from '../foundation/text/text.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { MCP_SERVER_NAME } from '../policy/env-names.ts';
import {
  type HookEvent,
  hookTimeoutMaxS,
  isHookEvent,
  isToolEvent,
  MAX_HOOK_TIMEOUT_S,
  PROMPT_HOOK_EVENTS,
} from './hook-events.ts';
import { MATCHER_TIMEOUT_MS, matcherNeedsBoundedRun } from './hook-matchers.ts';
import { type HttpHook, httpHookFields } from './http-hook-fields.ts';

export const HOOK_TYPES = ['command', 'prompt', 'http', 'mcp_tool', 'agent'] as const;
export type HookType = (typeof HOOK_TYPES)[number];

export const MAX_HOOKS_PER_FILE = 32;
export const MAX_COMMAND_CHARS = 4_000;
export const MAX_PROMPT_CHARS = 4_000;
export const MAX_PROMPT_MODEL_CHARS = 200;
/** In code points. */
export const MAX_MCP_TOOL_HOOK_NAME_CHARS = 256;
export const MAX_MCP_TOOL_HOOK_INPUT_CHARS = 4_000;
export const MAX_MCP_TOOL_HOOK_INPUT_DEPTH = 32;

export const DEFAULT_HOOK_TIMEOUT_S = 60;
export const DEFAULT_PROMPT_HOOK_TIMEOUT_S = 30;
export const DEFAULT_AGENT_HOOK_TIMEOUT_S = 60;
/** A person waits for their message to go out while these run. */
const USER_PROMPT_REMOTE_TIMEOUT_S = 30;

export const VERUDO_CODE_INPUT_SHAPE = 'verudo-code';

export interface PromptHook {
  text: string;
  model?: string;
  continueOnBlock: boolean;
  /** A read-only sub-agent makes the check. */
  agent?: true;
}

export interface McpToolHook {
  server: string;
  tool: string;
  input?: Record<string, unknown>;
}

/** One declared hook. A hook without `prompt`, `http` and `mcpTool` runs its command. */
export interface UserHook {
  event: HookEvent;
  matcher: string;
  command: string;
  timeoutS: number;
  prompt?: PromptHook;
  http?: HttpHook;
  mcpTool?: McpToolHook;
  /** When the hook fails, what it guards does not happen. */
  failClosed?: true;
  /** Reads and answers Verudo Code's input; `file` is the settings file it came from. */
  verudo?: true;
  file?: string;
}

export interface HookSection {
  hooks: UserHook[];
  /** Sentences about entries that were left out, or that run under a bound. */
  skipped: string[];
  /** Why none of the file's hooks ran. */
  error?: string;
  overLimit?: true;
}

export const isHookType = (value: unknown): value is HookType => HOOK_TYPES.some(type => type === value);
export function hookType(hook: UserHook): HookType {
  if (hook.prompt) return hook.prompt.agent ? 'agent' : 'prompt';
  if (hook.http) return 'http';
  return hook.mcpTool ? 'mcp_tool' : 'command';
}

export const hookPhrase = (type: string, event: HookEvent) =>
  `${type === 'agent' || type === 'http' ? 'an' : 'a'} "${type}" hook of ${event}`;

export const hookTypesLabel = (types: readonly HookType[]) =>
  formatList(HOOK_TYPES.filter(type => types.includes(type)).map(type => `"${type}"`));

// ── The section ─────────────────────────────────────────────────────────────────────────────────────────

/**
 * The hooks of a settings object. One entry that cannot be read voids the whole file's: a guard that silently
 * went missing would let through what it was to stop.
 */
export function hooksOf(settings: Readonly<Record<string, unknown>>, file: string): HookSection {
  const section = settings.hooks;
  if (section === undefined) return { hooks: [], skipped: [] };
  if (settings.disableAllHooks === true) {
    return { hooks: [], skipped: [`every hook in ${file} (it sets "disableAllHooks")`] };
  }
  if (!isRecord(section)) return voided(`"hooks" in ${file} is not an object, so none of its hooks ran.`);

  const hooks: UserHook[] = [];
  const skipped: string[] = [];
  for (const [event, groups] of Object.entries(section)) {
    if (!isHookEvent(event)) continue;
    if (!Array.isArray(groups)) return unreadable(`"${event}"`, file);
    for (const group of groups) {
      if (!isRecord(group) || !Array.isArray(group.hooks)) return unreadable(`"${event}"`, file);
      const matcher = group.matcher ?? '';
      if (typeof matcher !== 'string') return unreadable(`A matcher of "${event}"`, file);
      const hooksBefore = hooks.length;
      for (const entry of group.hooks) {
        const read = hookEntry(entry, event, file);
        if ('unreadable' in read) return unreadable(`${read.unreadable} of "${event}"`, file);
        if ('skipped' in read) skipped.push(read.skipped);
        else hooks.push({ event, matcher, ...read.hook });
        if (hooks.length > MAX_HOOKS_PER_FILE) {
          const error = `${file} declares more than ${MAX_HOOKS_PER_FILE} hooks, so none of its hooks ran.`;
          return { ...voided(error), overLimit: true };
        }
      }
      // A pattern can take long to compile, and only groups whose hooks run are few.
      const isUsed = hooks.length > hooksBefore;
      if (isUsed && matcherNeedsBoundedRun(matcher)) skipped.push(boundedMatcherNotice(matcher, event, file));
    }
  }
  return { hooks, skipped };
}

const voided = (error: string): HookSection => ({ hooks: [], skipped: [], error });
const unreadable = (where: string, file: string) =>
  voided(`${where} in ${file} is not a hook list Dovra can read, so none of its hooks ran.`);
const boundedMatcherNotice = (matcher: string, event: HookEvent, file: string) =>
  `the matcher "${matcher}" of ${event} in ${file} uses a backreference or lookahead, ` +
  `so it runs under a ${MATCHER_TIMEOUT_MS} ms bound and its hooks still run`;

// ── One hook ────────────────────────────────────────────────────────────────────────────────────────────

type Entry = Readonly<Record<string, unknown>>;
type EntryRead<Hook> = { hook: Hook } | { skipped: string } | { unreadable: string };
type TypeFields = Pick<UserHook, 'command' | 'prompt' | 'http' | 'mcpTool'>;

function hookEntry(
  entry: unknown,
  event: HookEvent,
  file: string,
): EntryRead<Omit<UserHook, 'event' | 'matcher'>> {
  if (!isRecord(entry)) return { unreadable: 'A hook' };
  const { type, onFailure, inputShape } = entry;
  if (typeof type !== 'string') return { unreadable: 'A hook type' };
  if (!isHookType(type)) {
    return {
      skipped: `${hookPhrase(type, event)} (Dovra runs only ${hookTypesLabel(HOOK_TYPES)} hooks)`,
    };
  }
  if (onFailure !== undefined && onFailure !== 'continue' && onFailure !== 'block') {
    return { unreadable: 'An "onFailure"' };
  }
  const fields = FIELDS_OF_TYPE[type](entry, event);
  if (!('hook' in fields)) return fields;
  if (entry.if !== undefined) {
    return isToolEvent(event)
      ? { unreadable: 'An "if" filter' }
      : { skipped: `a hook of ${event} with an "if" filter (Verudo Code runs it only on tool events)` };
  }
  if (inputShape !== undefined && inputShape !== VERUDO_CODE_INPUT_SHAPE)
    return { unreadable: 'An "inputShape"' };
  const timeout = entry.timeout ?? defaultTimeoutS(type, event);
  if (typeof timeout !== 'number' || !Number.isFinite(timeout) || timeout <= 0)
    return { unreadable: 'A timeout' };
  return {
    hook: {
      ...fields.hook,
      timeoutS: Math.min(Math.ceil(timeout), hookTimeoutMaxS(event)),
      ...(onFailure === 'block' && { failClosed: true }),
      ...(inputShape !== undefined && { verudo: true, file }),
    },
  };
}

function defaultTimeoutS(type: HookType, event: HookEvent): number {
  if (type === 'command') return DEFAULT_HOOK_TIMEOUT_S;
  if (type === 'prompt') return DEFAULT_PROMPT_HOOK_TIMEOUT_S;
  if (type === 'agent') return DEFAULT_AGENT_HOOK_TIMEOUT_S;
  return event === 'UserPromptSubmit' ? USER_PROMPT_REMOTE_TIMEOUT_S : MAX_HOOK_TIMEOUT_S;
}

const FIELDS_OF_TYPE: Readonly<Record<HookType, (entry: Entry, event: HookEvent) => EntryRead<TypeFields>>> =
  {
    command(entry) {
      const { command, shell } = entry;
      if (!isFilledText(command, MAX_COMMAND_CHARS)) return { unreadable: 'A command' };
      if (entry.args !== undefined) return { unreadable: 'An "args" list' };
      if (entry.async !== undefined && entry.async !== false) return { unreadable: 'An "async" hook' };
      if (entry.asyncRewake !== undefined && entry.asyncRewake !== false) {
        return { unreadable: 'An "asyncRewake" hook' };
      }
      if (shell !== undefined && shell !== 'bash') return { unreadable: 'A "shell"' };
      return { hook: { command } };
    },
    prompt(entry, event) {
      const prompt = promptHookFields(entry);
      if (!prompt) return { unreadable: 'A prompt hook' };
      return PROMPT_HOOK_EVENTS.includes(event)
        ? { hook: { command: '', prompt } }
        : notRunOn('prompt', 'prompt', event);
    },
    agent(entry, event) {
      const prompt = promptHookFields({ ...entry, continueOnBlock: true });
      if (!prompt) return { unreadable: 'An agent hook' };
      return PROMPT_HOOK_EVENTS.includes(event)
        ? { hook: { command: '', prompt: { ...prompt, agent: true } } }
        : notRunOn('agent', 'agent', event);
    },
    http(entry, event) {
      const http = httpHookFields(entry);
      if (!http) return { unreadable: 'An HTTP hook' };
      return event === 'SessionStart' ? notRunOn('http', 'HTTP', event) : { hook: { command: '', http } };
    },
    mcp_tool(entry) {
      const mcpTool = mcpToolHookFields(entry);
      return mcpTool ? { hook: { command: '', mcpTool } } : { unreadable: 'An MCP tool hook' };
    },
  };

const notRunOn = (type: HookType, inWords: string, event: HookEvent) => ({
  skipped: `${hookPhrase(type, event)} (Verudo Code runs no ${inWords} hooks on ${event})`,
});

export function promptHookFields(entry: Entry): PromptHook | null {
  const { prompt, model, continueOnBlock = false } = entry;
  if (!isFilledText(prompt, MAX_PROMPT_CHARS) || typeof continueOnBlock !== 'boolean') return null;
  if (model === undefined) return { text: prompt, continueOnBlock };
  return isFilledText(model, MAX_PROMPT_MODEL_CHARS) ? { text: prompt, model, continueOnBlock } : null;
}

export function mcpToolHookFields(entry: Entry): McpToolHook | null {
  const { server, tool, input } = entry;
  if (typeof server !== 'string' || !MCP_SERVER_NAME.test(server)) return null;
  if (!isFilledText(tool, 2 * MAX_MCP_TOOL_HOOK_NAME_CHARS)) return null;
  if (codePointLength(tool) > MAX_MCP_TOOL_HOOK_NAME_CHARS) return null;
  if (input === undefined) return { server, tool };
  // The depth comes first: a text of brackets alone nests deeper than the engine can write.
  const fits =
    isRecord(input) &&
    nestsWithin(input, MAX_MCP_TOOL_HOOK_INPUT_DEPTH) &&
    jsonSizeBound(input) <= MAX_MCP_TOOL_HOOK_INPUT_CHARS;
  return fits ? { server, tool, input } : null;
}

const isFilledText = (value: unknown, maxChars: number): value is string =>
  typeof value === 'string' && value.length <= maxChars && value.trim() !== '' && !value.includes('\0');

const nestsWithin = (value: object, levels: number): boolean =>
  Object.values(value).every(
    member =>
      typeof member !== 'object' || member === null || (levels > 0 && nestsWithin(member, levels - 1)),
  );

/** At least as long as the value's JSON text as the service writes it: in ASCII, with blanks after "," and ":". */
export function jsonSizeBound(value: unknown): number {
  const text = JSON.stringify(value);
  const outsideStrings = text.replace(/"[^"\\]*(?:\\.[^"\\]*)*"/g, '');
  return toPythonAscii(text).length + (outsideStrings.match(/[,:]|-?\d[\d.eE+-]*/g)?.length ?? 0);
}
