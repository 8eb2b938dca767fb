import type { DevicePolicy } from '../../policy/device-policy.ts';
import { policyHeld } from '../../policy/policy-views.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { folderGrantRefusal } from './folder-grant-refusal.ts';

/** A person's own folders, those of their Profile and those they trust, as far as the organization allows them. */
export type AllowedOwnFolders = (principal: string) => string[];

export const createAllowedOwnFolders =
  (
    settings: Pick<DeviceSettings, 'ownFolderRoots'>,
    policy: { current(): DevicePolicy },
  ): AllowedOwnFolders =>
  principal => {
    const managed = policy.current();
    if (policyHeld(managed)) return [];
    return settings.ownFolderRoots(principal).filter(root => folderGrantRefusal(root, managed) === null);
  };
