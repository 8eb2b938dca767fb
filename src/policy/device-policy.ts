import type { HttpHookPolicy } from './http-hook-policy.ts';
import type { McpServerRule } from './mcp-rules.ts';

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
