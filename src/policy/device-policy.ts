import path from 'node:path';
import { isStringArray, stringsOf } from '../foundation/text/value-guards.ts';
import { type HttpHookPolicy, httpHookLimits, mergedHttpPolicy } from './http-hook-policy.ts';
import { type McpServerRule, mcpRulesOf } from './mcp-rules.ts';
import { regName } from './registry-listing.ts';

export const KAVRO_MODES = ['collector', 'full'] as const;
export type KavroMode = (typeof KAVRO_MODES)[number];

export const KAVRO_TRAY_ICONS = ['shown', 'hidden'] as const;
export type KavroTrayIcon = (typeof KAVRO_TRAY_ICONS)[number];

/** What the organization manages on this computer. An absent field is the person's own to decide. */
export interface DevicePolicy {
  commands?: 'off';
  outsideSandbox?: 'off';
  folders?: 'off';
  bypass?: 'off';
  repositoryHooks?: 'off';
  localMcp?: 'off';
  startAtSignIn?: 'on';
  keepAwake?: 'on' | 'off';
  /** One of the two lists of command prefixes is there and cannot be read. */
  commandRules?: 'unreadable';
  /** Command prefixes, each a list of words. */
  forbiddenCommands?: readonly (readonly string[])[];
  promptCommands?: readonly (readonly string[])[];
  /** One list for each source: a shared folder must lie within an entry of every one. */
  allowedFolders?: readonly (readonly string[])[];
  networkAllowedDomains?: readonly string[];
  networkDeniedDomains?: readonly string[];
  /** One list for each source: a server must be admitted by every one. */
  allowedMcpServers?: readonly (readonly McpServerRule[])[];
  deniedMcpServers?: readonly McpServerRule[];
  httpHooks?: HttpHookPolicy;
  kavroMode?: KavroMode;
  kavroTrayIcon?: KavroTrayIcon;
  kavroLinkCode?: string;
}

/** The switches that an organization can only turn off, with the names of their values. */
const SWITCHES = {
  commands: 'commandsEnabled',
  outsideSandbox: 'outsideSandboxEnabled',
  folders: 'folderAccessEnabled',
  bypass: 'bypassEnabled',
  repositoryHooks: 'repositoryHooksEnabled',
  localMcp: 'localMcpServersEnabled',
} as const;
const SWITCH_FIELDS = Object.keys(SWITCHES) as (keyof typeof SWITCHES)[];

const COMMAND_RULES = {
  forbiddenCommands: 'forbiddenCommandPrefixes',
  promptCommands: 'promptCommandPrefixes',
} as const;
const COMMAND_RULE_FIELDS = Object.keys(COMMAND_RULES) as (keyof typeof COMMAND_RULES)[];

const LIST_FIELDS = [
  'allowedFolders',
  'forbiddenCommands',
  'promptCommands',
  'networkAllowedDomains',
  'networkDeniedDomains',
  'allowedMcpServers',
  'deniedMcpServers',
] as const;

/**
 * The policy that one source's values make. A value that is there and cannot be read takes its most
 * restrictive form.
 */
