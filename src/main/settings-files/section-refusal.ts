/*
 * Runs a section through the parser for its kind and reduces the outcome to one message or null.
 * `write` in settings-file.ts calls it with the text of the whole file before saving, and any
 * message stops the save.
 */
import type { SettingsSection, SettingsTarget } from '../../bridge/settings-files/contract.ts';
import { parseSettingsHooks } from '../../settings/hook-settings.ts';
import { parseLspServers } from '../../settings/lsp-servers.ts';
import { parseMcpServers } from '../../settings/mcp-servers.ts';
import { parseSettingsPermissions } from '../../settings/permission-rules.ts';
import type { ServerFileRead } from '../../settings/server-files.ts';
import { mergedSettingsEnv, refusedEnvNotice } from '../../settings/settings-env.ts';

/** What the app's own readers would say against a section of the whole file's text, or null when they would use it. */
export function sectionRefusal(
  section: SettingsSection,
  text: string,
  shownAs: string,
  target: SettingsTarget,
  platform: NodeJS.Platform = process.platform,
): string | null {
  // Both folder targets count as `project` here, while `envRefusal` calls them `folder` for the
  // merge.
  const scope = target === 'person' ? 'person' : 'project';
  switch (section) {
    case 'hooks':
      return parseSettingsHooks(text, shownAs).error ?? null;
    case 'env':
      return envRefusal(text, shownAs, target, platform);
    case 'mcpServers':
      return serversRefusal(parseMcpServers(text, shownAs, scope));
    case 'lspServers':
      return serversRefusal(parseLspServers(text, shownAs, scope));
    case 'permissions':
      return parseSettingsPermissions(text, shownAs).error ?? null;
  }
}

function envRefusal(text: string, shownAs: string, target: SettingsTarget, platform: NodeJS.Platform) {
  const { env = {}, envError } = parseSettingsHooks(text, shownAs);
  if (envError !== undefined) return envError;
  const source = target === 'person' ? 'person' : 'folder';
  // Parsing alone does not show which variables are refused; that comes from merging, here with
  // this file as the single source.
  const { error, refused } = mergedSettingsEnv([{ source, env }], platform);
  return error ?? (refused.length > 0 ? refusedEnvNotice(refused) : null);
}

function serversRefusal({ error, skipped }: ServerFileRead<unknown>): string | null {
  // Joining no reasons gives an empty string, which `||` turns into null; `??` would let it
  // through as a refusal.
  return error ?? (skipped.map(({ reason }) => reason).join(' ') || null);
}
