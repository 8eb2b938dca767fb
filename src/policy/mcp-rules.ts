import { isRecord } from '../foundation/text/value-guards.ts';
import { MCP_ENV_NAME, MCP_SERVER_NAME } from './env-names.ts';
import { readableUrlPattern, stringList } from './url-patterns.ts';

/** One rule of the organization about local MCP servers. The name "*" stands in deny lists only. */
export type McpServerRule =
  { name: string } | { url: string } | { command: readonly string[]; env?: readonly string[] };

/** The rules of one source's list, or null when it is no list or any entry cannot be read. */
export function mcpRulesOf(value: unknown, deny: boolean): McpServerRule[] | null {
  if (!Array.isArray(value)) return null;
  const rules = value.map(entry => mcpRuleOf(entry, deny));
  return rules.every(rule => rule !== null) ? rules : null;
}

/** A registry value holds texts only, so records and word lists may stand there as JSON text. */
export function mcpRuleOf(entry: unknown, deny: boolean): McpServerRule | null {
  if (typeof entry !== 'string') return recordRule(entry, deny);
  if (entry.startsWith('[')) return commandRule(parsedJson(entry));
  if (entry.startsWith('{')) return recordRule(parsedJson(entry), deny);
  return nameRule(entry, deny);
}

function recordRule(entry: unknown, deny: boolean): McpServerRule | null {
  if (!isRecord(entry)) return null;
  const { serverName, serverUrl, serverCommand, serverEnv } = entry;
  switch (Object.keys(entry).sort().join()) {
    case 'serverName':
      return nameRule(serverName, deny);
    case 'serverUrl':
      return typeof serverUrl === 'string' && readableUrlPattern(serverUrl) ? { url: serverUrl } : null;
    case 'serverCommand':
      return commandRule(serverCommand);
    case 'serverCommand,serverEnv': {
      const rule = deny ? null : commandRule(serverCommand);
      const env = stringList(serverEnv, name => MCP_ENV_NAME.test(name));
      return rule && env && { ...rule, env };
    }
    default:
      return null;
  }
}

function nameRule(name: unknown, deny: boolean): McpServerRule | null {
  if (typeof name !== 'string') return null;
  return MCP_SERVER_NAME.test(name) || (deny && name === '*') ? { name } : null;
}

function commandRule(value: unknown): { command: string[] } | null {
  const command = stringList(value, () => true);
  return command?.[0] ? { command } : null;
}

function parsedJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
