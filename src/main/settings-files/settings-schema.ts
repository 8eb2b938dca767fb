/*
 * Builds the JSON Schema of the settings file from limits, patterns and lists that the settings
 * modules export, so a limit changed there reaches the schema too. `settingsSchema` nests the
 * results of small builders and makes a new object at each call. Strictness differs by part: the
 * top level, matcher groups and hook handlers let unknown names pass, while server entries refuse
 * them. `SERVER_SHAPES` is computed while the module loads, so it has to stay below the constants
 * and builders that it uses.
 */
import { MAX_PERMISSION_RULE_CHARS, MAX_SETTINGS_ENV_VARIABLES } from '../../bridge/folder-trust/contract.ts';
import { MCP_ENV_NAME, MCP_SERVER_NAME } from '../../policy/env-names.ts';
import {
  HOOK_TYPES,
  type HookType,
  MAX_COMMAND_CHARS,
  MAX_HOOKS_PER_FILE,
  MAX_MCP_TOOL_HOOK_NAME_CHARS,
  MAX_PROMPT_CHARS,
  MAX_PROMPT_MODEL_CHARS,
} from '../../settings/hook-declarations.ts';
import {
  HOOK_EVENTS,
  type HookEvent,
  hookTimeoutMaxS,
  isToolEvent,
  matcherField,
} from '../../settings/hook-events.ts';
import { MAX_HTTP_HOOK_URL_CHARS } from '../../settings/http-hook-fields.ts';
import {
  DEFAULT_LSP_TIMEOUT_MS,
  LSP_EXTENSION,
  LSP_LANGUAGE,
  MAX_LSP_EXTENSIONS,
  MAX_LSP_TIMEOUT_MS,
} from '../../settings/lsp-servers.ts';
import { MAX_HEADER_NAME, MAX_HEADERS, MAX_URL_CHARS } from '../../settings/mcp-servers.ts';
import { PERMISSION_DECISIONS } from '../../settings/permission-rules.ts';
import { MAX_SERVERS_PER_FILE } from '../../settings/server-files.ts';
import { MAX_ARGS, MAX_ENV, MAX_SERVER_TEXT_CHARS } from '../../settings/server-records.ts';

/** Stands in each file that the editor creates, so that text editors check and complete it. */
export const SETTINGS_SCHEMA_URL = 'https://corvanta.example/schemas/larkpin-settings.json';

export interface JsonSchema {
  type?: string;
  description?: string;
  properties?: Record<string, JsonSchema>;
  items?: JsonSchema;
  /**
   * A schema here applies to each property that `properties` does not name; `false` refuses such
   * properties.
   */
  additionalProperties?: JsonSchema | false;
  /**
   * Lets through keywords not listed above, such as `oneOf` or `maxLength`, but their values are
   * not type-checked, so a misspelled keyword compiles.
   */
  [keyword: string]: unknown;
}

/**
 * The settings file as a JSON Schema of draft 07. It follows the readers' limits as far as a schema can; whether a file
 * is used, they alone decide.
 */
export const settingsSchema = (): JsonSchema => ({
  $schema: 'http://json-schema.org/draft-07/schema#',
  $id: SETTINGS_SCHEMA_URL,
  title: 'Larkpin settings',
  description:
    "Larkpin's own settings: ~/.larkpin/settings.json (yours), .larkpin/settings.json (the folder's, shared) and " +
    ".larkpin/settings.local.json (the folder's, yours only). A folder's settings apply once you trust the folder.",
  type: 'object',
  properties: {
    $schema: { type: 'string' },
    hooks: {
      description: 'Commands Larkpin runs at points in a conversation.',
      type: 'object',
      properties: Object.fromEntries(HOOK_EVENTS.map(event => [event, matcherGroups(event)])),
    },
    disableAllHooks: { description: "Run none of this file's hooks.", type: 'boolean' },
    mcpServers: servers('MCP servers Larkpin starts on this computer.', {
      oneOf: [stdioServer(), httpServer()],
    }),
    lspServers: servers(
      'Language servers Larkpin asks for errors in a file it just wrote.',
      languageServer(),
    ),
    permissions: {
      description: 'Rules for the tool calls Larkpin makes without asking, asks about, or refuses.',
      type: 'object',
      properties: Object.fromEntries(PERMISSION_DECISIONS.map(decision => [decision, ruleList()])),
    },
    env: {
      description: 'Variables set for every command and hook Larkpin runs.',
      ...recordOf(MAX_SETTINGS_ENV_VARIABLES, MCP_ENV_NAME.source, { type: 'string' }),
    },
  },
});

// ── Texts ───────────────────────────────────────────────────────────────────────────────────────────────

const NOT_BLANK = '\\S';
/**
 * The negated class also matches line breaks, so texts of several lines pass, as does the empty
 * text; `x\0` does not.
 */
