import { realpath } from 'node:fs/promises';
import path from 'node:path';
import {
  CUSTOMIZE_UNAVAILABLE,
  type CustomizeFolder,
  type CustomizeRefusal,
} from '../../bridge/customize/contract.ts';
import { withDeadline } from '../../foundation/async/deadline.ts';
import { isFolder } from '../../foundation/paths/file-probes.ts';
import { pathKey } from '../../foundation/paths/path-keys.ts';
import { policyHeld } from '../../policy/policy-views.ts';
import type { PolicyWatch } from '../../policy/policy-watch.ts';
import type { DeviceSettings } from '../device/settings.ts';
import { REMEMBERED_FOLDER_LOOKUP_MS } from './bounded-folder-read.ts';
import { copyLabel } from './copy-description.ts';
import { folderGrantRefusal } from './folder-grant-refusal.ts';

export interface OwnFoldersDeps {
  platform: NodeJS.Platform;
  policy: Pick<PolicyWatch, 'current' | 'firstRead'>;
  settings: Pick<DeviceSettings, 'recentFolderRoots' | 'noteFolderPicked' | 'addProfileFolder'>;
}

/** The folders that belong to a person rather than to a conversation: those picked last and those of the Profile. */
export function createOwnFolders({ platform, policy, settings }: OwnFoldersDeps) {
  /**
   * Where a folder dialog opens: beside the folder that the person picked last, unless a look at that one (by its path
   * key) has just run out of time.
   */
  async function lastPickedParent(
    principal: string | null,
    timedOut?: string,
  ): Promise<{ defaultPath?: string }> {
    const [last] = principal === null ? [] : settings.recentFolderRoots(principal);
    if (last === undefined || pathKey(last) === timedOut) return {};
    const defaultPath = path.dirname(last);
    return (await isFolderInTime(defaultPath)) ? { defaultPath } : {};
  }

  /** On Windows the folder may lie on a share that no longer answers. */
  async function isFolderInTime(place: string): Promise<boolean> {
    if (platform !== 'win32') return isFolder(place);
    const expired = () => new Error('folder picker location lookup timed out');
    return withDeadline(() => isFolder(place), REMEMBERED_FOLDER_LOOKUP_MS, expired).catch(() => false);
  }

  /** Adds a folder to the person's Profile. `stillTheirs` tells whether they are still the one who asks. */
  async function addOwnFolder(
    principal: string,
    picked: string,
    stillTheirs: () => boolean,
  ): Promise<{ ok: true; folder: CustomizeFolder } | CustomizeRefusal> {
    await policy.firstRead();
    if (policyHeld(policy.current())) return refused(POLICY_UNREAD);
    const root = await realpath(picked).catch(() => null);
    if (root === null || !(await isFolder(root))) return refused('That folder is not there any more.');
    const refusal = folderGrantRefusal(root, policy.current());
    if (refusal !== null) return refused(refusal);
    if (!stillTheirs()) return CUSTOMIZE_UNAVAILABLE;

    settings.noteFolderPicked(principal, root);
    if (!settings.addProfileFolder(principal, root)) return refused('Your folder could not be saved.');
    return { ok: true, folder: { root, label: copyLabel(root) } };
  }

  return { lastPickedParent, addOwnFolder };
}

export type OwnFolders = ReturnType<typeof createOwnFolders>;

const POLICY_UNREAD = "Dovra can't add a folder until it has read your organization's settings.";

function refused(error: string): CustomizeRefusal {
  return { ok: false, error };
}

/** A person's own folders, those of their Profile and those they trust, as far as the organization allows them. */
export type AllowedOwnFolders = (principal: string) => string[];

export const createAllowedOwnFolders =
  (
    settings: Pick<DeviceSettings, 'ownFolderRoots'>,
    policy: Pick<PolicyWatch, 'current'>,
  ): AllowedOwnFolders =>
  principal => {
    const managed = policy.current();
    if (policyHeld(managed)) return [];
    return settings.ownFolderRoots(principal).filter(root => folderGrantRefusal(root, managed) === null);
  };