export function policyFrom(
  values: Readonly<Record<string, unknown>>,
  platform: NodeJS.Platform,
): DevicePolicy {
  const windows = platform === 'win32';
  const folded = (name: string) => (windows ? regName(name) : name);
  const byName = new Map(Object.entries(values).map(([name, value]) => [folded(name), value]));
  const managedValue = (name: string): unknown => byName.get(folded(name));
  const policy: DevicePolicy = {};

  for (const field of SWITCH_FIELDS) {
    const value = managedValue(SWITCHES[field]);
    if (value !== undefined && !isOn(value)) policy[field] = 'off';
  }
  if (isOn(managedValue('startAtSignIn'))) policy.startAtSignIn = 'on';
  const keepAwake = managedValue('keepAwakeEnabled');
  if (keepAwake !== undefined) policy.keepAwake = isOn(keepAwake) ? 'on' : 'off';

  for (const field of COMMAND_RULE_FIELDS) {
    const value = managedValue(COMMAND_RULES[field]);
    if (value === undefined) continue;
    const rules = commandRules(value);
    if (rules === null) policy.commandRules = 'unreadable';
    else policy[field] = rules;
  }

  const folders = managedValue('allowedFolders');
  if (folders !== undefined) {
    const { isAbsolute } = windows ? path.win32 : path.posix;
    policy.allowedFolders = [stringsOf(folders).filter(isAbsolute)];
  }
  const allowedHosts = managedValue('networkAllowedDomains');
  if (allowedHosts !== undefined) policy.networkAllowedDomains = stringsOf(allowedHosts);
  const deniedHosts = managedValue('networkDeniedDomains');
  if (deniedHosts !== undefined)
    policy.networkDeniedDomains = isStringArray(deniedHosts) ? deniedHosts : ['*'];

  const allowedServers = managedValue('allowedMcpServers');
  if (allowedServers !== undefined) policy.allowedMcpServers = [mcpRulesOf(allowedServers, false) ?? []];
  const deniedServers = managedValue('deniedMcpServers');
  if (deniedServers !== undefined) {
    policy.deniedMcpServers = mcpRulesOf(deniedServers, true) ?? [{ name: '*' }];
  }
  const httpHooks = httpHookLimits(managedValue);
  if (Object.keys(httpHooks).length > 0) policy.httpHooks = httpHooks;

  return windows ? { ...policy, ...fleetValues(managedValue) } : policy;
}

function fleetValues(managedValue: (name: string) => unknown): DevicePolicy {
  const mode = KAVRO_MODES.find(known => known === managedValue('kavroMode'));
  const trayIcon = KAVRO_TRAY_ICONS.find(known => known === managedValue('kavroTrayIcon'));
  const linkCode = managedValue('kavroLinkCode');
  return {
    ...(mode && { kavroMode: mode }),
    ...(trayIcon && { kavroTrayIcon: trayIcon }),
    ...(typeof linkCode === 'string' && linkCode !== '' && { kavroLinkCode: linkCode }),
  };
}

/** Command prefixes as lists of words, or null when the value is no list of texts. */
export function commandRules(value: unknown): string[][] | null {
  if (!isStringArray(value)) return null;
  return value.map(entry => entry.split(/\s+/).filter(word => word !== '')).filter(words => words.length > 0);
}

/** One policy from several sources: each can only restrict further or add to lists, and none outranks another. */
export function mergePolicies(policies: readonly DevicePolicy[]): DevicePolicy {
  const merged: DevicePolicy = {};
  const lists: { [field in (typeof LIST_FIELDS)[number]]?: readonly unknown[] } = merged;

  for (const policy of policies) {
    for (const field of SWITCH_FIELDS) if (policy[field] === 'off') merged[field] = 'off';
    if (policy.startAtSignIn === 'on') merged.startAtSignIn = 'on';
    if (policy.keepAwake && merged.keepAwake !== 'off') merged.keepAwake = policy.keepAwake;
    if (policy.commandRules) merged.commandRules = policy.commandRules;
    for (const field of LIST_FIELDS) {
      const added = policy[field];
      if (added) lists[field] = [...(lists[field] ?? []), ...added];
    }
    if (policy.httpHooks) merged.httpHooks = mergedHttpPolicy([merged.httpHooks, policy.httpHooks]);
    if (policy.kavroMode && merged.kavroMode !== 'collector') merged.kavroMode = policy.kavroMode;
    if (policy.kavroTrayIcon && merged.kavroTrayIcon !== 'hidden')
      merged.kavroTrayIcon = policy.kavroTrayIcon;
    if (policy.kavroLinkCode) merged.kavroLinkCode ??= policy.kavroLinkCode;
  }
  return merged;
}

const isOn = (value: unknown) => value === 1 || value === true;