const NO_NUL = '^[^\\0]*$';
const HTTP_URL_WITHOUT_USERINFO = '^https?://[^\\s/?#@][^/?#@]*(?:[/?#][\\s\\S]*)?$';
/**
 * The characters that HTTP allows in a header name, at least one of them: `X-A` passes, `X A`
 * fails at the space.
 */
const HEADER_NAME = "^[!#$%&'*+\\-.^_`|~0-9A-Za-z]+$";
/**
 * Tab, printable ASCII and the characters from U+0080 to U+00FF. `é` is U+00E9 and passes; a line
 * break, which would end the header, is refused. An empty value is allowed.
 */
const HEADER_VALUE = '^[\\t\\x20-\\x7e\\x80-\\xff]*$';

/**
 * Accepts the empty string, which is a valid argument or variable value; use `commandText` where
 * something has to be there.
 */
const plainText = (maxLength: number): JsonSchema => ({ type: 'string', maxLength, pattern: NO_NUL });
/**
 * A schema object holds one `pattern`, and `plainText` has filled it with the NUL rule. The second
 * pattern therefore goes into `allOf`, and a text must match both: a single space passes the first
 * and fails the second.
 */
const commandText = (maxLength: number): JsonSchema => ({
  ...plainText(maxLength),
  allOf: [{ pattern: NOT_BLANK }],
});
/**
 * Checks the length of each rule but not its syntax, so a rule that passes here can still be
 * malformed.
 */
const ruleList = (): JsonSchema => ({
  type: 'array',
  items: { type: 'string', maxLength: MAX_PERMISSION_RULE_CHARS },
});
/**
 * An object used as a map: each name must match `namePattern` and each value must match `value`.
 * JSON Schema looks for a pattern anywhere in the text, so `namePattern` needs its own `^` and `$`
 * to cover the whole name. Callers that pass a regular expression's `source` leave its flags
 * behind.
 */
const recordOf = (maxProperties: number, namePattern: string, value: JsonSchema): JsonSchema => ({
  type: 'object',
  maxProperties,
  propertyNames: { pattern: namePattern },
  additionalProperties: value,
});

// ── Hooks ───────────────────────────────────────────────────────────────────────────────────────────────

const matcherGroups = (event: HookEvent): JsonSchema => ({
  type: 'array',
  maxItems: MAX_HOOKS_PER_FILE,
  items: {
    type: 'object',
    required: ['hooks'],
    properties: {
      matcher: { description: matcherDescription(event), type: 'string' },
      hooks: { type: 'array', maxItems: MAX_HOOKS_PER_FILE, items: hookHandler(event) },
    },
  },
});

/**
 * Gives the hint an editor shows beside `matcher`. Tool events are answered first, because their
 * matcher is about tool names; for other events the text names the field that `matcherField`
 * returns.
 */
export function matcherDescription(event: HookEvent): string {
  if (isToolEvent(event)) return 'The tool names this group runs for; empty runs it for every call.';
  const field = matcherField(event);
  // Without a field the matcher has no effect, yet the schema still accepts the property as long
  // as it is a string.
  return field === undefined
    ? `Not read for ${event}: its hooks run every time.`
    : `The \`${field}\` values this group runs for; empty runs it for every one.`;
}

/**
 * The fields each hook type cannot do without. `hookHandler` turns every entry into an if/then
 * rule, and the `Record` type makes the compiler ask for an entry when a hook type is added.
 */
const REQUIRED_BY_TYPE: Record<HookType, string[]> = {
  command: ['command'],
  prompt: ['prompt'],
  agent: ['prompt'],
  http: ['url'],
  mcp_tool: ['server', 'tool'],
};

/**
 * All hook types share one list of properties, and the `allOf` rules add what the chosen type
 * needs: `agent` with the prompt ` ` matches its `if`, and the `then` refuses the blank prompt.
 * Fields of another type are not refused. An `if` on `properties` also holds when `type` is
 * absent, so `required: ['type']` is what reports that case clearly. `timeout` may be a fraction
 * such as 0.5 but not 0, and its upper end comes from the event.
 */
