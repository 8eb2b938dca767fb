import { lstatSync } from 'node:fs';
import path from 'node:path';
import { mayBePresent } from '../foundation/paths/file-probes.ts';
import { isRecord } from '../foundation/text/value-guards.ts';
import { requiredSystem32Program } from '../foundation/windows/windows-folder.ts';
import { type DevicePolicy, mergePolicies, policyFrom } from './device-policy.ts';
import {
  listsAnySubkey,
  listsSubkey,
  MULTI_SZ_SEPARATOR,
  parseRegQuery,
  type RegistryValue,
  regName,
  regValue,
} from './registry-listing.ts';

export const WINDOWS_POLICY_HIVES = ['HKLM', 'HKCU'] as const;
/** The parts of the policy key below SOFTWARE. */
export const KAVRO_POLICY_KEY_PATH = ['Policies', 'Corvanta', 'Larkpin'] as const;
export const MAC_POLICY_DOMAIN = 'ai.corvanta.desktop';
const MANAGED_PREFERENCES = '/Library/Managed Preferences';
const READ_TIMEOUT_MS = 30_000;

/**
 * Lists that are read once more with another joiner. An entry that holds a joiner splits differently under the
 * two, and such a list is not to be trusted. Commas occur in URLs, so those lists take a control character.
 */
const RECORD_SEPARATOR = '\u001e';
const CHECKED_LISTS: ReadonlyMap<string, string> = new Map([
  ['networkalloweddomains', ','],
  ['networkdenieddomains', ','],
  ['allowedmcpservers', RECORD_SEPARATOR],
  ['deniedmcpservers', RECORD_SEPARATOR],
  ['allowedhttphookurls', RECORD_SEPARATOR],
  ['httphookallowedenvvars', ','],
]);

type RunProgram = (
  program: string,
  args: string[],
  options: { timeout: number; windowsHide: boolean },
) => Promise<{ status: number | null; stdout: string }>;

export interface ReadDevicePolicyDeps {
  platform: NodeJS.Platform;
  run: RunProgram;
  /** The Windows folder; by default the one this process was loaded from. */
  windowsFolder?: string;
  /** macOS: the person's account name. */
  username?: string;
  exists?(file: string): boolean;
}

/** Reads the organization's policy from every source of the platform. Fails when any of them cannot be read. */
export function readDevicePolicy(deps: ReadDevicePolicyDeps): Promise<DevicePolicy> {
  switch (deps.platform) {
    case 'win32':
      return readRegistry(deps);
    case 'darwin':
      return readManagedPreferences(deps);
    default:
      return Promise.resolve({});
  }
}

// ── Windows registry ────────────────────────────────────────────────────────────────────────────────────

async function readRegistry({ run, windowsFolder }: ReadDevicePolicyDeps): Promise<DevicePolicy> {
  const reg = requiredSystem32Program('reg.exe', windowsFolder);
  const query: Query = async (key, ...args) => {
    const { status, stdout } = await run(reg, ['query', key, ...args], {
      timeout: READ_TIMEOUT_MS,
      windowsHide: true,
    });
    if (status !== 0) throw new Error(`reg query ${key} failed`);
    return stdout;
  };
  const [machine, user] = await Promise.all(WINDOWS_POLICY_HIVES.map(hive => readHive(query, hive)));
  return mergePolicies([machine!, withoutFleetValues(user!)]);
}

type Query = (key: string, ...args: string[]) => Promise<string>;

async function readHive(query: Query, hive: string): Promise<DevicePolicy> {
  const key = await policyKey(query, `${hive}\\SOFTWARE`);
  if (key === null) return {};
  const values = parseRegQuery(await query(key, '/se', MULTI_SZ_SEPARATOR), MULTI_SZ_SEPARATOR);
  return policyFrom(await withCheckedLists(query, key, values), 'win32');
}

/** Walks down by listings: a query for a missing key fails just as one that could not be made. */
async function policyKey(query: Query, software: string): Promise<string | null> {
  let key = software;
  for (const part of KAVRO_POLICY_KEY_PATH) {
    const listing = await query(key);
    if (key === software && !listsAnySubkey(listing, key)) {
      throw new Error(`reg query ${key} listed no subkey`);
    }
    const subkey = `${key}\\${part}`;
    if (!listsSubkey(listing, subkey)) return null;
    key = subkey;
  }
  return key;
}

async function withCheckedLists(
  query: Query,
  key: string,
  values: Readonly<Record<string, RegistryValue>>,
): Promise<Record<string, RegistryValue>> {
  const checked = { ...values };
  const lists = Object.entries(values).flatMap(([name, value]) => {
    const joiner = CHECKED_LISTS.get(regName(name));
    return joiner !== undefined && Array.isArray(value) ? [{ name, value, joiner }] : [];
  });
  for (const joiner of new Set(lists.map(list => list.joiner))) {
    const again = parseRegQuery(await query(key, '/se', joiner), joiner);
    for (const list of lists) {
      if (list.joiner === joiner && !sameEntries(list.value, regValue(again, list.name))) {
        checked[list.name] = 'unreadable';
      }
    }
  }
  return checked;
}

const sameEntries = (list: readonly string[], other: RegistryValue | undefined) =>
  Array.isArray(other) && list.length === other.length && list.every((entry, i) => entry === other[i]);

/** Only the machine's own hive says how the fleet's collector runs. */
function withoutFleetValues(policy: DevicePolicy): DevicePolicy {
  const { kavroMode, kavroTrayIcon, kavroLinkCode, ...rest } = policy;
  return rest;
}

// ── macOS managed preferences ───────────────────────────────────────────────────────────────────────────

async function readManagedPreferences(deps: ReadDevicePolicyDeps): Promise<DevicePolicy> {
  const { run, username, exists = managedFileMayExist } = deps;
  const name = `${MAC_POLICY_DOMAIN}.plist`;
  const files = [...(username ? [path.posix.join(MANAGED_PREFERENCES, username, name)] : [])];
  files.push(path.posix.join(MANAGED_PREFERENCES, name));
  return mergePolicies(await Promise.all(files.filter(exists).map(file => readPropertyList(run, file))));
}

/** A file that cannot be looked at counts as there, so that the read fails instead of finding no policy. */
const managedFileMayExist = (file: string) => mayBePresent(file, lstatSync);

async function readPropertyList(run: RunProgram, file: string): Promise<DevicePolicy> {
  const { status, stdout } = await run('/usr/bin/plutil', ['-convert', 'json', '-o', '-', file], {
    timeout: READ_TIMEOUT_MS,
    windowsHide: true,
  });
  if (status !== 0) throw new Error(`plutil ${file} failed`);
  const values: unknown = JSON.parse(stdout);
  if (!isRecord(values)) throw new Error(`${file} is not a dictionary`);
  return policyFrom(values, 'darwin');
}
