import { parsedUrl } from '../foundation/http/parsed-url.ts';
import { commandWordRuns, programNamed } from './command-words.ts';
import type { DevicePolicy } from './device-policy.ts';
import type { McpServerRule } from './mcp-rules.ts';
import { policyHeld, policyUnread } from './policy-views.ts';
import { matchedPath, urlMatches } from './url-patterns.ts';

/** The organization's rules for local MCP servers, with the company's switch for one device call. */
export interface McpPolicy {
  /** The managed settings are not read yet. */
  unread?: true;
  off?: true;
  allowed?: readonly (readonly McpServerRule[])[];
  denied?: readonly McpServerRule[];
  company?: CompanyMcp;
}

export type CompanyMcp = 'off' | 'unread';

/** A server as its settings file declares it, before its variables are filled in. */
export type JudgedServer = { name: string; scope: 'person' | 'project' } & (
  | { command: string; args: readonly string[]; env: Readonly<Record<string, unknown>> }
  | { url: string; command?: undefined }
);
type StdioServer = Extract<JudgedServer, { command: string }>;

export const MCP_SERVERS_COMPANY_OFF =
  "Your company's administrator has turned off local MCP servers in the Dovra desktop app, so it did not start.";
export const MCP_SERVERS_COMPANY_UNREAD =
  'Dovra could not check whether your company allows local MCP servers in the desktop app, so it did not start. ' +
  'It is checked again on the next turn.';
export const MCP_SERVERS_UNREAD = policyUnread("it can't start an MCP server", 'start it again');
export const MCP_SERVERS_OFF =
  'Your organization has turned off MCP servers on this computer, so it did not start.';
const DENIED = 'Your organization does not allow this MCP server, so it did not start.';
const NOT_ALLOWED =
  'Your organization allows only certain MCP servers, and this is not one of them, so it did not start.';

export const mcpPolicyOf = (policy: DevicePolicy): McpPolicy => ({
  ...(policyHeld(policy) && { unread: true }),
  ...(policy.localMcp === 'off' && { off: true }),
  ...(policy.allowedMcpServers && { allowed: policy.allowedMcpServers }),
  ...(policy.deniedMcpServers && { denied: policy.deniedMcpServers }),
});

/** The company's switch as a device call carries it; anything but "off" counts as not read. */
export function companyMcpOf(argument: unknown): CompanyMcp | undefined {
  if (argument === undefined) return undefined;
  return argument === 'off' ? 'off' : 'unread';
}

export const withCompanyMcp = (
  policy: McpPolicy | undefined,
  company: CompanyMcp | undefined,
): McpPolicy | undefined => (company ? { ...policy, company } : policy);

/** Why a server may not start, in one sentence for the person, or null when it may. */
export function mcpPolicyRefusal(policy: McpPolicy | null | undefined, server: JudgedServer): string | null {
  if (!policy) return null;
  const { company, unread, off, denied = [], allowed = [] } = policy;
  if (company) return company === 'off' ? MCP_SERVERS_COMPANY_OFF : MCP_SERVERS_COMPANY_UNREAD;
  if (unread) return MCP_SERVERS_UNREAD;
  if (off) return MCP_SERVERS_OFF;
  if (denies(denied, server)) return DENIED;
  return allowed.every(rules => admits(rules, server)) ? null : NOT_ALLOWED;
}

const isStdio = (server: JudgedServer): server is StdioServer => server.command !== undefined;

// ── Denying: in doubt, yes ──────────────────────────────────────────────────────────────────────────────

function denies(rules: readonly McpServerRule[], server: JudgedServer): boolean {
  const name = server.name.toLowerCase();
  if (rules.some(rule => 'name' in rule && (rule.name === '*' || rule.name.toLowerCase() === name)))
    return true;
  if (!isStdio(server)) return rules.some(rule => 'url' in rule && deniesUrl(rule.url, server.url));
  const commands = rules.flatMap(rule => ('command' in rule ? [rule.command] : []));
  return commands.length > 0 && deniesCommand(commands, server);
}

function deniesUrl(pattern: string, url: string): boolean {
  const parsed = url.includes('${') ? null : parsedUrl(url);
  const ambiguous = parsed === null || matchedPath(parsed) === null;
  return ambiguous || urlMatches(pattern, url);
}

/** Denied when any reading of the command line ends with the words of a rule, or when it can't be read. */
function deniesCommand(rules: readonly (readonly string[])[], server: StdioServer): boolean {
  const runs = commandWordRuns([server.command, ...server.args]);
  return runs === null || rules.some(rule => runs.some(run => endsWithRule(run, rule)));
}

function endsWithRule(run: readonly string[], [program = '', ...words]: readonly string[]): boolean {
  const start = run.length - words.length - 1;
  return (
    start >= 0 &&
    words.every((word, i) => word === run[start + 1 + i]) &&
    namesProgram(run[start]!, programNamed(program))
  );
}

/** Package runners take a program behind "@" or in an option, as in "--package=name" or "-pname". */
function namesProgram(word: string, program: string): boolean {
  const bare = word.replace(/^@+/, '');
  if (programNamed(bare) === program) return true;
  if (!bare.startsWith('-')) return false;
  const equals = bare.indexOf('=');
  return equals < 0 ? programNamed(bare).endsWith(program) : programNamed(bare.slice(equals + 1)) === program;
}

// ── Admitting: exactly as written ───────────────────────────────────────────────────────────────────────

/** The most telling kind of rule in a list decides alone: a name can be given to any command or URL. */
function admits(rules: readonly McpServerRule[], server: JudgedServer): boolean {
  if (isStdio(server)) {
    const commands = rules.filter(rule => 'command' in rule);
    if (commands.length > 0) return commands.some(rule => runsCommand(rule, server));
  } else {
    const urls = rules.filter(rule => 'url' in rule);
    if (urls.length > 0) return urls.some(rule => urlMatches(rule.url, server.url));
  }
  return isAdmittedByName(rules, server);
}

function runsCommand(rule: Extract<McpServerRule, { command: unknown }>, server: StdioServer): boolean {
  const argv = [server.command, ...server.args];
  return (
    rule.command.length === argv.length &&
    rule.command.every((word, i) => word === argv[i]) &&
    Object.keys(server.env).every(name => rule.env?.includes(name))
  );
}

/** A folder's settings can give their servers any name, so a name admits only the person's own. */
const isAdmittedByName = (rules: readonly McpServerRule[], server: JudgedServer) =>
  server.scope === 'person' && rules.some(rule => 'name' in rule && rule.name === server.name);
