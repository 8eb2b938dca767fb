import path from 'node:path';
import type { DevicePolicy } from '../../policy/device-policy.ts';
import { policyFolderRefusal } from '../../policy/folder-decisions.ts';
import { sensitiveFileBlockReason } from '../../policy/secret-names.ts';

/** Why a folder, given by its real path, is not shared with any conversation; null when it may be. */
export function folderGrantRefusal(root: string, policy: DevicePolicy): string | null {
  const organization = policyFolderRefusal(policy, root);
  if (organization !== null) return organization;
  if (path.dirname(root) === root) {
    return 'A whole drive cannot be shared. Choose a folder inside it instead.';
  }
  const secret = sensitiveFileBlockReason(`${root}/`, 'read') ?? sensitiveFileBlockReason(root, 'read');
  if (secret === null) return null;
  return `That folder holds keys or sign-in credentials, so it cannot be shared. ${secret}`;
}