export const hookHandler = (event: HookEvent): JsonSchema => ({
  type: 'object',
  required: ['type'],
  properties: {
    type: {
      description:
        'A shell command Larkpin runs, a question Dovra asks a model, a POST of the hook input to a URL, a call to a ' +
        "local MCP server's tool, or a check a read-only sub-agent makes.",
      enum: [...HOOK_TYPES],
    },
    command: {
      description: 'The bash line to run. Its JSON input arrives on stdin.',
      ...commandText(MAX_COMMAND_CHARS),
    },
    timeout: {
      description: 'Seconds before the hook is stopped.',
      type: 'number',
      exclusiveMinimum: 0,
      maximum: hookTimeoutMaxS(event),
    },
    prompt: {
      description: 'For a prompt or agent hook: what the model is asked about the call.',
      type: 'string',
      maxLength: MAX_PROMPT_CHARS,
    },
    url: {
      description: 'For an http hook: the URL its JSON input is POSTed to.',
      type: 'string',
      maxLength: MAX_HTTP_HOOK_URL_CHARS,
      pattern: HTTP_URL_WITHOUT_USERINFO,
    },
    model: {
      description: 'For a prompt or agent hook: the model to ask.',
      type: 'string',
      maxLength: MAX_PROMPT_MODEL_CHARS,
      pattern: NOT_BLANK,
    },
    continueOnBlock: { type: 'boolean' },
    server: {
      description:
        'For an mcp_tool hook: the local MCP server whose tool it calls, by its name in mcpServers.',
      type: 'string',
      pattern: MCP_SERVER_NAME.source,
    },
    tool: {
      description: 'For an mcp_tool hook: the tool it calls.',
      type: 'string',
      maxLength: MAX_MCP_TOOL_HOOK_NAME_CHARS,
      pattern: NOT_BLANK,
    },
    input: {
      description:
        "For an mcp_tool hook: the tool's arguments. A string value's ${path} placeholders take those fields of the " +
        'hook input, such as ${tool_input.file_path}.',
      type: 'object',
    },
  },
  allOf: Object.entries(REQUIRED_BY_TYPE).map(([type, required]) => ({
    if: { properties: { type: { const: type } } },
    // biome-ignore lint/suspicious/noThenProperty: the schema's own keyword
    then: { required, properties: Object.fromEntries(required.map(name => [name, { pattern: NOT_BLANK }])) },
  })),
});

// ── Servers ─────────────────────────────────────────────────────────────────────────────────────────────

const servers = (description: string, entry: JsonSchema): JsonSchema => ({
  description,
  ...recordOf(MAX_SERVERS_PER_FILE, MCP_SERVER_NAME.source, entry),
});

/**
 * Returns a map of properties and not a schema, so that both kinds of local server can spread it
 * beside fields of their own. `args` and `env` values may be empty; `command` may not be blank.
 */
const program = (): Record<string, JsonSchema> => ({
  command: { description: 'The program that starts the server.', ...commandText(MAX_SERVER_TEXT_CHARS) },
  args: { type: 'array', maxItems: MAX_ARGS, items: plainText(MAX_SERVER_TEXT_CHARS) },
  env: recordOf(MAX_ENV, MCP_ENV_NAME.source, plainText(MAX_SERVER_TEXT_CHARS)),
});

/**
 * `type` may be left out, and `command` then marks the entry as a local program. `httpServer`
 * refuses `command` and this shape requires it, so no entry can match both, as `oneOf` demands. `{
 * command: 'x', other: 1 }` matches neither and is refused.
 */
const stdioServer = () => ({
  type: 'object',
  required: ['command'],
  additionalProperties: false as const,
  properties: { type: { const: 'stdio' }, ...program() } as Record<string, JsonSchema>,
});

/**
 * Here `type` is required, and `sse` is not among its values. In `headers`, the later
 * `propertyNames` replaces the whole one from `recordOf`, so the name pattern has to be repeated
 * beside the length limit.
 */
const httpServer = () => ({
  type: 'object',
  required: ['type', 'url'],
  additionalProperties: false as const,
  properties: {
    type: { enum: ['http', 'streamable-http'] },
    url: { type: 'string', maxLength: MAX_URL_CHARS, pattern: HTTP_URL_WITHOUT_USERINFO },
    headers: {
      ...recordOf(MAX_HEADERS, HEADER_NAME, {
        type: 'string',
        maxLength: MAX_SERVER_TEXT_CHARS,
        pattern: HEADER_VALUE,
      }),
      propertyNames: { pattern: HEADER_NAME, maxLength: MAX_HEADER_NAME },
    },
  } as Record<string, JsonSchema>,
});

/**
 * Unlike an MCP entry this one has no `type`, so even `type: 'stdio'` is refused as an unknown
 * name. `timeoutMs` takes whole numbers from 1 up: 5000 passes, 1.5 does not.
 */
const languageServer = () => ({
  type: 'object',
  required: ['command', 'extensions'],
  additionalProperties: false as const,
  properties: {
    ...program(),
    extensions: {
      description: 'The file extensions the server checks, each with its dot.',
      type: 'array',
      minItems: 1,
      maxItems: MAX_LSP_EXTENSIONS,
      items: { type: 'string', pattern: LSP_EXTENSION.source },
    },
    language: {
      description: 'The language id the server is told.',
      type: 'string',
      pattern: LSP_LANGUAGE.source,
    },
    timeoutMs: {
      description: `Milliseconds a check waits for the server's errors (default ${DEFAULT_LSP_TIMEOUT_MS}).`,
      type: 'integer',
      minimum: 1,
      maximum: MAX_LSP_TIMEOUT_MS,
    },
  } as Record<string, JsonSchema>,
});

/** The fields that the editor can show of each kind of server entry. */
export const SERVER_SHAPES = {
  stdio: stdioServer().properties,
  http: httpServer().properties,
  lsp: languageServer().properties,
};
