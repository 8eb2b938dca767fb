import { mcpPolicyRefusal, withCompanyMcp } from '../policy/mcp-policy.ts';
import { type DeviceEnvelope, fail } from './contract/envelope.ts';
import type { GrantRecord } from './contract/messages.ts';
import {
  FOLDER_HOOKS_UNTRUSTED,
  FOLDER_MCP_UNTRUSTED,
  REPOSITORY_HOOKS_OFF,
} from './contract/refusal-texts.ts';
import type { FolderOwned, OpContext } from './operation.ts';

/** Why a folder's own hook or MCP server may not act under the grant as it is now, or null when it may. */
export function folderOwnedRefusal(owned: FolderOwned, grant: GrantRecord): DeviceEnvelope | null {
  if (owned.of === 'mcp') {
    if (grant.trustedMcp === owned.digest) return null;
    return fail(FOLDER_MCP_UNTRUSTED, { code: 'folder_mcp_untrusted' });
  }
  if (grant.repositoryHooksOff) return fail(REPOSITORY_HOOKS_OFF, { code: 'repository_hooks_off' });
  if (grant.trustedHooks === owned.digest) return null;
  return fail(FOLDER_HOOKS_UNTRUSTED, { code: 'folder_hooks_untrusted' });
}

/** The organization's or the company's refusal of an MCP server, or null. */
export function mcpServerRefusal(
  server: NonNullable<OpContext['mcpServer']>['server'],
  grant: GrantRecord,
  company: OpContext['companyMcp'],
): DeviceEnvelope | null {
  const sentence = mcpPolicyRefusal(withCompanyMcp(grant.mcp, company), server);
  return sentence === null ? null : fail(sentence, { code: 'mcp_forbidden' });
}
